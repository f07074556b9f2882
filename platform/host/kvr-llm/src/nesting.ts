/** No tool takes as much. What is nested thousands of times can be read, but never written down again. */
const DEEPEST = 200

export function isNestedTooDeep(value: unknown, room = DEEPEST): boolean {
  if (typeof value !== 'object' || value === null) return false
  return !room || Object.values(value).some((item) => isNestedTooDeep(item, room - 1))
}
