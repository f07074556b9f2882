import { rename } from 'node:fs/promises'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import { messageOf } from '../common/message-of.ts'
import { readDesktopDisabledBundles } from '../plugins/disabled-bundles.ts'

/** Marks of plugins that are switched off fail every start when nobody can read them. */
export async function setDamagedMarksAside(
  statePath: string,
  profileName: string,
  logger: { error(text: string): void },
): Promise<void> {
  try {
    readDesktopDisabledBundles(statePath, profileName)
  } catch (error) {
    const place = `${statePath}.unreadable`
    await withFileLock(statePath, () => rename(statePath, place))
    logger.error(`kvr-plugin-desktop: plugin marks were put aside (${place}): ${messageOf(error)}`)
  }
}
