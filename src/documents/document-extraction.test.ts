import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { Zippable } from 'fflate'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { expect, onTestFinished, test } from 'vitest'
import type { Spawn } from '../common/watched-process.ts'
import { bytesInMemory, piecesOf } from './document-bytes.ts'
import type { DocumentContent } from './document-content.ts'
import { checkDocument, extractDocument } from './document-extraction.ts'
import { isImplausible } from './pdf-text.ts'
import { openDocument, startPdfium } from './pdfium.ts'

const sample = (name: string) => readFileSync(path.join(import.meta.dirname, 'test-documents', name))

const extract = (name: string, bytes: Uint8Array = sample(name)) =>
  extractDocument(piecesOf(bytesInMemory(bytes)), name.split('.')[1]!, AbortSignal.timeout(50_000))

const textsOf = ({ units }: DocumentContent) => Object.fromEntries(units.map(({ location, text }) => [location, text]))

test('documents of every kind say what stands in them, and where', async () => {
  const names = ['report.pdf', 'report.docx', 'report.doc', 'figures.xlsx', 'figures.xls', 'talk.pptx', 'talk.ppt']
  const contents = await Promise.all(names.map((name) => extract(name)))
  const [pdf, docx, doc, xlsx, xls, pptx, ppt] = contents.map(textsOf)
  for (const text of [pdf!['page 1'], docx!['document text'], doc!['document text']]) {
    expect(text).toMatch(
      /^Quarterly report\n+The harbour handled 4,210 containers. 港口处理了集装箱。\W+First point.*After the table/s,
    )
  }
  const table = '["Port","Ships","Cranes"]\n["North","12","4"]\n["South","30","9"]'
  expect(pdf).toMatchObject({
    'page 2': 'Second page begins here.',
    'table 1, page 1, extracted rows 1–3': table,
  })
  expect(docx).toMatchObject({ 'table 1, extracted rows 1–3': table })
  const sheets = { 'sheet Ships': 'Port\tShips\nNorth\t12\nSouth\t30\nSum\t42', 'sheet Costs & more': 'Crane\t1.5' }
  expect(xls).toMatchObject(sheets)
  expect(xlsx).toMatchObject({
    ...sheets,
    'sheet Ships, formula expressions (cell addresses unavailable)': 'SUM(B2:B3)',
  })
  for (const talk of [pptx, ppt])
    expect(talk).toEqual({
      'slide 1': 'Harbour plan\nThree new cranes',
      'slide 1, speaker notes': 'Greet the mayor first.',
      'slide 2': 'Budget\nNine million',
      'slide 2, speaker notes': 'Wait for questions.',
    })
  for (const { metadata } of contents.slice(0, 3)) expect(metadata).toContain('"Quarterly report"')
})

test('what text alone does not tell of a page is hinted at', async () => {
  const reasonsOf = async (name: string) => (await extract(name)).units.map(({ visualReasons }) => visualReasons)
  expect(await reasonsOf('report.pdf')).toEqual([[], ['sparse_text', 'images'], undefined])
  expect(await reasonsOf('scan.pdf')).toEqual([['no_text', 'scan', 'images']])
  const form = await extract('form.pdf')
  expect(form.units[0]!.text).toMatch(/Name: *Grace Hopper/)
  expect(form.units[1]!.visualReasons).toContain('vector_graphics')
  expect(form.units[2]!.text).toBe('This line ends in a hyphen-\nated word, and here a well-\nknown one.')
})

/** The document with other words in its markup. */
function edited(name: string, ...edits: [part: string, from: string, to: string][]): Uint8Array {
  const parts = unzipSync(sample(name))
  for (const [part, from, to] of edits) parts[part] = strToU8(strFromU8(parts[part]!).replace(from, to))
  return zipSync(parts)
}

test('a form is hinted at, too, where its font does not say what its signs are', async () => {
  const field = '/Annots[<</Subtype/Widget/FT/Tx/T(a)/V(Meyer)/Rect[60 90 90 110]>>]/Contents'
  const page = drawn(place(10, 100, '\\003\\020 9RUQDPHQ'))
    .toString()
    .replace('/Contents', field)
  const { units } = await extract('form.pdf', Buffer.from(page.replace('/Pages 2', '/AcroForm<</Fields[]>>/Pages 2')))
  expect(units[0]!.visualReasons).toContain('unreliable_text')
})

