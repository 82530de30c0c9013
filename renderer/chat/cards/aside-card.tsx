/*
 * Shows a side question with its answer in a card over the conversation, and closes it by button
 * or Escape. The ring and the body follow the same two props: an error comes before an answer, and
 * with neither the ring shows work and the body is left out. The Escape listener lives as long as
 * the card's header is mounted.
 */
import { Port, port } from '#platform/page/index.ts'
import { hasOverlay } from '../../ui/headless/overlay/layers.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { Card } from '../../ui/primitives/card.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { MarkdownMessage } from '../transcript/markdown/markdown-message.tsx'
import './cards.css'

export interface AsideCardProps {
  readonly question: string
  /** Null until it has come. */
  readonly answer: string | null
  /**
   * Takes the place of the answer when both are set.
   */
  readonly error: string | null
  readonly onClose: () => void
}

/** A question beside the conversation, and its answer. */
export const AsideCard = ({ question, answer, error, onClose }: AsideCardProps) => (
  <Card className="vx-request" testId="app-aside-card" attrs={{ 'aria-label': 'Side question' }}>
    <Port of={EscapeFirst} on={onClose}>
      <div class="vx-request-header">
        <StatusRing
          {...(error ? { state: 'semantic', tone: 'alert' } : answer ? { settled: true } : { state: 'working' })}
        />
        <span class="vx-request-title">{question || 'Side question'}</span>
        <Button
          color="secondary"
          variant="ghost"
          size="xs"
          uniform
          testId="app-aside-close"
          attrs={{ 'aria-label': 'Close side question' }}
          onClick={onClose}
        >
          <Icon name="x" />
        </Button>
      </div>
    </Port>
    {(error || answer) && (
      <div class="vx-request-body vx-aside-answer" role="status">
        {error ?? <MarkdownMessage content={answer ?? ''} copyableCode />}
      </div>
    )}
  </Card>
)

/** The card covers the conversation. Escape closes it before the message field hears the key and stops the agent. */
const EscapeFirst = port<void>('chat/EscapeFirst', (element, _, emit) => {
  const close = (event: KeyboardEvent) => {
    const { defaultPrevented, isComposing, key, target } = event
    // With nothing focused, key events go to the body; otherwise the focus must lie in the same
    // main element as the card. Escape pressed elsewhere is left alone.
    const isHere = target === document.body || element.closest('main')?.contains(target as Node)
    // Leaves the key to others if it was already handled, if it ends an input method's
    // composition, or if an overlay is open.
    if (key !== 'Escape' || defaultPrevented || isComposing || !isHere || hasOverlay()) return
    event.preventDefault()
    emit()
  }
  // Capturing on the window runs before the listeners on the elements inside.
  window.addEventListener('keydown', close, { capture: true })
  // The same function and the same capture flag are needed here, or the listener would stay.
  return { detach: () => window.removeEventListener('keydown', close, { capture: true }) }
})
