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
  const sight = new IntersectionObserver((entries) => entries.some(({ isIntersecting }) => isIntersecting) && emit(), {
    root: threadOf(element),
    rootMargin: `${AHEAD_PX}px 0px`,
  })
  sight.observe(element)
  return { detach: () => sight.disconnect() }
})

/**
 * What is being read stays where it is when messages come in front of it. Browsers see to that themselves, but neither at
 * the very top nor always elsewhere.
 */
export const KeepPlace = port<never, { readonly inFront: number }>('chat/KeepPlace', (element) => {
  let first = element.querySelector<HTMLElement>('.vx-passage')
  return {
    change(next, before) {
      const thread = threadOf(element)
      if (thread && first?.isConnected && next.inFront > before.inFront) {
        thread.style.overflowAnchor = 'none'
        thread.scrollTop += first.offsetTop
        requestAnimationFrame(() => thread.style.removeProperty('overflow-anchor'))
      }
      first = element.querySelector('.vx-passage')
    },
  }
})