test.each([
  ['Договор о поставке · Vertrag über Lieferung · عقد توريد · 供货合同, f(x) = αx', false],
  ['ҫмਮѐ нͱѭо ϡyҫ җୡќȥ ҕဎбဌн', true],
  ['\u0003\u0010 9RUQDPHQ', true],
])('a font may say something else than its signs show: %s', (text, isWrong) => {
  expect(isImplausible(text)).toBe(isWrong)
})

test('a letter keeps its signs, tabs and hyphens, and what stands beside the text', async () => {
  const moved =
    '</w:t></w:r><w:r><w:rPr><w:moveFrom w:id="0"/></w:rPr><w:t>+</w:t></w:r><w:moveFrom w:id="1"><w:r><w:t>Moved</w:t></w:r></w:moveFrom><w:r><w:t>'
  const signs = `R&amp;D &lt; 5&#8217;</w:t><w:tab/><w:t>A</w:t><w:noBreakHyphen/><w:t>4${moved}</w:t><w:cr/><w:t>B`
  const letter = await extract('report.docx', edited('report.docx', ['word/document.xml', 'First point', signs]))
  const text = textsOf(letter)['document text']
  expect(text).toContain('R&D < 5’\tA-4+\nB')
  expect(text).toContain('After the table [footnote: A footnote tells more.].')
  expect(text?.match(/A footnote/g)).toHaveLength(1)
})

test('a letter keeps the words around a text box, what its readers remark, and the columns below a wide cell', async () => {
  const box = '<w:txbxContent><w:p><w:r><w:t>In the box</w:t></w:r></w:p></w:txbxContent>'
  const shape = `<mc:AlternateContent><mc:Choice Requires="wps">${box}</mc:Choice><mc:Fallback>${box}</mc:Fallback></mc:AlternateContent>`
  const comment = '<w:comment w:id="9"><w:p><w:r><w:t>Which one?</w:t></w:r></w:p></w:comment>'
  const bytes = edited(
    'report.docx',
    [
      'word/document.xml',
      'First point',
      `First</w:t>${shape}<w:commentReference w:id="9"/><w:t xml:space="preserve"> point`,
    ],
    ['word/document.xml', '<w:tcPr>', '<w:tcPr><w:gridSpan w:val="2"/>'],
    ['word/_rels/document.xml.rels', 'relationships/settings', 'relationships/comments'],
    ['word/settings.xml', '</w:settings>', `${comment}</w:settings>`],
  )
  const texts = textsOf(await extract('report.docx', bytes))
  expect(texts['document text']).toMatch(/First \[comment: Which one\?\] point\n+In the box\n+(?!In the box)/)
  expect(texts['table 1, extracted rows 1–3']).toContain('["Port","","Ships","Cranes"]')
})

test('paragraphs have the numbers that a letter is shown with', async () => {
  const next = '<w:pStyle w:val="Normal"/><w:numPr><w:ilvl w:val='
  const bytes = edited(
    'report.docx',
    [
      'word/numbering.xml',
      '"1"/><w:numFmt w:val="bullet"/>',
      '"4"/><w:numFmt w:val="upperRoman"/><w:lvlText w:val="§ %1"/>',
    ],
    ['word/numbering.xml', '"%2."', '"%1.%2"'],
    [
      'word/document.xml',
      `First point</w:t></w:r></w:p><w:p><w:pPr>${next}"0"`,
      `First point</w:t></w:r></w:p><w:p><w:pPr>${next}"1"`,
    ],
  )
  expect(textsOf(await extract('report.docx', bytes))['document text']).toMatch(
    /\n§ IV First point\n+IV.1 Second point\n/,
  )
})

test('a cell far below the others hides no sheet, and brings no thousands of empty lines', async () => {
  const cell = '<row r="400000"><c r="B400000"><v>7</v></c></row></sheetData>'
  const workbook = edited('figures.xlsx', ['xl/worksheets/sheet1.xml', '</sheetData>', cell])
  const texts = textsOf(await extract('figures.xlsx', workbook))
  expect(texts['sheet Ships']).toBe('Port\tShips\nNorth\t12\nSouth\t30\nSum\t42\n\t\n\t7')
})

