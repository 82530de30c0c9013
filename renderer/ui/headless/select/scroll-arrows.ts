/** The arrows at both ends of a long list scroll it while the pointer rests on them. */
interface ScrollArrows {
  readonly list: HTMLElement
  /** Which way there is more. */
  readonly changed: (more: { readonly up: boolean; readonly down: boolean }) => void
  readonly scrolled: () => void
}

const STEP_MS = 40
/** Browsers round what they scroll. */
const NEARLY_PX = 1

export function followScrollArrows(
  positioner: HTMLElement,
  { list, changed, scrolled }: ScrollArrows,
  signal: AbortSignal,
) {
  let told = ''
  let timer: ReturnType<typeof setInterval> | undefined
  const more = () => ({
    up: list.scrollTop > NEARLY_PX,
    down: list.scrollTop < list.scrollHeight - list.clientHeight - NEARLY_PX,
  })
  const look = () => {
    const news = more()
    if (JSON.stringify(news) !== told) changed(news)
    told = JSON.stringify(news)
  }
  const stop = () => {
    clearInterval(timer)
    timer = undefined
  }
  const start = (arrow: HTMLElement) => {
    const isUp = arrow.dataset.direction === 'up'
    timer = setInterval(() => {
      if (!arrow.isConnected || !more()[isUp ? 'up' : 'down']) return stop()
      scrolled()
      list.scrollTop += isUp ? wayUp(list, arrow.offsetHeight) : wayDown(list, arrow.offsetHeight)
    }, STEP_MS)
  }
  const point = ({ target, movementX, movementY }: MouseEvent) => {
    const arrow = (target as Element).closest<HTMLElement>('[data-select-scroll-arrow]')
    if (!arrow) stop()
    else if (timer === undefined && (movementX !== 0 || movementY !== 0)) start(arrow)
  }
  positioner.addEventListener('mousemove', point, { signal })
  positioner.addEventListener('mouseleave', stop, { signal })
  signal.addEventListener('abort', stop)
  return { look }
}

const optionsOf = (list: Element) => [...list.querySelectorAll('[role=option]')].map((it) => it.getBoundingClientRect())

/** To the option just above the first that is whole. */
function wayUp(list: Element, arrowHeight: number): number {
  const edge = list.getBoundingClientRect().top + arrowHeight
  const next = optionsOf(list).findLast(({ top }) => top < edge - NEARLY_PX)
  return next ? next.top - edge : -list.scrollTop
}

/** To the first option that is cut off. */
function wayDown(list: Element, arrowHeight: number): number {
  const edge = list.getBoundingClientRect().bottom - arrowHeight
  const next = optionsOf(list).find(({ bottom }) => bottom > edge + NEARLY_PX)
  return next ? next.bottom - edge : list.scrollHeight
}
