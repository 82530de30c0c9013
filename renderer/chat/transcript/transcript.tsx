import { derive, type Here, memo, Port, perItem } from '#platform/page/index.ts'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { isQwen4ModelId } from '#shared/models/model-ids.ts'
import { isKeptInCloud } from '../../app/model/account.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { requestsIn } from '../../app/model/requests.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import { localEngineLabel } from '../../base/format.ts'
import { modelDisplayName } from '../../base/model-names.ts'
import { AssistantSelectionToolbar } from '../../composer/citations/assistant-selection-toolbar.tsx'
import { loopOf } from '../../rsi/reply-reports.ts'
import { presentAttr } from '../../ui/headless/parts.ts'
import { EarlierMessages, KeepPlace } from './earlier-messages.tsx'
import { Passage, type ProgramOfRows } from './passage.tsx'
import type { TurnSurroundings } from './working-status.ts'
import './transcript.css'

type Program = Pick<Here<AppShape>, 'model' | 'send'>

/** The messages of the shown conversation. */
export const Transcript = ({ model, send }: Program) => (
  <Messages
    key={model.conversationId}
    messages={model.messages}
    earlier={model.earlier}
    inFront={model.messagesInFront}
    forkFrom={model.authState === 'signed_in' ? model.conversationId : ''}
    hasAccount={isKeptInCloud(model)}
    streaming={model.streaming}
    busy={model.streaming || model.submitting}
    loop={loopOf(model.messages)}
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

interface MessagesProps extends Omit<ProgramOfRows, 'firstPrompt'> {
  readonly messages: readonly AppMessage[]
  /** Of the messages in front of these, which the host has; empty when there are none. */
  readonly earlier: string
  /** So many came later than the others, when somebody scrolled there. */
  readonly inFront: number
  readonly surroundings: TurnSurroundings
}

/** Told from the model: typing, or a toast, doesn't draw the transcript again. */
const Messages = memo(({ messages, earlier, inFront, surroundings, ...program }: MessagesProps) => {
  const firstPrompt = messages.findIndex(({ role }) => role === 'user')
  // What comes in front doesn't move messages from one passage to another: those would all be drawn again.
  const firstPassage = -Math.ceil(inFront / PASSAGE_LENGTH)
  const placeOf = (passage: number) => Math.max(0, inFront + passage * PASSAGE_LENGTH)
  const passages = Array.from(
    { length: Math.ceil((messages.length - inFront) / PASSAGE_LENGTH) - firstPassage },
    (_, index) => {
      const [start, end] = [placeOf(firstPassage + index), placeOf(firstPassage + index + 1)]
      return { start, messages: passageFrom(messages[start]!)(...messages.slice(start, end)) }
    },
  )
  return (
    <Port of={KeepPlace} args={{ inFront }}>
      <div class="vx-transcript" data-busy={presentAttr(program.streaming)}>
        {earlier && <EarlierMessages key={earlier} onReached={() => program.send(AppMsg.ReachedBeginning())} />}
        {passages.map((passage, index) => (
          <Passage
            key={firstPassage + index}
            {...program}
            {...passage}
            firstPrompt={firstPrompt}
            before={messages[passage.start - 1]}
            surroundings={index === passages.length - 1 ? surroundings : null}
            drawnAtOnce={index >= passages.length - PASSAGES_IN_SIGHT}
          />
        ))}
        <AssistantSelectionToolbar />
      </div>
    </Port>
  )
})

const PASSAGE_LENGTH = 10
/** The last passage may hold a single word. */
const PASSAGES_IN_SIGHT = 2

/** The same list as before, while all its messages are the same. */
const passageFrom = perItem((_: AppMessage) => derive((...messages: readonly AppMessage[]) => messages))
