/*
 * Checks the arguments of plugin installs before they are passed on. Both the market check and the
 * receipt check start from the same basic validation, which refuses an empty list or a NUL and
 * returns a copy.
 */
import { isSafePackageName } from '../profiles/profile-bundles.ts'

/**
 * Accepts 1.2.3 and 1.2.3-beta.1, but no range, tag or short form such as ^1.2.3, latest or 1.2.
 */
const EXACT_VERSION = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/

export function validatedArgs(args: readonly string[]): string[] {
  if (!args.length) throw new Error('kvr-plugin-desktop: desktop pnpm arguments must not be empty')
  assertNoNul(args)
  return [...args]
}

export function assertNoNul(args: readonly string[]): void {
  if (args.some((argument) => argument.includes('\0'))) {
    throw new Error('kvr-plugin-desktop: desktop pnpm arguments must not contain NUL')
  }
}

/** "add", flags, and one package in one exact version: what a market may ask for. */
export function validateExternalMarketInstallArgs(given: readonly string[]): {
  pluginArgs: string[]
  packageName: string
} {
  const pluginArgs = validatedArgs(given)
  const [command, ...rest] = pluginArgs
  if (command !== 'add' || !rest.length) {
    throw new Error('kvr-plugin-desktop: external Market plugin install requires add with one exact npm package target')
  }
  const [target, ...others] = rest.filter((argument) => !isFlag(argument))
  if (target === undefined || others.length) {
    throw new Error(
      'kvr-plugin-desktop: external Market plugin install accepts exactly one npm package target and flag options',
    )
  }
  const at = target.lastIndexOf('@')
  const packageName = target.slice(0, at)
  if (at < 1 || !isSafePackageName(packageName) || !EXACT_VERSION.test(target.slice(at + 1))) {
    throw new Error('kvr-plugin-desktop: external Market plugin install requires an exact npm package target')
  }
  return { pluginArgs, packageName }
}

/** The options between "add" and the package that the receipt names. */
export function receiptInstallOptions(given: readonly string[], receiptTarget: string): string[] {
  const [command, ...rest] = validatedArgs(given)
  // Taken from the copy, so the caller's list keeps its target.
  const target = rest.pop()
  if (command !== 'add' || target !== receiptTarget || !rest.every(isFlag)) {
    throw new Error('kvr-plugin-desktop: recoverable plugin install requires the exact receipt target')
  }
  return rest
}

function isFlag(argument: string): boolean {
  return argument.startsWith('-')
}
