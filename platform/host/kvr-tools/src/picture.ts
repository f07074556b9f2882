import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { IMAGE_LIMITS } from '@kestrove-ai/kvr-api-remotes'

export interface Picture {
  name: string
  data: Buffer
}

const PICTURE = /\.(?:png|jpe?g|jfif|webp|gif|avif|tiff?|heic|heif|bmp)$/i

/** More than any camera makes. */
const MAX_FILE_BYTES = 100 * 1024 * 1024

/** Every later request of the conversation carries them again, and an agent may look at all of a folder. */
const ROOMY_BYTES = 1024 * 1024
const LONGEST_SMALL_SIDE = 6000
/** As for pages of documents. A model sees no more in larger ones. */
const LONGEST_SIDE = 2048

export function isPicture(file: string): boolean {
  return PICTURE.test(file)
}

/** The picture itself where messages can carry it, or a smaller one. */
export async function readPicture(file: string): Promise<Picture> {
  const { size } = await stat(file)
  const data = size > MAX_FILE_BYTES ? undefined : await fit(await readFile(file)).catch(() => undefined)
  if (data) return { name: path.basename(file), data }
  throw new Error(
    `${file} can't be shown: it is damaged, too large or of a kind that models don't see. Make a smaller JPEG of it in the shell, and read that.`,
  )
}

async function fit(bytes: Buffer): Promise<Buffer> {
  // Few conversations need it, and no start has to wait for it.
  const { default: sharp } = await import('sharp')
  // Many cameras write what is not quite right, and every program shows it.
  const picture = sharp(bytes, { failOn: 'none' })
  const { format, width, height } = await picture.metadata()
  const isSmall = bytes.length <= ROOMY_BYTES && Math.max(width, height) <= LONGEST_SMALL_SIDE
  if (isSmall && IMAGE_LIMITS.mediaTypes.includes(`image/${format}`)) return bytes
  return await picture
    .autoOrient()
    .resize({ width: LONGEST_SIDE, height: LONGEST_SIDE, fit: 'inside', withoutEnlargement: true })
    .flatten({ background: 'white' })
    .jpeg({ quality: 90 })
    .toBuffer()
}
