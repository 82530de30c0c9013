import { Port, port } from '#platform/page/index.ts'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'

/** Stands for the beginning of a long conversation until somebody comes near to it. */
export const EarlierMessages = ({ onReached }: { onReached: () => void }) => (
  <Port of={NoticeReader} on={onReached}>
    <div class="vx-transcript-earlier" data-testid="app-earlier-messages">
      <LoadingRing size={14} label="Loading earlier messages" />
    </div>
  </Port>
)

/** So far ahead of the reader, the messages are there before they are missed. */
const AHEAD_PX = 3000

const NoticeReader = port<void>('chat/NoticeReader', (element, _, emit) => {
  const thread = element.closest('.vx-app-thread')
  const sight = new IntersectionObserver(
    (entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return
      // At its very top a browser shows what comes in front, in place of what is being read.
      if (thread?.scrollTop === 0) thread.scrollTop = 1
      emit()
    },
    { root: thread, rootMargin: `${AHEAD_PX}px 0px` },
  )
  sight.observe(element)
  return { detach: () => sight.disconnect() }
})
