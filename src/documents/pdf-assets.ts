import { createRequire } from 'node:module'
import path from 'node:path'

/** The library's own files, by the path under which its page asks for them. */
export const PDF_LIBRARY_PATH = '/build/pdf.min.mjs'
const PDF_WORKER_PATH = '/build/pdf.worker.min.mjs'

const DECODERS = [
  'jbig2.wasm',
  'jbig2_nowasm_fallback.js',
  'openjpeg.wasm',
  'openjpeg_nowasm_fallback.js',
  'qcms_bg.wasm',
]
const FONTS = [/^\/cmaps\/[\w-]+\.bcmap$/, /^\/standard_fonts\/[\w-]+\.(?:pfb|ttf)$/]

/** Where the file lies that the page may have under this path; nothing for every other path. */
export function pdfAssetPath(pathname: string): string | undefined {
  const allowed =
    [PDF_LIBRARY_PATH, PDF_WORKER_PATH, ...DECODERS.map((name) => `/wasm/${name}`)].includes(pathname) ||
    FONTS.some((pattern) => pattern.test(pathname))
  return allowed ? path.join(libraryFolder(), ...pathname.split('/')) : undefined
}

export function pdfAssetType(pathname: string): string {
  if (/\.m?js$/.test(pathname)) return 'text/javascript'
  return pathname.endsWith('.wasm') ? 'application/wasm' : 'application/octet-stream'
}

function libraryFolder(): string {
  return path.dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))
}
