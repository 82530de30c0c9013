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
  readonly error: string | null
  readonly onClose: () => void
}

/** A question beside the conversation, and its answer. */
export const AsideCard = ({ question, answer, error, onClose }: AsideCardProps) => (
  <Card className="vx-request" testId="app-aside-card" attrs={{ 'aria-label': 'Side question' }}>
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
    {(error || answer) && (
      <div class="vx-request-body vx-aside-answer" role="status">
        {error ?? <MarkdownMessage content={answer ?? ''} copyableCode />}
      </div>
    )}
  </Card>
)
