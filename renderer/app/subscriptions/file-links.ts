import { subscription } from '#platform/page/index.ts'
import { fileNameOf } from '../../base/file-names.ts'
import { AppMsg } from '../model/messages.ts'

/**
 * Links to files, wherever a text of a model stands. They have no address, as the page would leave for it: so the keyboard is
 * heard here, too.
 */
export const fileLinks = subscription<AppMsg<'ChatInfoSelectedFile'>>('vantrel/AppFileLinks', (emit) => {
  const follow = ({ dataset: { file: path = '' } }: HTMLElement) =>
    emit(AppMsg.ChatInfoSelectedFile({ path, name: fileNameOf(path), source: 'message', isLink: true }))
  const onClick = ({ target }: MouseEvent) => {
    const link = linkAt(target)
    // Who marks its words, to copy them, ends with a click.
    if (!link || hasMarked(link)) return
    canFocus(link)
    link.focus({ preventScroll: true })
    follow(link)
  }
  const onKey = ({ key, repeat, target }: KeyboardEvent) => {
    const link = linkAt(target)
    if (link && key === 'Enter' && !repeat) follow(link)
  }
  const listening = new AbortController()
  const { signal } = listening
  addEventListener('mousedown', letMark, { signal })
  addEventListener('click', onClick, { signal })
  addEventListener('keydown', onKey, { signal })
  return () => listening.abort()
})

const linkAt = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('a[data-file]') : null

function hasMarked(link: Element): boolean {
  const selection = getSelection()
  return selection !== null && !selection.isCollapsed && selection.containsNode(link, true)
}

/** What takes the focus at a press ends a selection that begins at its first letter. So the link takes it with the click. */
function letMark({ target }: MouseEvent) {
  const link = linkAt(target)
  if (!link) return
  link.removeAttribute('tabindex')
  setTimeout(canFocus, 0, link)
}

function canFocus(link: HTMLElement) {
  link.tabIndex = 0
}
