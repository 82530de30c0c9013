/*
 * Shows notifications through a live page and runs the click action once that page reports the
 * end. The id ties the report to its action, which is dropped at the first report, clicked or not.
 */
import { hearPages } from '../hear-pages.ts'
import { notify } from '../page/functions.js'
import type { PageWorlds } from '../page-world.ts'
import type { ShellNotifications } from '../types.ts'

/** Notifications of the desktop, shown by the browser in the name of a live page. */
export function createNotifications(worlds: PageWorlds): ShellNotifications {
  const clickActions = new Map<number, () => void>()
  let lastId = 0
  hearPages(worlds, 'notification', (end) => {
    const { id, clicked } = end as { id: number; clicked: boolean }
    if (clicked) clickActions.get(id)?.()
    clickActions.delete(id)
  })

  return {
    isSupported: () => worlds.best() !== null,
    show({ title, body, onClick }) {
      const world = worlds.best()
      if (!world) return false
      const id = ++lastId
      if (onClick) clickActions.set(id, onClick)
      world.call(notify, id, title, body).catch((error) => console.error(`Notification not shown: ${error.message}`))
      // True means that a page was asked; a later failure is only logged.
      return true
    },
  }
}
