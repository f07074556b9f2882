import type { ModelSettings } from '@kestrove-ai/kvr-session'

type Endpoint = Pick<ModelSettings['providers'][number], 'name' | 'baseUrl' | 'models'>

/** What the user typed as an endpoint, or the key of the text that says what is missing. */
export function readEndpoint(address: string, models: string): Endpoint | string {
  const text = address.trim().replace(/\/+(chat\/completions\/?)?$/, '')
  const local = /^(localhost|127\.|\[::1\])/.test(text)
  const url = URL.parse(text.includes('://') ? text : `${local ? 'http' : 'https'}://${text}`)
  if (!text || !url || !/^https?:$/.test(url.protocol)) return 'endpoint.address.wrong'
  const names = [...new Set(models.split(/[,，\n]/).map((name) => name.trim()))].filter(Boolean)
  if (!names.length) return 'endpoint.models.missing'
  return { name: url.host, baseUrl: url.href.replace(/\/$/, ''), models: names.map((id) => ({ id })) }
}
