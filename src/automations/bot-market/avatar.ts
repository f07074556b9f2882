import { randomInt } from 'node:crypto'

/** How a bot of the market looks: names of pictures and colours that the page has itself. */
export interface BotMarketIcon {
  iconShape: string
  iconColor: string
}

/** The order decides what an icon falls back to, so it stays. */
const MARKET_ICON_SHAPES: readonly string[] = [
  ...['whale', 'star', 'moon', 'wave', 'squircle', 'zed', 'hex', 'gumdrop', 'peanut', 'saucer'],
  ...['bunny', 'kitty', 'beacon', 'plus', 'magnet', 'acorn', 'pebbles', 'cushion', 'ring', 'gem'],
]
const MARKET_ICON_COLORS: readonly string[] = [
  ...['kestrove', 'charcoal', 'graphite', 'rose', 'sky', 'tangerine', 'cobalt', 'black', 'brown', 'red'],
  ...['orange', 'yellow', 'green', 'cyan', 'blue', 'violet', 'magenta', 'gray', 'aurora'],
]
const DEFAULT_SHAPES = ['star', 'moon', 'gumdrop', 'peanut', 'bunny', 'kitty', 'acorn'] as const
const DEFAULT_COLORS = ['red', 'orange', 'yellow', 'green', 'cyan', 'blue', 'violet', 'magenta'] as const

export function isMarketIconShape(value: unknown): value is string {
  return MARKET_ICON_SHAPES.includes(value as string)
}

export function isMarketIconColor(value: unknown): value is string {
  return MARKET_ICON_COLORS.includes(value as string) || (typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value))
}

/** What isn't valid is replaced by something that is the same for this id everywhere. */
export function marketIcon(bot: { id: string; iconShape?: unknown; iconColor?: unknown }): BotMarketIcon {
  const { id, iconShape, iconColor } = bot
  return {
    iconShape: isMarketIconShape(iconShape) ? iconShape : MARKET_ICON_SHAPES[hash(id) % MARKET_ICON_SHAPES.length]!,
    iconColor: isMarketIconColor(iconColor) ? iconColor : defaultColor(id),
  }
}

export interface LocalBotIcon {
  id: string
  avatar?: { image?: unknown; shape?: unknown }
  color?: unknown
}

/** The market takes no pictures: a bot that has one gets any shape, so ask once and use that for every attempt. */
export function marketUploadIcon({ id, avatar, color }: LocalBotIcon): BotMarketIcon {
  const iconColor = isMarketIconColor(color) ? color : defaultColor(id)
  const shape = avatar?.shape || defaultShape(id)
  if (!avatar?.image && isMarketIconShape(shape)) return { iconShape: shape, iconColor }
  return { iconShape: MARKET_ICON_SHAPES[randomInt(MARKET_ICON_SHAPES.length)]!, iconColor }
}

/** FNV-1a. */
function hash(text: string): number {
  let value = 0x811c9dc5
  for (let index = 0; index < text.length; index += 1) value = Math.imul(value ^ text.charCodeAt(index), 0x01000193)
  return value >>> 0
}

export function defaultShape(id: string): string {
  let value = hash(id)
  value = Math.imul(value ^ (value >>> 16), 0x45d9f3b)
  value = Math.imul(value ^ (value >>> 13), 0xc2b2ae35)
  value = (value ^ (value >>> 16)) >>> 0
  return DEFAULT_SHAPES[value % DEFAULT_SHAPES.length]!
}

/** One step of Mulberry32. */
function defaultColor(id: string): string {
  const seed = (hash(id) + 0x6d2b79f5) | 0
  let value = Math.imul(seed ^ (seed >>> 15), seed | 1)
  value ^= value + Math.imul(value ^ (value >>> 7), value | 61)
  // The highest three bits.
  return DEFAULT_COLORS[((value ^ (value >>> 14)) >>> 29) as 0]
}
