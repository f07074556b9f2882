/*
 * Writes a small HTML page straight to the response and returns `WRITTEN`, so that the server adds
 * no JSON envelope.
 */
import { type Call, WRITTEN } from './server.ts'

/** Answers a page of its own instead of data. `body` is HTML. */
export function sendPage({ response }: Call, title: string, body: string): typeof WRITTEN {
  const headers = { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' }
  // Only the title is escaped here; callers escape what they put into `body`.
  response.writeHead(200, headers).end(`<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title>
<style>
  :root { color-scheme: light dark; font: 15px/1.7 system-ui, sans-serif }
  body { max-width: 42rem; margin: 0 auto; padding: 1rem }
  h1 { font-size: 1.4rem }
</style>
${body}
</html>
`)
  return WRITTEN
}

/**
 * Turns `<` into `&#60;`, for example; one pass keeps the new `&` from being escaped again.
 */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`)
}
