/** How long to wait before looking again at an anchor that is out of sight. */
const HIDDEN_ANCHOR_MS = 1000

/** Calls `moved` when an element has moved in the window, for whatever reason, without looking at it all the time. */
export function observeAnchorMove(anchor: Element, moved: () => void): () => void {
  let observer: IntersectionObserver | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Watches exactly the place where the anchor is now: as soon as it moves, another share of it lies there. */
  const watch = (share = 1) => {
    stopWatching()
    const { left, top, right, bottom, width, height } = anchor.getBoundingClientRect()
    if (!width || !height) return
    const { clientWidth, clientHeight } = document.documentElement
    const insets = [top, clientWidth - right, clientHeight - bottom, left]
    let isFirst = true
    const look = ([entry]: ReadonlyArray<IntersectionObserverEntry>) => {
      const now = anchor.getBoundingClientRect()
      const shown = entry!.intersectionRatio
      if (now.left !== left || now.top !== top || now.width !== width || now.height !== height) change()
      else if (shown !== share && !isFirst) change()
      else if (shown !== share && shown > 0) watch(shown)
      else if (shown !== share) timer = setTimeout(() => watch(1e-7), HIDDEN_ANCHOR_MS)
      isFirst = false
    }
    observer = new IntersectionObserver(look, {
      root: document,
      rootMargin: insets.map((inset) => `${-Math.floor(inset)}px`).join(' '),
      threshold: Math.min(1, share),
    })
    observer.observe(anchor)
  }
  const change = () => {
    moved()
    watch()
  }
  const stopWatching = () => {
    observer?.disconnect()
    clearTimeout(timer)
  }
  const watchAnew = () => watch()

  watch()
  window.addEventListener('resize', watchAnew)
  return () => {
    stopWatching()
    window.removeEventListener('resize', watchAnew)
  }
}
