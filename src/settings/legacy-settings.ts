import path from 'node:path'
import { isRecord } from '../common/records.ts'
import { readTextIfPresent } from '../common/regular-file.ts'
import { parseYaml } from '../common/yaml-document.ts'

/** The host renames its old document once it has taken over what it knows. */
const DOCUMENTS = ['settings.yaml', 'settings.yaml.imported']

/** What an earlier version kept under this key, when the settings were those of the whole home. Only read. */
export async function readLegacySettings(
  home: string,
  key: string,
): Promise<{ file: string; value: unknown } | undefined> {
  for (const name of DOCUMENTS) {
    const file = path.join(home, name)
    const text = await readTextIfPresent(file)
    const document = text && parseYaml(text)
    if (isRecord(document) && Object.hasOwn(document, key)) return { file, value: document[key] }
  }
  return undefined
}
