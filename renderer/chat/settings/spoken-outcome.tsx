import { Port, port } from '#platform/page/index.ts'

interface SpokenOutcomeProps {
  /** The form's work is under way. */
  readonly busy: boolean
  readonly failed: boolean
  /** What is said when it has worked. */
  readonly text: string
}

/** Tells those who can't see the page that what they have sent with the form around it has worked. A failure is an alert. */
export const SpokenOutcome = (props: SpokenOutcomeProps) => (
  <Port of={SayOutcome} args={props}>
    <span class="vx-sr-only" role="status" />
  </Port>
)

const SayOutcome = port<never, SpokenOutcomeProps>('chat/SayOutcome', (region) => {
  const form = region.closest('form')
  let isSent = false
  const begin = () => {
    isSent = true
    region.textContent = ''
  }
  form?.addEventListener('submit', begin)
  return {
    change({ busy, failed, text }, before) {
      if (!isSent || busy || !before.busy) return
      isSent = false
      if (!failed) region.textContent = text
    },
    detach: () => form?.removeEventListener('submit', begin),
  }
})
