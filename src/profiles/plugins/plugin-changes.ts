import { randomUUID } from 'node:crypto'
import { dependenciesOf, hasPlugins, installedPackages } from '../packages/installed-packages.ts'
import { keepLostPackages } from '../packages/lost-packages.ts'
import { changePackagesAlone, keepPackageFiles } from '../packages/package-files.ts'
import { isSafePackageName } from '../profile-bundles.ts'
import { takeBackMarks } from './disabled-bundles.ts'

/** Keeps the profile's files from before an install, and knows which changes since are the application's own. */
export interface ProfileInstallLog {
  rewriteProfile<T>(work: () => Promise<T>): Promise<T>
}

/** The same log, with the way to note an install there: the next start verifies it. */
export interface PluginInstallLog extends ProfileInstallLog {
  isFree(): Promise<boolean>
  begin(receipt: PluginReceipt): Promise<{ transactionId: string }>
  seal(transactionId: string): Promise<unknown>
  takeBack(transactionId: string): Promise<void>
}

/** What the log keeps about one install. */
export interface PluginReceipt {
  packageName: string
  packageVersion: string
  receiptId: string
}

/** For an install that no market asks about. */
export function manualReceipt(): PluginReceipt {
  return { packageName: 'manual-plugin-install', packageVersion: 'unresolved', receiptId: `manual:${randomUUID()}` }
}

/** A profile whose packages change. */
export interface ChangingProfile {
  profileDir: string
  /** Knows of an earlier install whose files the change touches. */
  installRecovery?: ProfileInstallLog
  /** Brings the installed packages in line with the profile's files. */
  restorePackages(): Promise<unknown>
}

export interface InstallingProfile extends ChangingProfile {
  profileName: string
  userData: string
  installRecovery: PluginInstallLog
}

interface PluginInstall {
  /** As the package manager gets them. */
  targets: readonly string[]
  /** Without one, no start verifies the install. */
  receipt?: PluginReceipt
  /** The log has room for one install. This one may join it, and is taken back together with it. */
  mayJoin?: boolean
}

/**
 * Adds plugins to a profile, which load again if they were switched off. An install that fails is taken back whole.
 * Answers the names of the packages once all is well.
 */
export function addPlugins(
  profile: InstallingProfile,
  { targets, receipt, mayJoin = false }: PluginInstall,
  add: () => Promise<boolean>,
): Promise<string[] | undefined> {
  const { profileDir, profileName, userData, installRecovery: log } = profile
  return changePackagesAlone(profileDir, async () => {
    const isNoted = receipt && (!mayJoin || (await log.isFree()))
    const note = isNoted ? await log.begin(receipt) : undefined
    let added: string[] | undefined
    const install = async () => {
      const before = dependenciesOf(profileDir)
      if (!(await add())) return false
      if (note) await log.seal(note.transactionId)
      const names = installedPackages(profileDir, before, targets)
      // The settings and the recovery would know none of the profile's plugins any more.
      const odd = names.find((name) => !isSafePackageName(name) && hasPlugins(profileDir, name))
      if (odd) throw new Error(`A package of plugins can't be called ${JSON.stringify(odd)}.`)
      await takeBackMarks(userData, profileName, names)
      added = names
      return true
    }
    if (note) await wholeOrNot(profile, install, () => log.takeBack(note.transactionId))
    else await log.rewriteProfile(() => wholeOrNot(profile, install))
    return added
  })
}

/** Makes a change of the packages that counts as a whole: when it fails, files and packages are as they were. */
export function changeWhole(profile: ChangingProfile, change: () => Promise<boolean>): Promise<void> {
  const work = () => wholeOrNot(profile, change)
  return changePackagesAlone(profile.profileDir, () => profile.installRecovery?.rewriteProfile(work) ?? work())
}

async function wholeOrNot(
  { profileDir, restorePackages }: ChangingProfile,
  change: () => Promise<boolean>,
  forget: () => Promise<void> = async () => undefined,
): Promise<void> {
  const putBack = keepPackageFiles(profileDir)
  let isDone = false
  try {
    await keepLostPackages(profileDir)
    isDone = await change()
  } finally {
    if (!isDone) {
      const hadChanged = await putBack()
      // Before the packages, which take their time: the process may be about to end.
      await forget()
      if (hadChanged) await restorePackages()
    }
  }
}
