import { messageOf } from '../common/message-of.ts'
import { moveOverSync } from '../common/move-over.ts'
import { readDesktopDisabledBundles } from '../profiles/plugins/disabled-bundles.ts'

/**
 * Marks of plugins that are switched off fail every start of every profile when nobody can read them. Nobody changes
 * them then either, so this takes no lock.
 */
export function setDamagedMarksAside(
  statePath: string,
  profileName: string,
  logger: { error(text: string): void },
): void {
  try {
    readDesktopDisabledBundles(statePath, profileName)
  } catch (error) {
    const place = `${statePath}.unreadable`
    moveOverSync(statePath, place)
    logger.error(`kvr-plugin-desktop: plugin marks were put aside (${place}): ${messageOf(error)}`)
  }
}
