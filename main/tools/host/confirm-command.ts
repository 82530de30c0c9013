import type { ShellWindow } from '#platform/shell/types.ts'
import { desktopShell } from '../../base/shell.ts'

/** Asks the person before an agent from outside does something that can't be taken back. Only a yes is a yes. */
export type ConfirmCommand = (request: {
  readonly command: string
  /** Where it will run. */
  readonly cwd: string
  /** As the agent gives it. */
  readonly reason?: string
}) => Promise<boolean>

/** What fits into a dialog on a small screen. */
const linesOfPage = 16
const lineLength = 50
/** A line, or as much of it as a page holds. */
const longestPiece = new RegExp(`.{1,${linesOfPage * lineLength - 1}}\\n?|\\n`, 'gu')

/**
 * Asks in a dialog over the given window. A long command goes over several pages, and only the last one offers to allow it:
 * dialogs of some desktops cut long texts, and what was cut would be allowed unseen.
 */
export const confirmInDialog =
  (window: () => ShellWindow | null): ConfirmCommand =>
  async ({ command, cwd, reason }) => {
    const pages = pagesOf(command)
    for (const [index, page] of pages.entries()) {
      const place = pages.length > 1 ? ` (${index + 1} of ${pages.length})` : ''
      const about = [reason && `Reason given: ${shorten(visible(reason))}`, `Folder: ${visible(cwd)}`]
      const answer = await desktopShell.dialogs.message(window(), {
        kind: 'warning',
        title: 'Run a Command',
        message: `Another agent asks to run this on your computer${place}`,
        detail: [...about.filter(Boolean), page].join('\n\n'),
        buttons: ['Decline', index === pages.length - 1 ? 'Allow' : 'Read On'],
        defaultId: 0,
        cancelId: 0,
      })
      if (answer !== 1) return false
    }
    return pages.length > 0 // nobody has allowed what nobody was shown
  }

/** Together they are the whole command. */
export function pagesOf(command: string): string[] {
  const pages: string[] = []
  let room = 0
  for (const [piece] of visible(command).matchAll(longestPiece)) {
    const lines = Math.max(1, Math.ceil(piece.length / lineLength))
    if (lines > room) {
      pages.push('')
      room = linesOfPage
    }
    pages.push(pages.pop() + piece)
    room -= lines
  }
  return pages
}

/** Characters that nobody sees can make a command look like another one. */
const visible = (text: string) =>
  text.replace(/[^\P{C}\n\t]|[\u2028\u2029]/gu, (hidden) => `\\u{${hidden.codePointAt(0)?.toString(16)}}`)

const shorten = (text: string) => (text.length > 300 ? `${text.slice(0, 300)}…` : text)