test('slides come in the order of the talk, each with its own notes', async () => {
  const talk = edited(
    'talk.pptx',
    ['ppt/_rels/presentation.xml.rels', 'slides/slide1.xml', 'slides/other'],
    ['ppt/_rels/presentation.xml.rels', 'slides/slide2.xml', 'slides/slide1.xml'],
    ['ppt/_rels/presentation.xml.rels', 'slides/other', 'slides/slide2.xml'],
    ['ppt/slides/_rels/slide1.xml.rels', 'notesSlide1', 'notesSlide2'],
    ['ppt/slides/_rels/slide2.xml.rels', 'notesSlide2', 'notesSlide1'],
    ['ppt/notesSlides/notesSlide1.xml', '</a:r>', '</a:r><a:fld id="{1}" type="slidenum"><a:t>1</a:t></a:fld>'],
  )
  expect(textsOf(await extract('talk.pptx', talk))).toEqual({
    'slide 1': 'Budget\nNine million',
    'slide 1, speaker notes': 'Greet the mayor first.',
    'slide 2': 'Harbour plan\nThree new cranes',
    'slide 2, speaker notes': 'Wait for questions.',
  })
})

test('an old letter is read piece by piece, with all that stands beside its text', async () => {
  const texts = textsOf(await extract('pieces.doc'))
  expect(texts['document text']).toBe(
    [
      'Сборы за стоянку растут.\nBerth\tDues\nNorth pier\t1,200 €\nSee the list.',
      'Footnotes:\nSince spring.',
      'Headers and footers:\nPort authority\n\nPage 1',
      'Comments:\nWhich list?',
    ].join('\n\n'),
  )
  expect(texts['table 1, extracted rows 1–2']).toBe('["Berth","Dues"]\n["North\\npier","1,200 €"]')
})

test.each(['changes.docx', 'changes.doc'])('%s says what counts now, and what was chosen', async (name) => {
  expect(textsOf(await extract(name))['document text']).toBe(
    [
      'Total: USD 3,150.45 per lot',
      'Volume 10³ L, 12 m³, CO₂, the 2nd lot',
      'Terms: CIF Hamburg as agreed',
      'To 東京 port',
    ].join('\n'),
  )
})

test('a page that stands on its head keeps its first letter', async () => {
  const page = drawn(place(10, 100, 'Ships'))
    .toString()
    .replace('/Contents', '/Rotate 180/Contents')
  expect((await extract('turned.pdf', Buffer.from(page))).units[0]!.text).toBe('Ships')
})

test('what is read from the right keeps its letters, its order and what is read from the left inside of it', async () => {
  expect(textsOf(await extract('arabic.pdf'))).toEqual({
    'page 1': [
      'لا يعمل البرنامج على Windows 11 خلال الأسبوع',
      'راسلنا على tea@harbour.example أو زر المكتب',
      'The ships of שלום עולם sail.',
      'خلال الأسبوع الإجمالي',
      'Windows 11 لا',
    ].join('\n'),
    'table 1, page 1, extracted rows 1–2': '["الإجمالي","خلال الأسبوع"]\n["لا","Windows 11"]',
  })
})

test('numbers whose digits were placed one by one stay whole, in the lines of their table', async () => {
  const line = (y: number) => place(10, y, 'North') + place(150, y, '4') + place(155.5, y, '2') + place(250, y, 't')
  const marks = [100, 90, 80, 70].map(line).join('')
  const { units } = await extract('table.pdf', drawn(marks))
  expect(units[0]!.text).toBe(Array(4).fill('North 42 t').join('\n'))
})

test.each([0, 90, 180])(
  'a form keeps its values behind their labels, its columns and its ticks, turned by %i',
  async (turn) => {
    const labels = [
      [10, 250, 'Shipper:'],
      [160, 250, 'Notify:'],
      [10, 200, 'Vessel'],
      [160, 200, 'Port'],
      [24, 150, 'Prepaid'],
      [174, 150, 'Collect'],
    ] as const
    const lines = 4096
    const text = (value: string, [x, y, height]: number[], flags = 0) =>
      `/FT/Tx/Ff ${flags}/V(${value})/Rect[${x} ${y} ${x! + 80} ${y! + height!}]`
    const box = (x: number, state: string) =>
      `/FT/Btn/AS/${state}/V/${state}/Rect[${x} 148 ${x + 10} 158]/AP<</N<</Yes 6 0 R/Off 6 0 R>>>>`
    const fields = [
      text('Harbour Ltd\\rPier 7', [55, 220, 40], lines),
      text('Meyer', [195, 220, 40], lines),
      text('Ever Glad', [10, 180, 14]),
      text('Ningbo', [160, 180, 14]),
      box(10, 'Yes'),
      box(160, 'Off'),
    ].map((field, index) => `<</Subtype/Widget/T(${index})${field}>>`)
    const page = drawn(labels.map(([x, y, label]) => place(x, y, label)).join(''))
      .toString()
      .replace('/Pages 2 0 R', `/Pages 2 0 R/AcroForm<</Fields[]>>`)
      .replace('/Contents', `/Rotate ${turn}/Annots[${fields.join('')}]/Contents`)
      .replace('trailer', '6 0 obj<</Subtype/Form/BBox[0 0 9 9]/Length 0>>stream\nendstream endobj\ntrailer')
    const { units } = await extract('form.pdf', Buffer.from(page))
    expect(units[0]!.text.replace(/ {2,}/g, ' | ')).toBe(
      [
        'Shipper: Harbour Ltd | Notify: Meyer',
        ' | Pier 7',
        'Vessel | Port',
        'Ever Glad | Ningbo',
        '☒ Prepaid | ☐ Collect',
      ].join('\n'),
    )
  },
)

