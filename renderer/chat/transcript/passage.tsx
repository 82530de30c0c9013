import { component, type Here, Port, set, tagged } from '#platform/page/index.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import { AppMsg } from '../../app/model/messages.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import type { RsiLoop } from '../../rsi/records.ts'
import { tellsOfLoop } from '../../rsi/reply-reports.ts'
import { presentAttr } from '../../ui/headless/parts.ts'
import { AwaitIdleTurn } from './idle-turns.ts'
import { failureOf } from './message-error.tsx'
import { MessageRow } from './message-row.tsx'
import { type TurnSurroundings, workingStatus } from './working-status.ts'

/** What rows need to know of the program around them. */
export interface ProgramOfRows {
  /** Something was asked before the last message. */
  readonly isAsked: boolean
  /** Empty without an account. */
  readonly forkFrom: string
  /** A cloud has turns of the conversation. */
  readonly hasAccount: boolean
  /** The last turn can be taken back. */
  readonly canUndo: boolean
  readonly streaming: boolean
  readonly busy: boolean
  readonly loop: RsiLoop | null
  readonly send: Here<AppShape>['send']
}

interface PassageShape {
  props: ProgramOfRows & {
    messages: readonly AppMessage[]
    /** Stands in front of it. */
    before: AppMessage | undefined
    /** Of the running turn, which is in the last passage; null for all others. */
    surroundings: TurnSurroundings | null
    /** It is in sight from the beginning. */
    drawnAtOnce: boolean
    /** Copies the conversation up to the message at this place of the passage. */
    onFork: (place: number) => void
  }
  model: { isDrawn: boolean }
  messages: { HasTurn: {} }
  events: {}
}
const Msg = tagged<PassageShape['messages']>()

/**
 * Some messages in a row. The browser skips them while they are out of sight, and the page draws them when it has time:
 * so a long conversation opens with its end, and stays as quick as a short one.
 */
export const Passage = component<PassageShape>('Passage', {
  init: ({ drawnAtOnce }) => ({ isDrawn: drawnAtOnce }),
  update: { HasTurn: (model) => set(model, { isDrawn: true }) },
  view: ({ model: { isDrawn }, props, send }) => (
    <Port of={AwaitIdleTurn} args={{ isWaiting: !isDrawn }} on={() => send(Msg.HasTurn())}>
      <div class="vx-passage" data-waiting={presentAttr(!isDrawn)}>
        {isDrawn && props.messages.map((_, place) => drawRow(props, place))}
      </div>
    </Port>
  ),
})

function drawRow({ messages, before, surroundings, ...program }: PassageShape['props'], place: number) {
  const { busy, isAsked, forkFrom, hasAccount, loop, send, streaming } = program
  const message = messages[place]!
  const { id, stats } = message
  const earlier = messages[place - 1] ?? before
  const isEnd = !busy && isAsked && surroundings !== null && place === messages.length - 1
  // What was said since has a reply of its own, which waits with this one.
  const waitsBelow = surroundings?.hasAsked && place < messages.length - 1
  const answeredByRule = stats?.fastPath && !streaming && earlier?.role === 'user'
  return (
    <MessageRow
      key={id}
      message={message}
      past={surroundings === null || place < messages.length - 1}
      canRetry={failureOf(message) !== '' && isEnd}
      canFork={forkFrom !== '' || !hasAccount}
      canUndo={program.canUndo && isEnd}
      keepsWords={hasAccount}
      canEscalate={answeredByRule === true}
      working={message.streaming && surroundings && !waitsBelow ? workingStatus(message, surroundings) : null}
      loop={tellsOfLoop(message) ? loop : null}
      conversationId={forkFrom}
      onRetry={() => send(AppMsg.RetriedReply({ messageId: id }))}
      onFork={() => program.onFork(place)}
      onUndo={() => send(AppMsg.RequestedUndoTurn())}
      onEscalate={() =>
        send(
          AppMsg.FastPathEscalateRequested({ prompt: earlier?.rawText ?? '', ruleId: stats?.fastPath?.ruleId ?? '' }),
        )
      }
      onOpenSubagent={(subagentId) => send(AppMsg.OpenedSubagent({ id: subagentId }))}
      onStopSubagent={(subagentId) => send(AppMsg.RequestedStopSubagent({ id: subagentId }))}
    />
  )
}
