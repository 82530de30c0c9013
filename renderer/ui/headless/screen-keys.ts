import { port } from '#platform/page/index.ts'
import { hasOverlay } from './overlay/layers.ts'

/**
 * For a screen in place of another, on an element that can have the focus: the keyboard goes on where the person looks,
 * and Escape leaves the screen, also when the button that they have pressed is gone by then.
 */
export const ScreenKeys = port<'left'>('ui/ScreenKeys', (screen, _, emit) => {
  const leave = (event: KeyboardEvent) => {
    const { defaultPrevented, isComposing, key, target } = event
    const isHere = target === document.body || screen.contains(target as Node)
    if (key !== 'Escape' || isComposing || defaultPrevented || !isHere || hasOverlay()) return
    event.preventDefault()
    // What stands half written in a form would be gone.
    if (isTextField(target)) screen.focus({ preventScroll: true })
    else emit('left')
  }
  // A form that has opened wants to be filled in.
  if (!screen.contains(document.activeElement)) screen.focus({ preventScroll: true })
  window.addEventListener('keydown', leave)
  return { detach: () => window.removeEventListener('keydown', leave) }
})

const isTextField = (target: EventTarget | null) =>
  target instanceof HTMLTextAreaElement ||
  (target instanceof HTMLInputElement && !['checkbox', 'radio', 'range'].includes(target.type))
