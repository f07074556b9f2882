/*
 * Checks the sharing out of widths in two ways: a table feeds `frameGeometry` with single
 * situations, and one longer test walks a layout store through resizing, toggling and opening,
 * where each step builds on the state left by the one before.
 */
import { expect, test } from 'vitest'
import { frameGeometry } from './columns.ts'
import { type LayoutInfo, layoutStore } from './layout-store.ts'

/**
 * A null `rightbar` means never sized, so 0.45 of the window is used: 648 of 1440.
 */
const usual: LayoutInfo = {
  sidebar: 280,
  viewportWidth: 1440,
  narrowExpanded: false,
  rightbar: null,
  rightbarShown: false,
  rightbarTrack: false,
  rightbarFullscreen: false,
  rightbarInstant: false,
}
/**
 * The track is what gives the right bar a column; shown without it, the bar takes no room from the
 * centre.
 */
const open = { rightbarShown: true, rightbarTrack: true }

// At 900 with the rail, 900 - 56 - 400 leaves 444, enough for the wanted 405. With the sidebar
// open only 220 is left, less than the least 300, so the right bar gets 0.
test.each<[string, Partial<LayoutInfo>, object, number[], object?]>([
  ['a wide window', {}, { rightbarWidth: 648 }, [280, 1160, 0]],
  ['a right bar that was never sized', open, { rightbarWidth: 648 }, [280, 512, 648]],
  ['a right bar over the page', { rightbarShown: true }, { rightbarWidth: 648 }, [280, 1160, 0]],
  ['a narrow window', { viewportWidth: 900, ...open }, { collapsed: true }, [56, 439, 405]],
  [
    'no room beside the sidebar',
    { viewportWidth: 900, narrowExpanded: true, ...open },
    { rightbarWidth: 0 },
    [280, 620, 0],
  ],
  [
    'the room that folding it makes',
    { viewportWidth: 900, narrowExpanded: true },
    { rightbarWidth: 405 },
    [280, 620, 0],
  ],
  ['a closed drawer', { viewportWidth: 700, ...open }, { drawer: true, rightbarWidth: 300 }, [0, 400, 300]],
  [
    'an open drawer, over everything',
    { viewportWidth: 700, narrowExpanded: true, ...open },
    { sidebarWidth: 280, rightbarWidth: 300 },
    [0, 400, 300],
  ],
  [
    'a window narrower than the drawer',
    { viewportWidth: 300, narrowExpanded: true },
    { sidebarWidth: 252 },
    [0, 300, 0],
  ],
  ['too little for a right bar', { viewportWidth: 650, ...open }, { rightbarWidth: 0 }, [0, 650, 0]],
  ['macOS, which has no rail', { sidebar: 0 }, { collapsed: true }, [0, 1440, 0], { macos: true }],
  [
    'a title bar of Windows, which has no drawer',
    { viewportWidth: 700 },
    { drawer: false },
    [0, 700, 0],
    { windowsTitlebar: true },
  ],
  ['a folded screen', {}, { centred: true }, [720, 720, 0], { folded: true }],
])('%s', (_, info, expected, [sidebar, centre, rightbar], around = {}) => {
  const geometry = frameGeometry(
    { ...usual, ...info },
    { windowsTitlebar: false, macos: false, folded: false, ...around },
  )
  expect(geometry).toMatchObject({ ...expected, columns: { sidebar, centre, rightbar } })
})

test('widths keep within their limits, and what is folded or narrow comes back as people expect', () => {
  const { actions, getSnapshot } = layoutStore.create()
  const now = () => getSnapshot().layoutInfo
  actions.setViewportWidth(1440)
  actions.setSidebar(500)
  // 500 is cut to the upper limit of 420.
  expect(now().sidebar).toBe(420)
  actions.toggleSidebar()
  actions.toggleSidebar()
  // Closing and opening again brings the default width back, not the dragged one.
  expect(now().sidebar).toBe(280)

  actions.openRightbar(true, true)
  expect(now()).toMatchObject({ rightbar: 648, rightbarInstant: false })
  actions.openRightbar(true, false)
  expect(now().rightbarInstant).toBe(true)
  actions.setRightbar(2000)
  // 0.7 of 1440 is 1008, the most a right bar may take. Sizing it also clears the instant mark.
  expect(now()).toMatchObject({ rightbar: 1008, rightbarInstant: false })

  actions.setViewportWidth(900)
  actions.toggleSidebar()
  // In a narrow window the toggle changes only `narrowExpanded`; the stored width stays.
  expect(now()).toMatchObject({ sidebar: 280, narrowExpanded: true })
  actions.setViewportWidth(1000)
  expect(now().narrowExpanded).toBe(true)
  actions.setViewportWidth(700)
  // 900 and 1000 lie in the same range, but 700 is below 768, where the sidebar becomes a drawer,
  // and it must not start out open over the page.
  expect(now().narrowExpanded).toBe(false)
  actions.toggleSidebar()
  actions.selectPanel('settings')
  expect(now().narrowExpanded).toBe(false)
})
