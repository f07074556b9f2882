import { expect, test } from 'vitest'
import { dark, light } from './tokens.ts'

type Colour = [red: number, green: number, blue: number, alpha: number]

/** What is written in these can be read on every ground, also where the pointer or a choice tints it. */
const WORDS = [
  '--qhw-alias-label-primary',
  '--qhw-alias-label-secondary',
  '--qhw-alias-label-tertiary',
  '--qhw-alias-link',
  '--qhw-alias-state-business-primary',
  '--qhw-alias-state-success-primary',
  '--qhw-alias-state-warning-primary',
  '--qhw-alias-state-error-primary',
] as const
/** These never stand on a tint. */
const CAPTIONS = ['--qhw-alias-label-caption', '--qhw-code-comment', '--qhw-code-keyword', '--qhw-code-number'] as const
const GROUNDS = [
  '--qhw-alias-bg-base',
  '--qhw-alias-bg-raised',
  '--qhw-alias-bg-sunken',
  '--qhw-specific-sidebar-fill',
] as const
const ENOUGH = 4.5

test.each(Object.entries({ light, dark }))('the words of the %s page stand out from each ground', (_name, tokens) => {
  const colour = (name: keyof typeof light) => read(tokens[name])
  const tint = colour('--qhw-alias-interactive-bg-hover')
  const weak: string[] = []
  const check = (name: keyof typeof light, ground: Colour, where: string) => {
    const found = contrast(colour(name), ground)
    if (found < ENOUGH) weak.push(`${name} on ${where}: ${found.toFixed(2)}`)
  }
  for (const where of GROUNDS) {
    for (const name of [...WORDS, ...CAPTIONS]) check(name, colour(where), where)
    for (const name of WORDS) check(name, mixed(tint, colour(where)), `${where}, tinted`)
  }
  check('--qhw-alias-state-business-primary', colour('--qhw-specific-choice-fill'), 'the chosen tab')
  check('--qhw-alias-label-on-brand', colour('--qhw-alias-brand-primary'), 'a button')
  check('--qhw-alias-label-on-brand', colour('--qhw-alias-state-error-fill'), 'a dangerous button')
  expect(weak).toEqual([])
})

function read(value: string): Colour {
  if (!value.startsWith('#')) {
    const [red = 0, green = 0, blue = 0, alpha = 1] = value.match(/[\d.]+/g)!.map(Number)
    return [red, green, blue, alpha]
  }
  const part = (at: number) => Number.parseInt(value.slice(at, at + 2), 16)
  return [part(1), part(3), part(5), 1]
}

function mixed([red, green, blue, alpha]: Colour, below: Colour): Colour {
  const mix = (part: number, under: number) => part * alpha + under * (1 - alpha)
  return [mix(red, below[0]), mix(green, below[1]), mix(blue, below[2]), 1]
}

/** As the guidelines for accessible content measure it. */
function contrast(one: Colour, other: Colour): number {
  const [dim = 0, bright = 0] = [brightness(one), brightness(other)].sort((left, right) => left - right)
  return (bright + 0.05) / (dim + 0.05)
}

function brightness([red, green, blue]: Colour): number {
  const linear = (part: number) => (part / 255 <= 0.04045 ? part / 255 / 12.92 : ((part / 255 + 0.055) / 1.055) ** 2.4)
  return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue)
}
