import type { ShellWindow } from '#platform/shell/types.ts'
import { isSmokeExit } from '../../base/env/smoke-env.ts'
import { desktopShell } from '../../base/shell.ts'
import { bringForward } from './bring-forward.ts'

const longestBody = 80

/** Tells a person about a window that they aren't looking at. A click brings it forward, and then `onClick` is called. */
export function showDesktopNotification(
  window: ShellWindow | null,
  isEnabled: boolean,
  title: string,
  body: string,
  onClick = () => {},
) {
  const { notifications } = desktopShell
  if (!isEnabled || isSmokeExit() || window?.isFocused() || !notifications.isSupported()) return
  notifications.show({
    title: title.replace(/^Vantrel\s+/i, '').trim() || title,
    body: shorten(plain(body).replace(/\s+/g, ' ').trim()),
    onClick() {
      if (window) bringForward(window)
      onClick()
    },
  })
}

/** Desktops show Markdown as it is written. Of a link its words are enough, and its address may be cut off. */
const plain = (markdown: string) =>
  markdown.replace(/!?\[([^[\]]*)\]\((?:[^()]|\([^()]*\))*(?:\)|$)/g, '$1').replace(/\*\*|`+|^\s*#+\s+/gm, '')

const shorten = (text: string) => (text.length > longestBody ? `${text.slice(0, longestBody - 1).trimEnd()}…` : text)
