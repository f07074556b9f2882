// The list of conversations, measured by the bench: conversations to fill it, and what its page takes.
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/** Puts as many conversations into a home of the host, in folders of `each`. */
export function writeConversations(home, count, each = 200) {
  const privately = { mode: 0o600 }
  // With the default `each`, 10 conversations give one folder of 10, and 10000 give 50 folders of
  // 200.
  const items = Array.from({ length: Math.ceil(count / each) }, (_, index) => {
    const folder = path.join(home, 'workspaces', `bench-${index}`)
    mkdirSync(folder, { recursive: true })
    const sessionIds = Array.from({ length: Math.min(each, count) }, () => crypto.randomUUID())
    for (const [age, id] of sessionIds.entries()) {
      // The unit is ten minutes, and the folders take turns: conversation 3 of folder 2 is 3 * 50
      // + 2 = 152 units old, about 25 hours. With up to fifty folders no two conversations share a
      // unit, and the first of each folder is its newest.
      const time = new Date(Date.now() - (age * 50 + index) * 600_000).toISOString()
      const session = path.join(home, 'sessions', `bench-${index}`, id)
      mkdirSync(session, { recursive: true })
      const message = {
        id: 'question',
        role: 'user',
        content: [{ type: 'text', text: 'Hello' }],
        source: { kind: 'user' },
      }
      const title = `Conversation ${index}-${age} about something`
      const lines = [
        { type: 'session', version: 4, id, createdAt: time, cwd: folder },
        { seq: 1, time, type: 'user/message', data: { turn: 'turn', ...message } },
        { seq: 2, time, type: 'session/title', data: { title, source: { kind: 'user' } } },
        { seq: 3, time, type: 'turn/end', data: { turn: 'turn', reason: { kind: 'completed' } } },
      ]
      writeFileSync(
        path.join(session, 'session.v4.jsonl'),
        lines.map((line) => `${JSON.stringify(line)}\n`).join(''),
        privately,
      )
    }
    const createdAt = new Date().toISOString()
    return { workspaceId: `bench-${index}`, path: folder, title: `Folder ${index}`, createdAt, sessionIds }
  })
  const list = { items, pinnedSessionIds: [], archivedSessionIds: [] }
  // A later call on the same home replaces this list, while the session files of the earlier call
  // stay on the disk.
  writeFileSync(path.join(home, 'workspaces.json'), JSON.stringify(list), privately)
}

/** The longest frame, in milliseconds, while the whole list is drawn, filtered and changed. Runs inside the application. */
export async function measureConversations({ ctx, page }) {
  // The work is source text, run in the first frame right after `last` is set, so that whatever it
  // blocks shows as the distance to the next frame. An error thrown in a frame callback would not
  // reach the promise by itself, hence the `reject`.
  const longestFrame = (work = '') =>
    page().runScript(`new Promise((resolve, reject) => {
      const ends = performance.now() + 700
      let last = performance.now()
      let longest = 0
      const look = (now) => {
        longest = Math.max(longest, now - last)
        last = now
        if (now < ends) requestAnimationFrame(look)
        else resolve(Math.round(longest))
      }
      requestAnimationFrame((now) => {
        last = now
        requestAnimationFrame(look)
        try {
          ${work}
        } catch (error) {
          reject(error)
        }
      })
    })`)
  const header = `document.querySelector('[data-sidebar-workspace-header]')`
  // Opens the menu in a call of its own, which also gives it time to appear, and answers only for
  // the choice of the entry.
  const group = async (place) => {
    await longestFrame(`${header}.querySelector('[aria-haspopup=menu]').click()`)
    return longestFrame(`document.querySelectorAll('[role=menuitemradio]')[${place}].click()`)
  }
  // The start has left some work behind.
  await new Promise((resolve) => setTimeout(resolve, 6000))
  await group(0)
  const drawn = await group(2)
  await longestFrame(`${header}.querySelector('button').click()`)
  // The text goes to whatever has the focus, so the click has to come first. Every title written
  // above contains this word.
  const filtered = await longestFrame(`document.execCommand('insertText', false, 'about')`)
  await longestFrame(`document.execCommand('selectAll') && document.execCommand('delete')`)
  // Not awaited yet: the frames have to be watched while the host pins the conversation.
  const following = longestFrame()
  const { sessionIds } = ctx.workspaceRegistry.list()[0]
  await ctx.workspaceRegistry.pinSession(sessionIds.at(-1))
  return { drawn, filtered, changed: await following }
}
