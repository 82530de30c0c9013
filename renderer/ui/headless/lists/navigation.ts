export type Orientation = 'horizontal' | 'vertical'

export interface ListPosition {
  /** The active entry; -1 for none. */
  readonly at: number
  /** The last entry; -1 in an empty list. */
  readonly last: number
  /** Past an end: on to the other end, no further, or out of the list. */
  readonly loop?: 'wrap' | 'none' | 'escape'
  readonly orientation?: Orientation
  readonly rtl?: boolean
}

/** The entry that a key leads to, -1 for none; undefined when the key doesn't move in this list. */
export function navigateList(key: string, position: ListPosition): number | undefined {
  const { at, last, loop = 'wrap', orientation = 'vertical', rtl = false } = position
  const { next, previous } = menuNavigationKeys(orientation, rtl)
  if (last < 0) return [next, previous, 'Home', 'End'].includes(key) ? -1 : undefined
  switch (key) {
    case 'Home':
      return 0
    case 'End':
      return last
    case next:
      return at < last ? at + 1 : { wrap: 0, none: last, escape: -1 }[loop]
    case previous:
      if (at < 0) return last
      return at > 0 ? at - 1 : { wrap: last, none: 0, escape: -1 }[loop]
    default:
      return undefined
  }
}

/** The keys that move along a list, and across it: into the list of an entry and back. */
export function menuNavigationKeys(orientation: Orientation, rtl = false) {
  const [left, right] = rtl ? ['ArrowRight', 'ArrowLeft'] : ['ArrowLeft', 'ArrowRight']
  return orientation === 'vertical'
    ? { next: 'ArrowDown', previous: 'ArrowUp', open: right, close: left }
    : { next: right, previous: left, open: 'ArrowDown', close: 'ArrowUp' }
}

type Key = Pick<KeyboardEvent, 'key' | 'isComposing' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>

/** Whether a key event moves in a list; which way, `navigateList` knows. */
export function isListNavigationKey(event: Key, orientation: Orientation = 'vertical'): boolean {
  if (event.isComposing || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return false
  const { next, previous } = menuNavigationKeys(orientation)
  return [next, previous, 'Home', 'End'].includes(event.key)
}
