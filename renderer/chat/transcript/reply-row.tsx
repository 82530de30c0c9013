import { completeMarkdown } from '#platform/page/index.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import type { RsiLoop } from '../../rsi/records.ts'
import { replyReports, tellsOfLoop } from '../../rsi/reply-reports.ts'
import { LoopCards } from '../../rsi/view/loop-cards.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { ActivityGroup } from '../activity/activity-group.tsx'
import { MarkdownMessage } from './markdown/markdown-message.tsx'
import { MessageActions } from './message-actions.tsx'
import { errorHeadline, failureOf, MessageError } from './message-error.tsx'
import { formatTurnStatsLine, formatTurnStatsTooltip } from './turn-stats-line.ts'
import { WorkingRow, type WorkingRowProps } from './working-row.tsx'

export interface ReplyRowProps {
  readonly message: AppMessage
  /** The conversation has gone on since. */
  readonly past: boolean
  /** The prompt can be sent again after a failure. */
  readonly canRetry: boolean
  readonly canFork: boolean
  /** It ends the conversation, and can be taken back with its prompt. */
  readonly canUndo: boolean
  /** Then only what it did to files can be. */
  readonly keepsWords: boolean
  /** A rule gave the answer; a model could give another. */
  readonly canEscalate: boolean
  /** What the turn does; null for a reply that has ended, or shows it by itself. */
  readonly working: WorkingRowProps | null
  /** The self-improvement loop that the conversation tells of, for replies with cards of it. */
  readonly loop: RsiLoop | null
  /** Where that loop reports; empty without an account. */
  readonly conversationId: string
  readonly onRetry: () => void
  readonly onFork: () => void
  readonly onUndo: () => void
  readonly onEscalate: () => void
  readonly onOpenSubagent: (id: string) => void
  readonly onStopSubagent: (id: string) => void
}

/** What an agent did and said in one turn. */
export const ReplyRow = (props: ReplyRowProps) => {
  const { message, working } = props
  const { activity, durationMs, fadeActive, id, streaming } = message
  const { calibrations, receipts, text } = replyReports(message)
  const failure = failureOf(message)
  const cutOffText = !streaming && !failure ? cutOffTextOf(message) : ''
  const isBrokenOff = !streaming && (cutOffText !== '' || failure !== '')
  return (
    <article
      class="vx-message"
      aria-label="Agent"
      data-role="assistant"
      data-message-id={id}
      data-testid="app-assistant-msg"
      aria-busy={streaming}
    >
      {activity.length > 0 && (
        <ActivityGroup
          key={`act-${id}`}
          items={activity}
          streaming={streaming}
          durationMs={durationMs ?? undefined}
          openableSubagents
          past={props.past}
          onSelectedSubagent={(subagent) => props.onOpenSubagent(subagent.id)}
          onStopSubagent={(subagent) => props.onStopSubagent(subagent.id)}
        />
      )}
      {text && (
        <div key={`reply-${id}`} data-testid="app-reply" data-assistant-citation-source={id}>
          <MarkdownMessage
            content={isBrokenOff ? completeMarkdown(text) : text}
            className="vx-app-reply"
            streaming={streaming || fadeActive}
            copyableCode
          />
        </div>
      )}
      {/* Not before the reply has ended: what costs money must not move under the pointer. */}
      {!streaming && tellsOfLoop(message) && (
        <LoopCards
          key={`loops-${id}`}
          calibrations={calibrations}
          receipts={receipts}
          loop={props.loop}
          conversationId={props.conversationId}
        />
      )}
      {failure && (
        <MessageError
          text={errorHeadline(failure)}
          detail={failure}
          testId="app-error"
          onRetry={props.canRetry ? props.onRetry : undefined}
        />
      )}
      {cutOffText && (
        <p class="vx-turn-stopped" data-testid="app-turn-stopped">
          {cutOffText}
        </p>
      )}
      {working && <WorkingRow {...working} />}
      {!streaming && <ReplyFooter key={`footer-${id}`} {...props} />}
    </article>
  )
}

/** Why there is no more of an answer; empty for a whole one. */
function cutOffTextOf({ activity, cutOff, stopped, text }: AppMessage): string {
  if (cutOff === 'length') return 'Cut off: the answer has reached its longest length.'
  if (cutOff === 'content_filter') return 'Cut off by the provider.'
  // A step that was interrupted says so itself.
  return stopped && (text || !activity.some(({ interrupted }) => interrupted)) ? 'Interrupted' : ''
}

const ReplyFooter = (props: ReplyRowProps) => {
  const { message, canFork, canUndo, canEscalate, keepsWords, onFork, onUndo, onEscalate } = props
  const metrics = formatTurnStatsLine(message)
  if (!message.text && !metrics && !canUndo) return null
  return (
    <div class="vx-message-footer" data-testid="app-msg-footer">
      <MessageActions text={message.text}>
        {message.text && canFork && (
          <Button
            variant="ghost"
            color="secondary"
            size="2xs"
            className="vx-message-fork"
            testId={`message-fork-${message.id}`}
            attrs={{ title: 'Fork from this reply' }}
            onClick={onFork}
          >
            <Icon name="git-fork" size={14} />
            Fork from here
          </Button>
        )}
        {canUndo && (
          <Button
            variant="ghost"
            color="secondary"
            size="2xs"
            testId="app-undo-turn"
            attrs={{ title: `Take back ${keepsWords ? '' : 'this turn and '}what it did to files` }}
            onClick={onUndo}
          >
            <Icon name="undo-2" size={14} />
            Undo
          </Button>
        )}
        {metrics && (
          <span class="vx-message-metrics" title={formatTurnStatsTooltip(message)} data-testid="app-msg-metrics">
            {metrics}
          </span>
        )}
        {canEscalate && (
          <Button
            variant="ghost"
            color="secondary"
            size="2xs"
            testId="app-fastpath-escalate"
            attrs={{ title: 'Run full Agent Tavik' }}
            onClick={onEscalate}
          >
            Run full model
          </Button>
        )}
      </MessageActions>
    </div>
  )
}
