import type { Point, Rect } from './geometry.ts'

/** Which elements around a popup its position is measured from, and which of them cut it off. */

const containing = [
  ...['transform', 'translate', 'scale', 'rotate', 'perspective', 'filter', 'backdrop-filter', 'offset-path'],
]
const containingWhenExpected = [...containing, 'offset', 'offset-position', 'contain', 'transform-style']

/** Whether an ancestor with this style is what an element in `position` is placed in. */
function containsPosition(style: CSSStyleDeclaration, position: string): boolean {
  if (position !== 'fixed' && (position !== 'absolute' || style.position !== 'static')) return true
  const isSet = (name: string) => !['', 'none'].includes(style.getPropertyValue(name))
  return (
    containing.some(isSet) ||
    style.transformStyle === 'preserve-3d' ||
    style.willChange.split(/,\s*/).some((name) => containingWhenExpected.includes(name)) ||
    hasPaintContainment(style) ||
    /layout/.test(style.contain)
  )
}

const hasPaintContainment = ({ contain, contentVisibility }: CSSStyleDeclaration) =>
  /paint|strict|content/.test(contain) || !['', 'visible'].includes(contentVisibility)

const clips = (style: CSSStyleDeclaration) =>
  /auto|scroll|hidden|clip/.test(`${style.overflowX} ${style.overflowY}`) || hasPaintContainment(style)

const isInTopLayer = (element: Element) => element.matches(':popover-open, :modal')

/** The elements that cut off an element which reaches beyond them, the nearest first. */
export function clippingAncestors(element: Element): ReadonlyArray<Element> {
  const found: Array<Element> = []
  let { position } = getComputedStyle(element)
  let isFree = isInTopLayer(element)
  for (let ancestor = element.parentElement; ancestor && !isFree; ancestor = ancestor.parentElement) {
    if (ancestor.matches('html, body')) break
    const style = getComputedStyle(ancestor)
    if (containsPosition(style, position)) {
      if (clips(style)) found.push(ancestor)
      position = style.position
    }
    isFree = isInTopLayer(ancestor)
  }
  return found
}

/** Where the coordinates of a positioned element begin, in the window, and how much larger they are drawn. */
export interface Origin extends Point {
  readonly scale: Point
}

/** Null when nothing but the page itself contains the element. */
export function containingBlockOrigin(element: Element, position: 'absolute' | 'fixed'): Origin | null {
  for (let ancestor = element.parentElement; ancestor; ancestor = ancestor.parentElement) {
    if (ancestor === document.documentElement) break
    const style = getComputedStyle(ancestor)
    if (style.display === 'contents' || !containsPosition(style, position)) continue
    const { left, top } = ancestor.getBoundingClientRect()
    const scale = scaleOf(ancestor)
    const { clientLeft, clientTop, scrollLeft, scrollTop } = ancestor
    return { x: left + (clientLeft - scrollLeft) * scale.x, y: top + (clientTop - scrollTop) * scale.y, scale }
  }
  return null
}

/** What an element shows of its content, in the window. */
export function clipRect(element: Element): Rect {
  const { left, top } = element.getBoundingClientRect()
  const scale = scaleOf(element)
  return {
    x: left + element.clientLeft * scale.x,
    y: top + element.clientTop * scale.y,
    width: element.clientWidth * scale.x,
    height: element.clientHeight * scale.y,
  }
}

function scaleOf(element: Element): Point {
  const { width, height } = element.getBoundingClientRect()
  const { offsetWidth = width, offsetHeight = height } = element as Partial<HTMLElement>
  return { x: width / offsetWidth || 1, y: height / offsetHeight || 1 }
}
