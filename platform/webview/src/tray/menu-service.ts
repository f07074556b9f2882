/*
 * Keeps a menu as numbered rows and answers the desktop's calls about them over D-Bus. `show`
 * numbers the new rows, raises the revision and signals that the layout has changed; the desktop
 * then fetches the tree with `GetLayout` and reports clicks by row id, which lead back to the
 * item's `click`. Rows, revision and last id belong to one `menuService` call, and ids keep
 * counting from one menu to the next.
 */
import type { MenuItem, Release } from '../contract.ts'
import type { Bus, Service } from '../dbus/bus.ts'
import type { Variant } from '../dbus/values.ts'
import { flag, number, text } from '../dbus/values.ts'

const MENU = 'com.canonical.dbusmenu'

interface Row {
  item: MenuItem
  children: number[]
}

/** A menu that the desktop draws: it reads the rows, and says which one was clicked. */
export function menuService(bus: Bus, path: string): { show(items: readonly MenuItem[]): void; release: Release } {
  let rows = new Map<number, Row>([[0, { item: {}, children: [] }]])
  let revision = 1
  let lastId = 0

  const add = (item: MenuItem): number => {
    // Never one of an earlier menu: that may be open still, and a click there would hit another row.
    lastId += 1
    // Kept apart from `lastId`, which the submenu's rows move on before this returns. A first menu
    // of two plain rows and a third with one child gets 1, 2, 3, and 4 for the child.
    const id = lastId
    const row: Row = { item, children: [] }
    rows.set(id, row)
    row.children = (item.submenu ?? []).map(add)
    return id
  }
  // Depth counts the levels still to be included: at 0 a row comes without its children. An
  // unknown id gets an empty row instead of an error.
  const layout = (id: number, depth: number): unknown[] => {
    const { item, children } = rows.get(id) ?? { item: {}, children: [] }
    const shown = depth === 0 ? [] : children.map((child) => ({ type: LAYOUT, value: layout(child, depth - 1) }))
    return [id, Object.entries(propertiesOf(item)), shown]
  }
  const happened = ([id, event]: unknown[]) => {
    if (event === 'clicked') rows.get(id as number)?.item.click?.()
  }

  const service: Service = ({ interface: name, member, values }) => {
    if (name === 'org.freedesktop.DBus.Properties') {
      const all: Record<string, Variant> = {
        Version: { type: 'u', value: 3 },
        TextDirection: text('ltr'),
        Status: text('normal'),
        IconThemePath: { type: 'as', value: [] },
      }
      if (member === 'GetAll') return { signature: 'a{sv}', values: [Object.entries(all)] }
      const value = all[values[1]]
      return value && { signature: 'v', values: [value] }
    }
    // A negative depth asks for the whole tree; 99 levels stand in for that, as counting down from
    // -1 would never meet the stop at 0.
    if (member === 'GetLayout')
      return { signature: `u${LAYOUT}`, values: [revision, layout(values[0], values[1] < 0 ? 99 : values[1])] }
    if (member === 'GetGroupProperties') {
      // An empty list asks for all rows, the root included. Ids that are no longer known are left
      // out of the answer.
      const ids: number[] = values[0].length ? values[0] : [...rows.keys()]
      const known = ids.flatMap((id) => {
        const row = rows.get(id)
        return row ? [[id, Object.entries(propertiesOf(row.item))]] : []
      })
      return { signature: 'a(ia{sv})', values: [known] }
    }
    if (member === 'Event') {
      happened(values)
      return { signature: '', values: [] }
    }
    // Most status areas gather what happens, even a single click.
    if (member === 'EventGroup') {
      for (const event of values[0]) happened(event)
      return { signature: 'ai', values: [[]] }
    }
    if (member === 'AboutToShowGroup') return { signature: 'aiai', values: [[], []] }
    return member === 'AboutToShow' ? { signature: 'b', values: [false] } : undefined
  }

  return {
    show: (items) => {
      rows = new Map([[0, { item: {}, children: [] }]])
      rows.get(0)!.children = items.map(add)
      revision += 1
      // Sent after the rows and the revision are in place, so that a `GetLayout` in reply finds
      // both new. The 0 names the root: everything below it has changed.
      bus.signal(path, MENU, 'LayoutUpdated', 'ui', revision, 0)
    },
    release: bus.serve(path, service),
  }
}

const LAYOUT = '(ia{sv}av)'

function propertiesOf({ type = 'normal', label = '', enabled = true, checked = false, submenu }: MenuItem) {
  if (type === 'separator') return { type: text('separator') }
  const properties: Record<string, Variant> = {
    // An underscore would underline the next letter.
    label: text(label.replaceAll('_', '__')),
    enabled: flag(enabled && type !== 'header'),
  }
  if (submenu) properties['children-display'] = text('submenu')
  if (type === 'checkbox' || type === 'radio') {
    properties['toggle-type'] = text(type === 'radio' ? 'radio' : 'checkmark')
    properties['toggle-state'] = number(checked ? 1 : 0)
  }
  return properties
}
