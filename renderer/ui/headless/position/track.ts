/*
 * Measures a popup against its anchor, writes the outcome as inline style and reports the
 * placement when it has changed. `trackAnchoredPosition` keeps the state between passes, while
 * `follow` only decides when its `place` runs again. `measure` gathers rectangles in the window's
 * coordinates and has `toSpace` turn them into those of `left` and `top` before the position is
 * computed. Whoever starts the tracking has to call `stop`, or listeners and observers live on.
 */
import { isRtl } from '../direction.tsx'
import { supportsBackdropFilter } from '../document/platform.ts'
import { observeAnchorMove } from './anchor-move.ts'
import { type AnchoredPosition, computeAnchoredPosition } from './compute.ts'
import { clippingAncestors, clipRect, containingBlockOrigin, type Origin } from './containment.ts'
import { intersection, type Rect, type Size } from './geometry.ts'
import type { AnchoredPlacement, PositionerArgs } from './placement.ts'

/**
 * Places a popup's outermost element beside its anchor and keeps it there. Besides `left` and `top`, the style sheet finds
 * the room and the anchor's size in `--available-width`, `--anchor-width` and so on, and the point to grow from in
 * `--transform-origin`.
 */
export function trackAnchoredPosition(
  positioner: HTMLElement,
  first: PositionerArgs,
  report: (placement: AnchoredPlacement) => void,
): { change(args: PositionerArgs): void; stop(): void } {
  let args = first
  // What the last `write` has set. Only names that differ or have gone are touched, so other
  // inline styles of the element stay as they are.
  let written: Readonly<Record<string, string>> = {}
  let reported = ''

  const place = () => {
    // The style sheet may size the popup by the variables written below, such as
    // `--available-height`, and another size may need another place. Hence one second pass when
    // the size has changed, and no third, so that two sizes can't alternate without end.
    const size = sizeOf(positioner)
    let found = measure(positioner, args)
    write(found.style)
    const { width, height } = sizeOf(positioner)
    if (width !== size.width || height !== size.height) {
      found = measure(positioner, args)
      write(found.style)
    }
    const news = JSON.stringify(found.placement)
    if (news !== reported) report(found.placement)
    reported = news
  }
  const write = (style: Readonly<Record<string, string>>) => {
    // Without this an arrow's variable would outlive a change of its axis, and `left` and `top`
    // would outlive a change to `placedElsewhere`.
    for (const name of Object.keys(written)) if (!(name in style)) positioner.style.removeProperty(name)
    for (const [name, value] of Object.entries(style)) {
      if (written[name] !== value) positioner.style.setProperty(name, value)
    }
    written = style
  }

  let stop = follow(positioner, args, place)
  place()
  return {
    change(next) {
      // Compared by content: a caller may pass an equal object built anew without everything being
      // torn down and observed again.
      if (JSON.stringify(next) === JSON.stringify(args)) return
      args = next
      stop()
      stop = follow(positioner, args, place)
      place()
    },
    // `change` replaces `stop`, so it is looked up at the call. Handing out the first function
    // would leave later listeners running.
    stop: () => stop(),
  }
}

/** Calls `place` whenever something may have moved or changed its size. */
function follow(positioner: HTMLElement, args: PositionerArgs, place: () => void): () => void {
  const stopped = new AbortController()
  const { signal } = stopped
  const anchor = anchorElement(args)
  // Null for an anchor given as a rectangle too. Resizing still leads to a new place then, but
  // scrolling the document doesn't.
  const followed = args.followsAnchor ? anchor : null
  window.addEventListener('resize', place, { signal })
  window.visualViewport?.addEventListener('resize', place, { signal })
  window.visualViewport?.addEventListener('scroll', place, { signal })
  if (followed) {
    // Scroll events of elements don't bubble, so they are caught on their way down. Scrolling
    // inside the popup doesn't move the anchor and is passed over.
    const scrolled = ({ target }: Event) => positioner.contains(target as Node) || place()
    document.addEventListener('scroll', scrolled, { capture: true, passive: true, signal })
  }

  let frame = 0
  const others = [followed, ...boundaryElements(positioner, args)].filter((element) => element !== null)
  const observer = new ResizeObserver((entries) => {
    place()
    if (entries.every(({ target }) => target === positioner)) return
    // What follows from their new size would count as a second change in the same frame.
    observer.unobserve(positioner)
    cancelAnimationFrame(frame)
    // Observing anew reports the popup once more, so `place` runs again in the next frame. That
    // report names the popup alone and returns early above, which ends the round.
    frame = requestAnimationFrame(() => observer.observe(positioner, { box: 'border-box' }))
  })
  for (const element of others) observer.observe(element)
  observer.observe(positioner, { box: 'border-box' })
  const stopObserving = followed ? observeAnchorMove(followed, place) : () => {}
  return () => {
    stopped.abort()
    // A frame still pending would observe the popup again after `disconnect`.
    cancelAnimationFrame(frame)
    observer.disconnect()
    stopObserving()
  }
}

const anchorElement = ({ anchor }: PositionerArgs) =>
  typeof anchor === 'string' ? document.getElementById(anchor) : null

/**
 * Ancestors don't clip what is in the top layer, so only the viewport limits it. A boundary given
 * as a rectangle yields nothing here; `measure` adds it itself.
 */
