/*
 * Draws one subagent's thread with a message field below it, and keeps no state of its own. The
 * draft and the sending flag come in as props, while typing, sending, opening a nested subagent
 * and stopping one all go out as AppMsg values through onMessage. The pane owns the form, and
 * Conversation fills the scrolling part from the subagent's fields, which it reads again at each
 * draw.
 */
import { Port } from '#platform/page/index.ts'
import type { SubagentState } from '#shared/contracts/agent-work.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { FollowEnd } from '../../session/follow-thread.ts'
import { Textarea } from '../../ui/controls/textarea.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { ActivityGroup } from '../activity/activity-group.tsx'
import { MarkdownMessage } from '../transcript/markdown/markdown-message.tsx'
import { WorkingRow } from '../transcript/working-row.tsx'

export interface InlineSubagentPaneProps {
  readonly subagent: SubagentState
  /** What the person writes to it. */
  readonly draft: string
  /** The message is on its way. */
  readonly submitting: boolean
  readonly onMessage: (message: AppMsg) => void
}

/** What a subagent was asked, what it has done so far, and a field to tell it more. */
export const InlineSubagentPane = ({ subagent, draft, submitting, onMessage }: InlineSubagentPaneProps) => {
  // Picks the placeholder and nothing else: the field stays in place after the subagent has ended,
  // so that it can be asked to follow up.
  const running = subagent.status === 'running'
  return (
    <div class="vx-info-subagent" data-status={subagent.status} data-testid="app-subagent-pane">
      <Port of={FollowEnd}>
        <div class="vx-info-subagent-scroll" data-testid="app-subagent-scroll">
          <div class="vx-info-talk">
            <Conversation subagent={subagent} onMessage={onMessage} />
          </div>
        </div>
      </Port>
      <form
        class="vx-info-subagent-form"
        data-testid="app-subagent-composer"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          // Carries neither text nor id. The draft has already gone out piece by piece with
          // SubagentDraftChanged.
          onMessage(AppMsg.SubmittedSubagentMessage())
        }}
      >
        <Textarea
          value={draft}
          rows={1}
          maxRows={3}
          autoResize
          size="sm"
          placeholder={running ? 'Steer subagent…' : 'Follow up with subagent…'}
          ariaLabel="Message subagent"
          testId="app-subagent-input"
          onInput={(value) => onMessage(AppMsg.SubagentDraftChanged({ value }))}
          onKeyDown={({ key, shift, composing }) => {
            // Shift+Enter and an Enter that confirms input-method text return false and send
            // nothing; a plain Enter sends.
            if (key !== 'Enter' || shift || composing) return false
            onMessage(AppMsg.SubmittedSubagentMessage())
            return true
          }}
        />
        <Button
          type="submit"
          size="lg"
          uniform
          disabled={!draft.trim()}
          loading={submitting}
          testId="app-subagent-send"
          attrs={{ 'aria-label': 'Send message to subagent' }}
        >
          <Icon name="arrow-up" />
        </Button>
      </form>
    </div>
  )
}

type ConversationProps = Pick<InlineSubagentPaneProps, 'subagent' | 'onMessage'>

const Conversation = ({ subagent, onMessage }: ConversationProps) => {
  const { id, activity, currentAction, errorText, prompt, reply, status, startedAtMs, endedAtMs } = subagent
  // While it runs, the working row shows only if no activity item is itself running. Once it no
  // longer runs, "Stopped." appears even below a full thread, but "No activity." only when isEmpty
  // holds.
  const running = status === 'running'
  // A duration needs a start above 0 and an end that isn't before it. Start 1000 and end 4500 give
  // 3500 ms; start 0 or a null end gives undefined.
  const hasEnded = startedAtMs > 0 && endedAtMs !== null && endedAtMs >= startedAtMs
  // The prompt doesn't count, so a finished subagent with nothing but its prompt still gets the
  // note. Blank replies and errors count as none.
  const isEmpty = activity.length === 0 && !reply.trim() && !errorText.trim()
  return (
    <>
      {prompt.trim() && (
        <p class="vx-prompt vx-prompt-text" data-testid="app-subagent-prompt">
          {prompt.trim()}
        </p>
      )}
      <ActivityGroup
        key={`sub-act-${id}`}
        items={activity}
        streaming={running}
        durationMs={hasEnded ? endedAtMs - startedAtMs : undefined}
        defaultOpen
        openableSubagents
        onSelectedSubagent={(selected) => onMessage(AppMsg.OpenedSubagent(selected))}
        onStopSubagent={(stopped) => onMessage(AppMsg.RequestedStopSubagent(stopped))}
      />
      {reply.trim() && (
        <div data-testid="app-subagent-reply">
          <MarkdownMessage content={reply} streaming={running} />
        </div>
      )}
      {errorText.trim() && (
        <p class="vx-info-error" data-testid="app-subagent-error">
          {errorText.trim()}
        </p>
      )}
      {running && !activity.some((item) => item.running) && <WorkingRow label={currentAction || 'Working'} />}
      {!running && (status === 'stopped' || isEmpty) && (
        <p class="vx-info-note">{status === 'stopped' ? 'Stopped.' : 'No activity.'}</p>
      )}
    </>
  )
}
