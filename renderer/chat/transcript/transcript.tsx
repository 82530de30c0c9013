import { derive, type Here, memo, perItem } from '#platform/page/index.ts'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { isQwen4ModelId } from '#shared/models/model-ids.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { requestsIn } from '../../app/model/requests.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import { localEngineLabel } from '../../base/format.ts'
import { modelDisplayName } from '../../base/model-names.ts'
import { AssistantSelectionToolbar } from '../../composer/citations/assistant-selection-toolbar.tsx'
import { presentAttr } from '../../ui/headless/parts.ts'
import { MessageRow } from './message-row.tsx'
import { type TurnSurroundings, workingStatus } from './working-status.ts'
import './transcript.css'

type Program = Pick<Here<AppShape>, 'model' | 'send'>

/** The messages of the shown conversation. */
export const Transcript = ({ model, send }: Program) => (
  <Messages
    messages={model.messages}
    conversationId={model.conversationId}
    streaming={model.streaming}
    busy={model.streaming || model.submitting}
    hasAccount={model.authState === 'signed_in'}
    surroundings={surroundingsOf(model.selectedModel, askedNow(model), model.localModel)}
    send={send}
  />
)

/** What the agent waits for, in words; null when that is nothing. */
function askedNow({ conversationId, pendingPermissions, pendingQuestions }: AppModel): string | null {
  const [permission] = requestsIn(conversationId, pendingPermissions)
  const [question] = requestsIn(conversationId, pendingQuestions)
  return permission?.message ?? question?.title ?? null
}

const surroundingsOf = derive(
  (selectedModel: string, asked: string | null, localModel: LocalModelSnapshot | null): TurnSurroundings => {
    const { engine = null, startupDetail, startupPhase, state } = localModel?.qwen4?.server ?? {}
    const isStarting = state === 'starting' && isQwen4ModelId(selectedModel)
    return {
      modelName: modelDisplayName(selectedModel),
      asked,
      serverStart: isStarting
        ? {
            label: startupPhase || 'Loading model',
            detail: startupDetail || localEngineLabel(engine, localModel?.hardware.backend ?? ''),
          }
        : null,
    }
  },
)

interface MessagesProps {
  readonly messages: readonly AppMessage[]
  readonly conversationId: string
  readonly streaming: boolean
  readonly busy: boolean
  readonly hasAccount: boolean
  readonly surroundings: TurnSurroundings
  readonly send: Program['send']
}

/** Told from the model: typing, or a toast, doesn't draw the transcript again. */
const Messages = memo((props: MessagesProps) => {
  const { messages, conversationId, streaming, busy, hasAccount, surroundings, send } = props
  const firstPrompt = messages.findIndex(({ role }) => role === 'user')
  return (
    <div class="vx-transcript" data-busy={presentAttr(streaming)}>
      {messages.map((message, index) => {
        const before = messages[index - 1]
        return rowOf(message)(
          index,
          index < messages.length - 1,
          message.errorText !== '' && !busy && firstPrompt >= 0 && firstPrompt < index,
          hasAccount ? conversationId : '',
          message.stats?.fastPath && !streaming && before?.role === 'user' ? before.rawText : null,
          message.streaming ? surroundings : null,
          send,
        )
      })}
      <AssistantSelectionToolbar />
    </div>
  )
})

/** The row of a message. While a reply grows, all others are the same elements as before, and nothing looks at them. */
const rowOf = perItem((message: AppMessage) =>
  derive(
    (
      index: number,
      past: boolean,
      canRetry: boolean,
      forkFrom: string,
      answeredByRule: string | null,
      surroundings: TurnSurroundings | null,
      send: Program['send'],
    ) => (
      <MessageRow
        key={message.id}
        message={message}
        past={past}
        canRetry={canRetry}
        canFork={forkFrom !== ''}
        canEscalate={answeredByRule !== null}
        working={surroundings && workingStatus(message, surroundings)}
        onRetry={() => send(AppMsg.RetriedReply({ messageId: message.id }))}
        onFork={() =>
          send(AppMsg.RequestedForkFromTurn({ sessionId: forkFrom, replySeq: index + 1, turnId: message.id }))
        }
        onEscalate={() =>
          send(
            AppMsg.FastPathEscalateRequested({
              prompt: answeredByRule ?? '',
              ruleId: message.stats?.fastPath?.ruleId ?? '',
            }),
          )
        }
        onOpenSubagent={(id) => send(AppMsg.OpenedSubagent({ id }))}
        onStopSubagent={(id) => send(AppMsg.RequestedStopSubagent({ id }))}
      />
    ),
  ),
)
