import { eastAsian, isModalOpen } from '#platform/page/index.ts'
import { scrollByPages } from './turn-pages.ts'

/** They move what is read. Enter would send what is half written. */
const readingKey = /^(?:Arrow\w+|Home|End|Page\w+| |Enter)$/
const modifier = /^(?:Alt|AltGraph|Control|Meta|Shift)$/

/**
 * The letter that brings the focus to the message field comes too late for Japanese, Chinese and Korean input methods. So for
 * those who write by one, a click on a text of the conversation leads there at once. Until they write, keys and pointer do
 * what they would do without it. Gives the way to end this.
 */
export function leadToField(main: HTMLElement, focusField: () => void): () => void {
  let composes = false
  let isReading = false
  /** Where the click has put the cursor, which the field takes away. */
  let place: Range | undefined

  const isFree = () => document.activeElement === document.body && getSelection()?.isCollapsed && !isModalOpen()
  const leaveField = () => {
    const field = document.activeElement
    if (field instanceof HTMLElement) field.blur()
    getSelection()?.removeAllRanges() // the keys would go on moving the cursor there
  }
  const lead = () => {
    if (!isFree()) return
    const selection = getSelection()
    place = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined
    isReading = true
    focusField()
  }

  const listening = new AbortController()
  const { signal } = listening
  const capture = { capture: true, signal }
  let isByFinger = false
  let leading: number | undefined
  const noteWriting = ({ data }: CompositionEvent) => {
    composes ||= eastAsian.test(data)
    isReading = false
  }
  const press = ({ pointerType, shiftKey, target }: PointerEvent) => {
    clearTimeout(leading) // a second press may begin to mark
    isByFinger = pointerType === 'touch'
    isReading &&= shiftKey && isIn('.vx-app-thread', target)
    if (!isReading) return
    leaveField()
    if (place) getSelection()?.addRange(place) // Shift marks what lies between
  }
  const click = ({ target }: MouseEvent) => {
    // A finger would call up the keys of the screen. Marked words are unmarked only after the click.
    if (composes && !isByFinger && isIn('.vx-app-thread', target)) leading = window.setTimeout(lead)
  }
  const keyDown = (event: KeyboardEvent) => {
    const key = event.code === 'Space' ? ' ' : event.key // the method may have taken it
    if (!isReading || !isIn('[data-vx-editor]', event.target) || modifier.test(key)) return
    isReading = readingKey.test(key)
    if (!isReading || event.altKey || event.ctrlKey || event.metaKey) return
    event.stopPropagation()
    leaveField()
    if (key !== ' ') return
    // Where the method takes the blank for itself, the browser wouldn't scroll.
    event.preventDefault()
    const thread = main.querySelector('.vx-app-thread')
    if (thread) scrollByPages(thread, event.shiftKey ? -1 : 1)
  }
  const keyUp = () => {
    if (isReading && isFree()) focusField()
  }
  window.addEventListener('compositionend', noteWriting, { signal })
  window.addEventListener('pointerdown', press, capture)
  main.addEventListener('click', click, { signal })
  main.addEventListener('keydown', keyDown, capture)
  window.addEventListener('keyup', keyUp, { signal })
  return () => listening.abort()
}

const isIn = (selector: string, target: EventTarget | null) =>
  target instanceof Element && target.closest(selector) !== null
