// Reads a PDF as the application does, in the process that it starts for that.
import { spawn } from 'node:child_process'

/**
 * Loaded into the reading process ahead of the worker. At its exit stderr receives the peak memory
 * in KiB, which `measureDocument` divides by 1024.
 */
const REPORT_MEMORY = `process.once('exit', () => process.stderr.write(String(process.resourceUsage().maxRSS)))`

/** How long it takes, and how much memory the process that reads had at most. */
export async function measureDocument(pages) {
  const document = pdfOf(pages)
  const began = performance.now()
  const reporter = `data:text/javascript,${encodeURIComponent(REPORT_MEMORY)}`
  const child = spawn(process.execPath, ['--import', reporter, 'lib/document-extraction-worker.js', 'pdf'])
  // Both streams are read from before the document is sent, since a full pipe would stall the
  // process. They end with it, so the time covers its whole life.
  const said = ['stdout', 'stderr'].map(async (name) => Buffer.concat(await Array.fromAsync(child[name])).toString())
  child.stdin.end(document)
  const [text, memory] = await Promise.all(said)
  const ms = Math.round(performance.now() - began)
  if (!text.includes(`"page ${pages}"`)) throw new Error(`the document was not read: ${memory}`)
  return { ms, memory: Math.round(memory / 1024) }
}

/** Fifty lines of text on each page. */
function pdfOf(pages) {
  // An object's number is its index plus one: 1 is the catalog, 2 the page tree, filled in once
  // all pages are known, and 3 the font. Page 1 then takes 4 for its text and 5 for itself.
  const objects = ['<</Type/Catalog/Pages 2 0 R>>', '', '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>']
  const kids = []
  for (let page = 1; page <= pages; page += 1) {
    const line = (_, at) => `(Page ${page}, line ${at}: ${'the harbour handles its containers. '.repeat(2)}) Tj T*`
    const text = `BT /F 10 Tf 14 TL 50 780 Td ${Array.from({ length: 50 }, line).join('\n')} ET`
    objects.push(`<</Length ${text.length}>>stream\n${text}\nendstream`)
    const contents = `/Contents ${objects.length} 0 R/Resources<</Font<</F 3 0 R>>>>`
    objects.push(`<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]${contents}>>`)
    kids.push(`${objects.length} 0 R`)
  }
  objects[1] = `<</Type/Pages/Count ${pages}/Kids[${kids.join(' ')}]>>`
  let file = '%PDF-1.4\n'
  // The table at the end needs byte offsets. All text is ASCII, so string lengths serve: the first
  // object follows nine characters and gets 0000000009.
  const places = objects.map((object, index) => {
    const place = file.length
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${String(place).padStart(10, '0')} 00000 n \n`
  })
  const size = objects.length + 1
  return `${file}xref\n0 ${size}\n0000000000 65535 f \n${places.join('')}trailer<</Size ${size}/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF`
}
