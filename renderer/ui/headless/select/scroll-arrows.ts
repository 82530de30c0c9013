interface ScrollArrows {
  readonly list: HTMLElement
  readonly changed: (more: More) => void
  readonly scrolled: () => void
}

/** Which way there is more of the list. */
interface More {
  readonly up: boolean
  readonly down: boolean
}

const STEP_MS = 40
/** Browsers round what they scroll. */
const NEARLY_PX = 1

/** The arrows at both ends of a long list scroll it while the pointer rests on them. */
export function followScrollArrows(
  positioner: HTMLElement,
  { list, changed, scrolled }: ScrollArrows,
  signal: AbortSignal,
) {
  let told: More | null = null
  let timer: ReturnType<typeof setInterval> | undefined
  const more = (): More => ({
    up: list.scrollTop > NEARLY_PX,
    down: list.scrollTop < list.scrollHeight - list.clientHeight - NEARLY_PX,
  })
  const look = () => {
    const news = more()
    if (news.up !== told?.up || news.down !== told.down) changed(news)
    told = news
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