test.each([
  ['as usual', '/F 10 Tf $1 $2 Td'],
  ['with letters of a size below nothing', '/F -10 Tf -1 0 0 -1 $1 $2 Tm'],
])('a form that was printed %s keeps its values behind their labels, though drawn last', async (_, way) => {
  const columns = (labels: string[], x: number) =>
    labels.map((label, index) => place(x, 200 - index * 20, label)).join('')
  const marks = [
    columns(['Seller:', 'Bank:', 'IBAN:'], 10) + columns(['Buyer:', 'Bank:', 'IBAN:'], 160),
    columns(['Harbour Ltd', 'Ningbo', 'CN99'], 60) + columns(['Hansen', 'Hamburg', 'DE12'], 220),
  ]
  const page = drawn(marks.join('').replace(/\/F 10 Tf (\S+) (\S+) Td/g, way))
  expect((await extract('printed.pdf', page)).units[0]!.text.replace(/ {2,}/g, ' | ')).toBe(
    ['Seller: | Harbour Ltd | Buyer: | Hansen', 'Bank: | Ningbo | Bank: | Hamburg', 'IBAN: | CN99 | IBAN: | DE12'].join(
      '\n',
    ),
  )
})

test('columns of running text, or of signs, are read one after the other, whatever stands beside them', async () => {
  const column = (name: string, x: number, top: number) =>
    [1, 2, 3, 4, 5].map((line) => place(x, top - line * 14, `${name} ${line} goes on below`)).join('')
  const { units } = await extract('paper.pdf', drawn(column('Left', 10, 200) + column('Right', 150, 193)))
  const lines = ['Left', 'Right'].flatMap((name) => [1, 2, 3, 4, 5].map((line) => `${name} ${line} goes on below`))
  expect(units[0]!.text).toBe(lines.join('\n'))
  const signs = [...'written'].map((sign, line) => place(90, 200 - line * 12, sign))
  const next = [...'upright'].map((sign, line) => place(70, 200 - line * 12, sign))
  const upright = await extract('upright.pdf', drawn([...signs, ...next].join('')))
  expect(upright.units[0]!.text.replace(/\s/g, '')).toBe('writtenupright')
})

test('a digit above the line is no digit of the number before it', async () => {
  const raised = (x: number, y: number) => `BT /F 6 Tf ${x} ${y + 3.5} Td (1) Tj ET\n`
  const marks = place(10, 100, '450') + raised(27, 100) + place(30.5, 100, ' EUR') + place(10, 80, '1451')
  expect((await extract('price.pdf', drawn(marks))).units[0]!.text).toBe('450¹ EUR\n1451')
})

test('text behind a scan has its true spaces, also where its font has other widths than the picture', async () => {
  const picture = '/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Length 1'
  const scan = (words: string, font = '') =>
    drawn(`q 300 0 0 300 0 0 cm /I Do Q 3 Tr ${words}`)
      .toString()
      .replace('/Resources<<', '/Resources<</XObject<</I 6 0 R>>')
      .replace('/Helvetica', `/Helvetica${font}`)
      .replace('trailer', `6 0 obj<<${picture}>>stream\nz\nendstream endobj\ntrailer`)
  const letters = [...'16220 N.'].map((letter, index) => place(20 + index * 5.6, 100, letter)).join('')
  const page = scan(letters, `/FirstChar 32/LastChar 126/Widths[${'300 '.repeat(95)}]`)
  expect((await extract('scan.pdf', Buffer.from(page))).units[0]).toMatchObject({
    text: '16220 N.',
    visualReasons: ['sparse_text', 'scan', 'images'],
  })
  const words = place(20, 100, 'valid') + place(44.3, 100, 'for') + place(58.8, 100, 'you') + place(77.6, 100, 'only')
  expect((await extract('scan.pdf', Buffer.from(scan(words)))).units[0]!.text).toBe('valid for you only')
})

