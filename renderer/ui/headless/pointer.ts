import type { Attributes } from './parts.ts'

/** What a person did something with. */
export type InteractionType = 'mouse' | 'touch' | 'pen' | 'keyboard'

/** From the type that a pointer event gives; a click that a key or a script has made gives none. */
export function pointerKind(pointerType: string): InteractionType {
  if (pointerType === 'touch' || pointerType === 'pen') return pointerType
  return pointerType === '' ? 'keyboard' : 'mouse'
}

let lastPress: InteractionType = 'mouse'
globalThis.window?.addEventListener(
  'pointerdown',
  ({ pointerType }) => {
    lastPress = pointerKind(pointerType)
  },
  { capture: true, passive: true },
)

/** The same for `mousedown` and `mouseup`, which don't tell it themselves. */
export const pressType = (event: MouseEvent): InteractionType => (event.isTrusted ? lastPress : 'mouse')

/** A finger doesn't hover: what it touches, it presses. */
export const isHoverPointer = ({ pointerType }: PointerEvent): boolean => pointerType !== 'touch'

export const hoverOnly =
  (handle: (event: PointerEvent) => void) =>
  (event: PointerEvent): void => {
    if (isHoverPointer(event)) handle(event)
  }

/** The attributes of an element that tells when a pointer comes to rest on it and when it leaves. */
export const onHover = (
  enter: (event: PointerEvent) => void,
  leave: (event: PointerEvent) => void,
): Pick<Attributes, 'onPointerEnter' | 'onPointerLeave'> => ({
  onPointerEnter: hoverOnly(enter),
  onPointerLeave: hoverOnly(leave),
})

/** Whether a press on an element has hit its scrollbar. */
export function isOnScrollbar(element: Element, { offsetX, offsetY }: MouseEvent): boolean {
  if (!(element instanceof HTMLElement)) return false
  const { overflowX, overflowY, direction } = getComputedStyle(element)
  const isPage = element.matches('html, body')
  const scrolls = (overflow: string) => isPage || overflow === 'auto' || overflow === 'scroll'
  const { clientWidth, clientHeight, scrollWidth, scrollHeight, offsetWidth } = element
  const hasVertical = scrolls(overflowY) && clientHeight > 0 && scrollHeight > clientHeight
  const hasHorizontal = scrolls(overflowX) && clientWidth > 0 && scrollWidth > clientWidth
  const isBeside = direction === 'rtl' ? offsetX <= offsetWidth - clientWidth : offsetX > clientWidth
  return (hasVertical && isBeside) || (hasHorizontal && offsetY > clientHeight)
}
