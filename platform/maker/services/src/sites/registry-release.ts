import { createHash } from 'node:crypto'
import { gzipSync } from 'node:zlib'

/** One version of a package as a registry has it. */
export interface Release {
  manifest: { name: string; version: string }
  tarball: Buffer
  dist: { integrity: string; shasum: string }
  at: string
}

/** The same files always give the same bytes: lock files remember their digest. */
export function publish(manifest: Release['manifest'], files: ReadonlyMap<string, Buffer>, at: string): Release {
  const tarball = gzipSync(
    archive(new Map([['package.json', Buffer.from(JSON.stringify(manifest, null, 2))], ...files])),
  )
  const digest = (algorithm: string, encoding: 'base64' | 'hex') =>
    createHash(algorithm).update(tarball).digest(encoding)
  return {
    manifest,
    tarball,
    dist: { integrity: `sha512-${digest('sha512', 'base64')}`, shasum: digest('sha1', 'hex') },
    at,
  }
}

const BLOCK = 512

/** A tar archive with everything in its folder `package`, as npm takes it. */
function archive(files: ReadonlyMap<string, Buffer>): Buffer {
  const parts = [...files].flatMap(([name, content]) => [
    header(`package/${name}`, content.length),
    content,
    Buffer.alloc((BLOCK - (content.length % BLOCK)) % BLOCK),
  ])
  return Buffer.concat([...parts, Buffer.alloc(2 * BLOCK)])
}

function header(name: string, size: number): Buffer {
  const block = Buffer.alloc(BLOCK)
  const octal = (value: number, digits: number) => `${value.toString(8).padStart(digits, '0')}\0`
  const fields: [offset: number, text: string][] = [
    [0, name],
    [100, octal(0o644, 7)],
    [108, octal(0, 7)],
    [116, octal(0, 7)],
    [124, octal(size, 11)],
    [136, octal(0, 11)],
    // The checksum counts its own place as blanks.
    [148, ' '.repeat(8)],
    [156, '0'],
    [257, 'ustar\x0000'],
  ]
  for (const [offset, text] of fields) block.write(text, offset, 'latin1')
  const sum = block.reduce((total, byte) => total + byte, 0)
  block.write(`${octal(sum, 6)} `, 148, 'latin1')
  return block
}