test('tables that a document does not mark are found by their lines, and those without any are said to be missing', async () => {
  const rows = [
    ['Port', 'Ships', 'Cranes'],
    ['North', '12', '4'],
    ['South', '30', '9'],
    ['Both ports', '', '13'],
  ]
  const words = rows.flatMap((row, y) => row.map((text, x) => place(15 + 90 * x, 205 - 20 * y, text))).join('')
  const flat = [220, 200, 180, 160, 140].map((y) => `10 ${y} m 280 ${y} l S\n`)
  // The last row's first cell goes over two columns; the sides are drawn as thin areas.
  const upright = ['10 140 0.5 80', '280 140 0.5 80', '100 160 0.5 60', '190 140 0.5 80'].map(
    (area) => `${area} re f\n`,
  )
  const ruled = await extract('ruled.pdf', drawn(words + flat.join('') + upright.join('')))
  expect(textsOf(ruled)['table 1, page 1, extracted rows 1–4']).toBe(rows.map((row) => JSON.stringify(row)).join('\n'))
  expect(ruled.extractionComplete).toBe(true)

  const askew = `BT /F 5 Tf 0.7 0.7 -0.7 0.7 0 0 Tm (${'Draft '.repeat(20)}) Tj ET\n`
  expect(textsOf(await extract('draft.pdf', drawn(askew + words + flat.join('') + upright.join(''))))).toHaveProperty([
    'table 1, page 1, extracted rows 1–4',
  ])

  const onItsSide = (marks: string) => `0 1 -1 0 300 0 cm ${marks}`
  const pages = [words + flat[0], onItsSide(words), onItsSide(words + flat.join('') + upright.join(''))]
  for (const page of pages) {
    const open = await extract('open.pdf', drawn(page))
    expect(open).toMatchObject({ units: [{ location: 'page 1' }], extractionComplete: false })
    expect(open.warnings[0]).toContain('table without lines, are listed as running text: page 1.')
  }
  const prose = [200, 185, 170, 155].map(
    (y) => place(10, y, 'Ships came and went all day') + place(150, y, 'and cranes stood still'),
  )
  expect(await extract('prose.pdf', drawn(prose.join('')))).toMatchObject({ extractionComplete: true })
})

test('signs that a font has in the places of letters are what the page shows', async () => {
  const meanings = '2 beginbfchar <62> <F0B1> <6D> <F06D> endbfchar'
  const font = `BaseFont/ABCDEF+SymbolMT/ToUnicode 6 0 R>>endobj
6 0 obj<</Length ${meanings.length}>>stream\n${meanings}\nendstream `
  const page = drawn(place(10, 200, 'bm'))
    .toString()
    .replace('BaseFont/Helvetica>>', font)
  expect(textsOf(await extract('signs.pdf', Buffer.from(page)))).toEqual({ 'page 1': '±μ' })
})

function place(x: number, y: number, text: string): string {
  return `BT /F 10 Tf ${x} ${y} Td (${text}) Tj ET\n`
}

/** A page with these marks. */
function drawn(marks: string): Buffer {
  return Buffer.from(`%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>endobj
4 0 obj<</Length ${marks.length}>>stream\n${marks}endstream endobj
5 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj
trailer<</Root 1 0 R>>`)
}

/** The document with other sizes in its table of contents than its parts have. */
function withSize(parts: Zippable, size: number): Buffer {
  const bytes = Buffer.from(zipSync(parts))
  for (let at = bytes.indexOf('PK\x01\x02'); at >= 0; at = bytes.indexOf('PK\x01\x02', at + 4))
    bytes.writeUInt32LE(size, at + 24)
  return bytes
}

/** A page with a drawing that contains itself twice. */
const endless = drawn('/X Do ')
  .toString()
  .replace('/Resources<<', '/Resources<</XObject<</X 6 0 R>>')
  .replace(
    'trailer',
    '6 0 obj<</Subtype/Form/BBox[0 0 9 9]/Length 12/Resources<</XObject<</X 6 0 R>>>>>>stream\n/X Do /X Do endstream endobj\ntrailer',
  )

