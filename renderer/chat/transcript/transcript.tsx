import { derive, type Here, memo, Port, perItem } from '#platform/page/index.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { PendingPermission } from '#shared/contracts/questions.ts'
import { isQwen4ModelId } from '#shared/models/model-ids.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import { isShownInCloud } from '../../app/model/conversations.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { chosenName } from '../../app/model/model-rows.ts'
import { requestsIn } from '../../app/model/requests.ts'
import { type AppMessage, canPutBack, type LeftByUndo, type Undone } from '../../app/model/transcript.ts'
import { localEngineLabel } from '../../base/format.ts'
import { AssistantSelectionToolbar } from '../../composer/citations/assistant-selection-toolbar.tsx'
import { findLatestRsiLoop } from '../../rsi/reply-reports.ts'
import { presentAttr } from '../../ui/headless/parts.ts'
import { CopyPlainly } from './copy-selection.ts'
import { EarlierMessages, KeepPlace } from './earlier-messages.tsx'
import { Passage, type ProgramOfRows } from './passage.tsx'
import { UndoneTurn } from './undone-turn.tsx'
import type { TurnSurroundings } from './working-status.ts'
import './transcript.css'

interface TranscriptProps extends Pick<Here<AppShape>, 'model' | 'send'> {
  /** Agents work on this computer. */
  readonly desktop: boolean
}

/** The messages of the shown conversation. */
export const Transcript = ({ model, desktop, send }: TranscriptProps) => (
  <Messages
    key={model.conversationId}
    messages={withWaitingCalls(model.messages, model.conversationId, model.pendingPermissions)}
    earlier={model.earlier}
    inFront={model.messagesInFront}
    undone={canPutBack(model) ? model.undone : null}
    leftByUndo={model.leftByUndo?.conversationId === model.conversationId ? model.leftByUndo : null}
    forkFrom={model.authState === 'signed_in' ? model.conversationId : ''}
    hasAccount={isShownInCloud(model)}
    hasFiles={desktop}
    streaming={model.streaming}
    busy={model.streaming || model.submitting}
    loop={findLatestRsiLoop(model.messages)}
    surroundings={surroundingsOf(
      model.selectedModel,
      chosenName(model),
      hasAsked(model),
      desktop && restsHere(model),
      model.localModel,
    )}
    send={send}
  />
)

/** Calls that wait for the person's word say so, also above what was written since. */
const withWaitingCalls = derive(
  (messages: readonly AppMessage[], conversationId: string, permissions: readonly PendingPermission[]) => {
    const commands = requestsIn(conversationId, permissions).flatMap(({ command }) => command ?? [])
    if (commands.length === 0) return messages
    const isWaiting = (item: ActivityItem) => item.running === true && commands.includes(item.command ?? '')
    return messages.map((message) => {
      if (!message.activity.some(isWaiting)) return message
      const activity = message.activity.map((item) => (isWaiting(item) ? { ...item, waitingPermission: true } : item))
      return { ...message, activity }
    })
  },
)

/** The agent has asked something, and waits for the answer. */
const hasAsked = ({ conversationId, pendingPermissions, pendingQuestions }: AppModel): boolean =>
  requestsIn(conversationId, [...pendingPermissions, ...pendingQuestions]).length > 0

const restsHere = ({ chatStates, conversationId }: AppModel): boolean =>
  !['working', 'waiting'].includes(chatStates[conversationId] ?? '')

const surroundingsOf = derive(
  (
    selectedModel: string,
    modelName: string,
    hasAsked: boolean,
    restsHere: boolean,
    localModel: LocalModelSnapshot | null,
  ): TurnSurroundings => {
    const { engine = null, startupDetail, startupPhase, state } = localModel?.qwen4?.server ?? {}
    const isStarting = state === 'starting' && isQwen4ModelId(selectedModel)
    return {
      modelName,
      hasAsked,
      restsHere,
      serverStart: isStarting
        ? {
            label: startupPhase || 'Loading model',
            detail: startupDetail || localEngineLabel(engine, localModel?.hardware.backend ?? ''),
          }
        : null,
    }
  },
)

interface MessagesProps extends Omit<ProgramOfRows, 'isAsked' | 'canUndo'> {
  readonly messages: readonly AppMessage[]
  /** Of the messages in front of these, which the host has; empty when there are none. */
  readonly earlier: string
  /** So many came later than the others, when somebody scrolled there. */
  readonly inFront: number
  /** What was taken back stood behind them, and can be put back. */
  readonly undone: Undone | null
  readonly leftByUndo: LeftByUndo | null
  /** Agents have changed them on this computer. */
  readonly hasFiles: boolean
  readonly surroundings: TurnSurroundings
}

/** Told from the model: typing, or a toast, doesn't draw the transcript again. */
const Messages = memo((props: MessagesProps) => {
  const { messages, earlier, inFront, undone, leftByUndo, hasFiles, surroundings, ...program } = props
  const { busy, hasAccount, send } = program
  const isAsked = messages.slice(0, -1).some(({ role }) => role === 'user')
  const passages = passagesOf(messages, inFront)
  return (
    <Port of={KeepPlace} args={{ inFront }}>
      <Port of={CopyPlainly}>
        <div class="vx-transcript" data-busy={presentAttr(program.streaming)}>
          {earlier && <EarlierMessages key={earlier} onReached={() => send(AppMsg.ReachedBeginning())} />}
          {passages.map(({ number, start, messages: shown }, index) => (
            <Passage
              key={number}
              {...program}
              isAsked={isAsked}
              // A turn whose words have stayed can't be undone twice.
              canUndo={hasFiles && !(hasAccount && undone)}
              messages={shown}
              before={messages[start - 1]}
              surroundings={index === passages.length - 1 ? surroundings : null}
              drawnAtOnce={index >= passages.length - PASSAGES_IN_SIGHT}
              onFork={(place) => {
                const [sessionId, turnId] = [program.forkFrom, shown[place]!.id]
                send(AppMsg.RequestedForkFromTurn({ sessionId, replySeq: start + place + 1, turnId }))
              }}
            />
          ))}
          {undone && !busy && (
            <UndoneTurn
              undone={undone}
              left={leftByUndo}
              keepsWords={hasAccount}
              onKeptFile={({ path }) => send(AppMsg.KeptUnclearFile({ path }))}
              onUndidRest={() => send(AppMsg.RequestedUndoUnclear())}
              onPutBack={() => send(AppMsg.RequestedPutBack())}
            />
          )}
          <AssistantSelectionToolbar />
        </div>
      </Port>
    </Port>
  )
})

/** They are drawn together, which holds the page up for a moment. */
const PASSAGE_LENGTH = 4
/** The last passage may hold a single word. */
const PASSAGES_IN_SIGHT = 3

/** What comes in front doesn't move messages from one passage to another: those would all be drawn again. */
function passagesOf(messages: readonly AppMessage[], inFront: number) {
  const first = -Math.ceil(inFront / PASSAGE_LENGTH)
  const placeOf = (passage: number) => Math.max(0, inFront + passage * PASSAGE_LENGTH)
  return Array.from({ length: Math.ceil((messages.length - inFront) / PASSAGE_LENGTH) - first }, (_, index) => {
    const number = first + index
    const start = placeOf(number)
    return { number, start, messages: passageFrom(messages[start]!)(...messages.slice(start, placeOf(number + 1))) }
  })
}

/** The same list as before, while all its messages are the same. */
const passageFrom = perItem((_: AppMessage) => derive((...messages: readonly AppMessage[]) => messages))
