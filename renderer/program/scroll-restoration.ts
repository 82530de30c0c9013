/**
 * The page scrolls in an element of its own, where the browser doesn't bring back the position when a person goes back.
 * So it is remembered here, for each address and as long as the tab lives.
 */

const SAVE_DELAY_MS = 120
/** What lies below may still be loading. */
const MOST_FRAMES = 30

let installed = false

export function installScrollRestoration(containerId = 'app'): () => void {
  if (installed) return () => {}
  installed = true
  history.scrollRestoration = 'manual'
  const listening = new AbortController()
  const { signal } = listening
  let timer: ReturnType<typeof setTimeout> | undefined

  const save = ({ target }: Event) => {
    const container = document.getElementById(containerId)
    if (!container || target !== container) return
    const [key, top] = [storageKey(), container.scrollTop]
    clearTimeout(timer)
    timer = setTimeout(() => store(key, top), SAVE_DELAY_MS)
  }

  const restore = () => {
    const top = storedTop()
    const attempt = (framesLeft: number) =>
      requestAnimationFrame(() => {
        const container = document.getElementById(containerId)
        if (!container || signal.aborted) return
        container.scrollTop = top
        if (Math.abs(container.scrollTop - top) > 1 && framesLeft > 1) attempt(framesLeft - 1)
      })
    attempt(MOST_FRAMES)
  }

  document.addEventListener('scroll', save, { capture: true, passive: true, signal })
  addEventListener('popstate', restore, { signal })
  addEventListener('pageshow', () => location.hash || restore(), { signal })
  return () => {
    clearTimeout(timer)
    listening.abort()
    installed = false
  }
}

const storageKey = () => `vx.viewport.scroll.v1:${location.pathname}${location.search}`

function store(key: string, top: number) {
  try {
    sessionStorage.setItem(key, String(top))
  } catch {
    // The page then begins at its top.
  }
}

function storedTop(): number {
  try {
    const top = Number(sessionStorage.getItem(storageKey()))
    return Number.isFinite(top) && top > 0 ? top : 0
  } catch {
    return 0
  }
}