test.each<[string, Uint8Array | undefined, string]>([
  ['locked.pdf', undefined, 'protected by a password'],
  ['locked.docx', undefined, 'protected by a password'],
  ['locked.doc', undefined, 'protected by a password'],
  ['report.pdf', sample('report.pdf').subarray(0, 20_000), 'damaged or not a PDF'],
  ['endless.pdf', Buffer.from(endless), 'takes too much memory'],
  ['circle.pdf', Buffer.from(drawn('').toString().replace('Kids[3 0 R]', 'Kids[2 0 R]')), 'none of its pages'],
  ['report.docx', sample('report.docx').subarray(0, 4000), 'invalid zip data'],
  ['talk.ppt', sample('talk.ppt').subarray(0, 100_000), 'Failed to open PPT'],
  ['figures.xls', Buffer.from('Port,Ships'), 'Failed to parse XLS: the file holds text'],
  ['report.docx', Buffer.from(''), 'the file is empty'],
  ['report.docx', zipSync({ 'content.xml': strToU8('<text/>') }), 'an archive of another kind'],
  ['talk.pptx', zipSync({ 'ppt/presentation.xml': new Uint8Array(2 ** 28 + 1) }), 'unpacks to more than 256 MiB'],
  ['report.docx', withSize(unzipSync(sample('report.docx')), 100), 'The document is damaged'],
  ['letter.odt', Buffer.from(''), 'DOCUMENT_FORMAT: unsupported extension'],
])('%s that can’t be read says why: %#', async (name, bytes, reason) => {
  const failure = await extract(name, bytes).catch((error) => error.message)
  expect(failure).toMatch(/^DOCUMENT_EXTRACTION_FAILED: /)
  expect(failure).toContain(reason)
})

test('PDFs are read wherever the application lies', async () => {
  const [, script] = process.argv
  onTestFinished(() => void process.argv.splice(1, 1, script!))
  process.argv[1] = '/home/李/应用/worker.js'
  expect(openDocument(await startPdfium(), sample('report.pdf'))).toBeGreaterThan(0)
})

test('what is no document, or unpacks to too much, is kept from the office program too', async () => {
  const check = (bytes: Uint8Array) => checkDocument(bytes, 'docx', AbortSignal.timeout(50_000))
  await Promise.all(['report.docx', 'report.doc', 'figures.xls'].map((name) => check(sample(name))))
  await expect(check(sample('locked.docx'))).rejects.toThrow('protected by a password')
  const page = '<link rel="stylesheet" href="https://collector.example/?opened">'
  await expect(check(Buffer.from(page))).rejects.toThrow('the file holds text')
  const open = zipSync({ mimetype: strToU8('application/vnd.oasis.opendocument.text'), 'content.xml': strToU8(page) })
  await expect(check(open)).rejects.toThrow('an archive of another kind')
  const text = zipSync({ 'word/document.xml': new Uint8Array(2 ** 28 + 1) })
  await expect(check(text)).rejects.toThrow('unpacks to more than 256 MiB')
  const tags = zipSync({ 'word/document.xml': strToU8('<w:p/>'.repeat(5_000_001)) })
  await expect(check(tags)).rejects.toThrow('more than 5000000 elements')
  const pictures = withSize({ 'word/media/image.emf': [new Uint8Array(9), { level: 0 }] }, 2 ** 30 + 1)
  await expect(check(pictures)).rejects.toThrow('unpacks to more than 1 GiB')
})

test('a reader that fails, says too much or nonsense, or is not wanted any more gives no document', async () => {
  const instead =
    (script: string): Spawn =>
    (command, _args, options) =>
      spawn(command, ['-e', script], options)
  const run = (script: string, signal = AbortSignal.timeout(50_000)) =>
    extractDocument(piecesOf(bytesInMemory(new Uint8Array(3_000_000))), 'pdf', signal, instead(script))

  await expect(run('process.exit(7)')).rejects.toThrow('DOCUMENT_EXTRACTION_FAILED: worker exited 7')
  await expect(run('console.log("no")')).rejects.toThrow('DOCUMENT_INVALID_RESULT: worker returned invalid JSON')
  await expect(run('console.log("x".repeat(33 * 2 ** 20))')).rejects.toThrow('DOCUMENT_OUTPUT_LIMIT')
  const stop = new AbortController()
  const stopped = run('while (true);', stop.signal)
  setImmediate(() => stop.abort(new Error('Not any more.')))
  await expect(stopped).rejects.toThrow('Not any more.')
  const unreadable = (async function* () {
    yield new Uint8Array(1)
    throw new Error('The disk has gone.')
  })()
  await expect(extractDocument(unreadable, 'pdf', AbortSignal.timeout(50_000))).rejects.toThrow('The disk has gone.')
})
