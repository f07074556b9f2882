export interface ImageFormat {
  mediaType: 'image/png' | 'image/jpeg' | 'image/webp' | 'image/gif'
  width: number
  height: number
}

/** What the bytes say of themselves, whatever the file was called; nothing when they are no such image. */
export function imageFormat(bytes: Buffer): ImageFormat | undefined {
  try {
    const begins = (text: string, at = 0) => bytes.toString('latin1', at, at + text.length) === text
    if (begins('\x89PNG\r\n\x1a\n')) {
      return { mediaType: 'image/png', width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) }
    }
    if (begins('GIF87a') || begins('GIF89a')) {
      return { mediaType: 'image/gif', width: bytes.readUInt16LE(6), height: bytes.readUInt16LE(8) }
    }
    if (begins('RIFF') && begins('WEBP', 8)) return { mediaType: 'image/webp', ...webpSize(bytes) }
    if (begins('\xff\xd8')) return { mediaType: 'image/jpeg', ...jpegSize(bytes) }
  } catch {
    // The file ends before it has said how large the image is.
  }
  return undefined
}

function webpSize(bytes: Buffer): { width: number; height: number } {
  switch (bytes.toString('latin1', 12, 16)) {
    case 'VP8X':
      return { width: bytes.readUIntLE(24, 3) + 1, height: bytes.readUIntLE(27, 3) + 1 }
    case 'VP8L': {
      const bits = bytes.readUInt32LE(21)
      return { width: (bits & 0x3fff) + 1, height: ((bits >> 14) & 0x3fff) + 1 }
    }
    default:
      return { width: bytes.readUInt16LE(26) & 0x3fff, height: bytes.readUInt16LE(28) & 0x3fff }
  }
}

/** The size stands in the first frame header, behind segments of any length. */
function jpegSize(bytes: Buffer): { width: number; height: number } {
  for (let at = 2; ; at += 2 + bytes.readUInt16BE(at + 2)) {
    while (bytes.readUInt8(at + 1) === 0xff) at += 1
    const marker = bytes.readUInt8(at + 1)
    if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)) {
      return { height: bytes.readUInt16BE(at + 5), width: bytes.readUInt16BE(at + 7) }
    }
  }
}
