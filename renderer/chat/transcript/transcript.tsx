import { derive, type Here, memo } from '#platform/page/index.ts'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { isQwen4ModelId } from '#shared/models/model-ids.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { requestsIn } from '../../app/model/requests.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import { localEngineLabel } from '../../base/format.ts'
import { modelDisplayName } from '../../base/model-names.ts'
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
    <>
      {messages.map((message, index) => {
        const before = messages[index - 1]
        const { fastPath } = message.stats ?? {}
        return (
          <MessageRow
            key={message.id}
            message={message}
            canRetry={message.errorText !== '' && !busy && firstPrompt >= 0 && firstPrompt < index}
            canFork={hasAccount && !streaming && conversationId !== ''}
            canEscalate={fastPath !== undefined && !streaming && before?.role === 'user'}
            working={message.streaming ? workingStatus(message, surroundings) : null}
            onRetry={() => send(AppMsg.RetriedReply({ messageId: message.id }))}
            onFork={() =>
              send(AppMsg.RequestedForkFromTurn({ sessionId: conversationId, replySeq: index + 1, turnId: message.id }))
            }
            onEscalate={() =>
              send(AppMsg.FastPathEscalateRequested({ prompt: before?.rawText ?? '', ruleId: fastPath?.ruleId ?? '' }))
            }
            onOpenSubagent={(id) => send(AppMsg.OpenedSubagent({ id }))}
            onStopSubagent={(id) => send(AppMsg.RequestedStopSubagent({ id }))}
          />
        )
      })}
    </>
  )
})
