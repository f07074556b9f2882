import type { Image } from 'desktop-webview'
import { imageFromFile } from 'desktop-webview'

const DENSITIES = [1.25, 1.5, 2, 3, 4]

/** A tray icon of "<name>.png" with what lies beside it for denser displays, as "<name>@2x.png". */
export function trayImage(file: string): Image {
  const image = loadImage(file, 'tray icon')
  if (file.endsWith('.png')) {
    const base = file.slice(0, -'.png'.length)
    for (const density of DENSITIES) image.addRepresentation(density, loadImage(`${base}@${density}x.png`, 'tray icon'))
  }
  return image
}

export function loadImage(file: string, what: string): Image {
  const image = imageFromFile(file)
  if (image.isEmpty) throw new Error(`kvr-plugin-desktop: failed to load ${what} ${file}`)
  return image
}
