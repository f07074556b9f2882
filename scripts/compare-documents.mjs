// How much of other people's documents agents can read, held against the readers that Debian has:
//   apt-get install poppler-utils mupdf-tools libreoffice-writer libreoffice-calc libreoffice-impress
//   npx node scripts/compare-documents.mjs <folder with documents> [part of a name]
// Files that lose much, or fail, are named before the table. What the other readers say is kept in `.cache`, so that the
// next run takes less long.
import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  closeSync,
  existsSync,
  globSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import { extractDocument } from '../src/documents/document-extraction.ts'
import { UNREAD_OBJECT } from '../src/documents/office/drawn-text.ts'

const KINDS = ['pdf', 'docx', 'xlsx', 'pptx', 'doc', 'xls', 'ppt']
const MUCH = 0.2
/** With fewer, one page number is much. */
const LEAST_WORDS = 20
const AT_ONCE = 4
const BATCH = 25
const MOST_BYTES = 2 ** 26
/** All sheets, with their cells as they are shown. */
const CSV = 'csv:Text - txt - csv (StarCalc):9,34,76,1,,0,false,false,true,false,false,-1'

const run = promisify(execFile)
const [folder, wanted = ''] = process.argv.slice(2)
if (!folder) throw new Error('usage: npx node scripts/compare-documents.mjs <folder> [part of a name]')
const cache = path.join(import.meta.dirname, '..', '.cache', 'shown-documents')
mkdirSync(cache, { recursive: true })

const documents = findDocuments()
await readWithOthers(documents.filter(({ said }) => !existsSync(said)))
const results = []
await inParallel(documents, AT_ONCE, async (document) => results.push(await compare(document)))
report(results)

/** One of each content, as packages share their samples. */
function findDocuments() {
  const found = new Map()
  for (const name of globSync('**/*.*', { cwd: folder }).sort()) {
    const kind = path.extname(name).slice(1).toLowerCase()
    if (!KINDS.includes(kind) || !name.includes(wanted)) continue
    const bytes = readFileSync(path.join(folder, name))
    const id = createHash('sha256').update(bytes).digest('hex').slice(0, 24)
    if (!found.has(id)) found.set(id, { id, name, kind, bytes, said: path.join(cache, `${id}.${kind}.txt`) })
  }
  return [...found.values()]
}

/** What poppler finds in a PDF and LibreOffice in everything else; an empty file where they find nothing. */
async function readWithOthers(documents) {
  const pdfs = documents.filter(({ kind }) => kind === 'pdf')
  await inParallel(pdfs, AT_ONCE, async ({ bytes, said }) => {
    const file = `${said}.pdf`
    writeFileSync(file, bytes)
    writeFileSync(said, await pdfToText(file))
    rmSync(file)
  })
  const office = Object.entries(Object.groupBy(documents, ({ kind }) => kind)).filter(([kind]) => kind !== 'pdf')
  const batches = office.flatMap(([kind, all]) =>
    Array.from({ length: Math.ceil(all.length / BATCH) }, (_, index) => ({
      kind,
      batch: all.slice(index * BATCH, (index + 1) * BATCH),
    })),
  )
  await inParallel(batches, 2, ({ kind, batch }) => readWithOffice(kind, batch))
}

async function readWithOffice(kind, batch) {
  const place = path.join(cache, `batch-${batch[0].id}`)
  const out = path.join(place, 'out')
  mkdirSync(out, { recursive: true })
  const files = batch.map(({ id, bytes }) => {
    const file = path.join(place, `${id}.${kind}`)
    writeFileSync(file, bytes)
    return file
  })
  const to = kind.startsWith('xls') ? CSV : kind.startsWith('ppt') ? 'fodp' : 'txt:Text (encoded):UTF8'
  const convert = (...some) =>
    run(
      'soffice',
      [`-env:UserInstallation=file://${place}/user`, '--headless', '--convert-to', to, '--outdir', out, ...some],
      {
        timeout: 60_000 + some.length * 10_000,
        killSignal: 'SIGKILL',
        maxBuffer: 1e8,
      },
    ).catch(() => undefined)
  await convert(...files)
  // One that ends the program takes the others of its batch along.
  const isRead = (id) => readdirSync(out).some((name) => name.startsWith(id))
  for (const [index, { id }] of batch.entries()) if (!isRead(id)) await convert(files[index])
  for (const { id, said } of batch) {
    const made = readdirSync(out).filter((name) => name.startsWith(id))
    const texts = await Promise.all(
      made.map((name) => {
        const file = path.join(out, name)
        // Some sheets end in a million empty rows.
        return name.endsWith('.fodp') ? slidesToText(readBeginning(file)) : readBeginning(file)
      }),
    )
    writeFileSync(said, texts.join('\n'))
  }
  rmSync(place, { recursive: true, force: true })
}