function boundaryElements(positioner: Element, { boundary, topLayer }: PositionerArgs): ReadonlyArray<Element | null> {
  if (boundary === 'clipping-ancestors') return topLayer ? [] : clippingAncestors(positioner)
  return 'id' in boundary ? [document.getElementById(boundary.id)] : []
}

/** Reads the page and finds the popup's place on it. */
function measure(positioner: HTMLElement, args: PositionerArgs) {
  const space = coordinateSpace(positioner, args)
  const anchor = anchorElement(args)
  const anchorRect =
    typeof args.anchor === 'string'
      ? (anchor?.getBoundingClientRect() ?? { x: 0, y: 0, width: 0, height: 0 })
      : args.anchor
  // An element that is gone or not displayed measures zero throughout and is reported as hidden. A
  // rectangle from the caller is taken at its word, even an empty one.
  const isMissing =
    typeof args.anchor === 'string' && !anchorRect.width && !anchorRect.height && !anchorRect.x && !anchorRect.y
  const arrow = positioner.querySelector<HTMLElement>(`[id="${args.arrowId}"]`)
  const bounds = typeof args.boundary === 'object' && !('id' in args.boundary) ? [args.boundary] : []
  const boundaries = boundaryElements(positioner, args).flatMap((element) => (element ? [clipRect(element)] : []))
  // The anchor may sit in other scrolling containers than the popup, so its clipping is worked out
  // separately.
  const clips = anchor ? clippingAncestors(anchor).map(clipRect) : []

  const position = computeAnchoredPosition(
    {
      anchor: toSpace(anchorRect, space),
      popup: sizeOf(positioner),
      arrow: arrow && sizeOf(arrow),
      boundary: toSpace([...bounds, ...boundaries].reduce(intersection, viewport()), space),
      anchorClip: toSpace(clips.reduce(intersection, viewport()), space),
      rtl: isRtl(positioner),
    },
    args.options,
  )
  return {
    style: styleFor(position, anchorRect, args.placedElsewhere),
    placement: {
      side: position.side,
      align: position.align,
      anchorHidden: position.anchorHidden || isMissing,
      arrowUncentered: position.arrow?.uncentered ?? false,
    },
  }
}

function styleFor(
  { x, y, arrow, ...position }: AnchoredPosition,
  anchor: Rect,
  placedElsewhere = false,
): Readonly<Record<string, string>> {
  return {
    ...(!placedElsewhere && { left: `${x}px`, top: `${y}px` }),
    '--anchor-width': `${deviceLength(anchor.x, anchor.width)}px`,
    '--anchor-height': `${deviceLength(anchor.y, anchor.height)}px`,
    '--available-width': `${position.availableWidth}px`,
    '--available-height': `${position.availableHeight}px`,
    '--transform-origin': position.transformOrigin,
    ...(arrow && { [`--ui-kit-arrow-${arrow.axis}`]: `${arrow.position}px` }),
  }
}

/** As long as the anchor is really drawn, in whole pixels of the screen. */
function deviceLength(from: number, length: number): number {
  // Both edges are rounded, not the length: at a ratio of 1, an anchor from 10.4 with a length of
  // 20.3 ends at 30.7 and gives 31 - 10 = 21, where rounding the length would give 20.
  const ratio = window.devicePixelRatio || 1
  return (Math.round((from + length) * ratio) - Math.round(from * ratio)) / ratio
}

/**
 * Offset sizes leave transforms out, so a popup that is still scaling in counts with its full
 * size.
 */
const sizeOf = ({ offsetWidth: width, offsetHeight: height }: HTMLElement): Size => ({ width, height })

/** What of the page is on the screen, in the window's coordinates. */
function viewport(): Rect {
  const { visualViewport, document } = window
  if (!visualViewport) {
    const { clientWidth: width, clientHeight: height } = document.documentElement
    return { x: 0, y: 0, width, height }
  }
  const { offsetLeft, offsetTop, width, height } = visualViewport
  // WebKit measures elements from the part of the page that one has zoomed into.
  return supportsBackdropFilter() ? { x: 0, y: 0, width, height } : { x: offsetLeft, y: offsetTop, width, height }
}

/** The coordinates that `left` and `top` of the positioner count in. */
function coordinateSpace(positioner: Element, { method, topLayer }: PositionerArgs): Origin {
  const scale = { x: 1, y: 1 }
  const container = topLayer ? null : containingBlockOrigin(positioner, method)
  if (container) return container
  // Without a container, absolute positions count from the start of the page: scrolled down by
  // 300, an anchor at 50 in the window gets 50 + 300 = 350.
  if (method === 'absolute') return { x: -window.scrollX, y: -window.scrollY, scale }
  const { offsetLeft = 0, offsetTop = 0 } = (supportsBackdropFilter() && window.visualViewport) || {}
  return { x: -offsetLeft, y: -offsetTop, scale }
}

/**
 * With an origin at 100 and a scale of 2, an `x` of 300 becomes 100 and a width of 50 becomes 25.
 */
const toSpace = ({ x, y, width, height }: Rect, { scale, ...origin }: Origin): Rect => ({
  x: (x - origin.x) / scale.x,
  y: (y - origin.y) / scale.y,
  width: width / scale.x,
  height: height / scale.y,
})
