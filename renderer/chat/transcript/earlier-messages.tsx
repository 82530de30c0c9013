import { Port, port } from '#platform/page/index.ts'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'

/** Stands for the beginning of a long conversation until somebody comes near to it. It takes no room. */
export const EarlierMessages = ({ onReached }: { onReached: () => void }) => (
  <Port of={NoticeReader} on={onReached}>
    <div class="vx-transcript-earlier" data-testid="app-earlier-messages">
      <LoadingRing size={14} label="Loading earlier messages" />
    </div>
  </Port>
)

/** So far ahead of the reader, the messages are there before they are missed. */
const AHEAD_PX = 3000

const threadOf = (element: Element) => element.closest<HTMLElement>('.vx-app-thread')

const NoticeReader = port<void>('chat/NoticeReader', (element, _, emit) => {
  const notice = (entries: readonly IntersectionObserverEntry[]) => {
    const isNear = entries.at(-1)?.isIntersecting === true
    // Until then the ring would turn for nobody.
    element.toggleAttribute('data-loading', isNear)
    if (isNear) emit()
  }
  const sight = new IntersectionObserver(notice, { root: threadOf(element), rootMargin: `${AHEAD_PX}px 0px` })
  sight.observe(element)
  return { detach: () => sight.disconnect() }
})

/**
 * What is being read stays where it is when messages come in front of it. Browsers see to that themselves, but neither at
 * the very top nor always elsewhere. Whoever wants to go to the very beginning gets there, however much has to come.
 */
export const KeepPlace = port<never, { readonly inFront: number }>('chat/KeepPlace', (element) => {
  let first = element.querySelector<HTMLElement>('.vx-passage')
  const wish = watchWish(element)
  return {
    change(next, before) {
      const thread = threadOf(element)
      if (thread && first?.isConnected && next.inFront > before.inFront) {
        thread.style.overflowAnchor = 'none'
        thread.scrollTop = wish.isBeginning(thread) ? 0 : thread.scrollTop + first.offsetTop
        requestAnimationFrame(() => thread.style.removeProperty('overflow-anchor'))
      }
      first = element.querySelector('.vx-passage')
    },
    detach: wish.stop,
  }
})

/** The key for it, or the scroll bar held at the top, asks for the beginning. A wheel or a finger only reads on. */
function watchWish(element: HTMLElement) {
  const listening = new AbortController()
  const options = { capture: true, passive: true, signal: listening.signal }
  let asked: 'key' | 'bar' | null = null
  const readOn = () => {
    asked = null
  }
  window.addEventListener('wheel', readOn, options)
  window.addEventListener('touchmove', readOn, options)
  window.addEventListener(
    'keydown',
    ({ key, metaKey }) => {
      asked = key === 'Home' || (metaKey && key === 'ArrowUp') ? 'key' : null
    },
    options,
  )
  window.addEventListener(
    'pointerdown',
    ({ target }) => {
      asked = target === threadOf(element) ? 'bar' : null
    },
    options,
  )
  return {
    isBeginning: ({ scrollTop }: HTMLElement) => asked === 'key' || (asked === 'bar' && scrollTop === 0),
    stop: () => listening.abort(),
  }
}
