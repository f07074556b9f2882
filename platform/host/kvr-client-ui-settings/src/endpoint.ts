import type { ModelSettings } from '@kestrove-ai/kvr-session'

type Endpoint = Pick<ModelSettings['providers'][number], 'name' | 'baseUrl' | 'models'>

/** What the user typed as an endpoint, or which field is wrong. */
export function readEndpoint(address: string, models: string): Endpoint | { wrong: 'address' | 'models' } {
  const text = address.trim().replace(/\/+(chat\/completions\/?)?$/, '')
  const local = /^(localhost|127\.|\[::1\])/.test(text)
  const url = URL.parse(text.includes('://') ? text : `${local ? 'http' : 'https'}://${text}`)
  if (!text || !url || !/^https?:$/.test(url.protocol)) return { wrong: 'address' }
  const names = [...new Set(models.split(/[,，\n]/).map((name) => name.trim()))].filter(Boolean)
  if (!names.length) return { wrong: 'models' }
  return { name: url.host, baseUrl: url.href.replace(/\/$/, ''), models: names.map((id) => ({ id })) }
}