/** What stands on the slides and in their notes, and not how it looks. */
function slidesToText(xml) {
  const slides = xml
    .slice(xml.indexOf('<office:presentation'))
    .replace(/<(office:binary-data|dc:creator|dc:date)>.*?<\/\1>/gs, '')
    // Charts are pictures to an agent, and only here they are whole documents.
    .replace(/<office:document\b.*?<\/office:document>/gs, '')
  const lines = slides.replace(/<\/text:p>|<text:(?:line-break|tab|s)\b[^>]*>|<\/(?:dc|draw):\w+>/g, '\n')
  return lines.replace(/<[^>]*>/g, '').replace(/&(amp|lt|gt|quot|apos);/g, ' ')
}

function readBeginning(file) {
  const handle = openSync(file)
  const room = Buffer.alloc(MOST_BYTES)
  const bytes = readSync(handle, room)
  closeSync(handle)
  return room.toString('utf8', 0, bytes)
}

/** Each reader breaks some words, and finds others that nobody sees: what counts is what two of them say. */
async function pdfToText(file) {
  const say = async (program, ...args) => {
    const answer = await run(program, args, { maxBuffer: 1e9, timeout: 60_000 }).catch(() => ({ stdout: '' }))
    return wordsOf(answer.stdout)
  }
  const [one, other] = [
    await say('pdftotext', '-enc', 'UTF-8', file, '-'),
    await say('mutool', 'draw', '-F', 'text', file),
  ]
  return [...one.intersection(other)].join('\n')
}

async function compare({ name, kind, bytes, said }) {
  const expected = wordsOf(readFileSync(said, 'utf8'))
  const began = performance.now()
  try {
    const content = await extractDocument(bytes, kind, AbortSignal.timeout(60_000))
    const found = wordsOf(content.units.map(({ text }) => text).join('\n'))
    const lost = expected.size ? expected.difference(found).size / expected.size : 0
    const isTold =
      content.warnings.some((warning) => /INCOMPLETE|NOT_READ|NO_EXTRACTABLE_TEXT/.test(warning)) ||
      content.units.some(
        ({ text, visualReasons = [] }) => text.includes(UNREAD_OBJECT) || visualReasons.includes('unreliable_text'),
      )
    return { name, kind, expected: expected.size, lost, isTold, ms: performance.now() - began }
  } catch (error) {
    return {
      name,
      kind,
      expected: expected.size,
      failure: error.message.slice(0, 160),
      ms: performance.now() - began,
    }
  }
}

/** Each once: some readers repeat what stands on every page. Every country has its own commas in numbers. */
function wordsOf(text) {
  const plain = text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/(?<=\d)[.,](?=\d)/g, '')
  return new Set(plain.match(/[\p{L}\p{N}]+/gu) ?? [])
}

function report(results) {
  const percent = (part) => `${(part * 100).toFixed(1)} %`
  const readable = results.filter(({ expected }) => expected >= LEAST_WORDS)
  for (const { name, lost, failure, expected, isTold } of readable.sort(
    (one, other) => (other.lost ?? 2) - (one.lost ?? 2),
  )) {
    if (failure) console.log(`failed   ${name}: ${failure} (${expected} words)`)
    else if (lost > MUCH)
      console.log(`${percent(lost).padStart(7)}${isTold ? ' told' : '     '} ${name} (${expected} words)`)
  }
  console.log(
    '\n| kind | compared | words lost, median | over 20 % | … without a warning | failed, though others could |',
  )
  console.log('| --- | --- | --- | --- | --- | --- |')
  for (const kind of KINDS) {
    const all = readable.filter((result) => result.kind === kind)
    const read = all.filter(({ failure }) => !failure).map(({ lost }) => lost)
    const median = read.sort((one, other) => one - other)[Math.floor(read.length / 2)] ?? 0
    const much = all.filter(({ lost = 0 }) => lost > MUCH)
    const untold = much.filter(({ isTold }) => !isTold)
    console.log(
      `| ${kind} | ${read.length} | ${percent(median)} | ${much.length} | ${untold.length} | ${all.length - read.length} |`,
    )
  }
}

async function inParallel(items, count, work) {
  const rest = [...items]
  const next = async () => {
    while (rest.length) await work(rest.shift())
  }
  await Promise.all(Array.from({ length: count }, next))
}
