import path from 'node:path'
import { isScalar, parseAllDocuments } from 'yaml'
import { isRecord } from '../../common/records.ts'
import { EditorUpdateError } from '../errors.ts'
import { readProjectFile } from '../runtime/project-file.ts'

/** Nothing where there is no such file. */
export async function readUpdateFile(root: string, name: string): Promise<string | undefined> {
  const content = await readProjectFile(
    path.join(root, name),
    () => new EditorUpdateError('项目清单、锁文件或配置不是可安全更新的普通文件。'),
  )
  return content?.toString('utf8')
}

export function parseJsonRecord(text = ''): Record<string, unknown> {
  const value: unknown = JSON.parse(text)
  if (!isRecord(value)) throw new EditorUpdateError('项目清单或锁文件格式无效。')
  return value
}

/**
 * A JSON or YAML text with `written` in the place of one text value of its last document. Every other character stays.
 * Nothing when that value is not `former`, or can't be told from others.
 */
export function withTextAt(
  text: string,
  keys: string[],
  { former, written }: { former: string; written: string },
): string | undefined {
  // The callers see to repeated keys: the parser takes minutes for those of a long lock file.
  const document = [...parseAllDocuments(text, { uniqueKeys: false })].at(-1)
  const node = document?.getIn(keys, true)
  if (document?.errors.length || !isScalar(node) || node.value !== former || !node.range) return undefined
  const [start, end] = node.range
  return text.slice(0, start) + written + text.slice(end)
}
