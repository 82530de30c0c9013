import { type JsonRecord, listOf, numberOf, recordOf } from '#shared/json/fields.ts'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { imageAnalysisPrompt } from '#shared/text/attachment-prompts.ts'
import { truncateUtf8Bytes } from '#shared/text/bytes.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { conversationToOpen } from '../../base/conversation-to-open.ts'
import { encodeAttachmentsToolArgs } from '../../base/images.ts'
import type { ConvexAccess } from '../convex-browser-client.ts'
import { ConvexSyncError, callBackend } from './call-backend.ts'
import type { CloudSync } from './cloud-sync.ts'
import { toConversationSummaries } from './conversation-summaries.ts'
import { isSealed, SealedTexts } from './sealed-texts.ts'
import { readSessionSnapshot, readTurnEvent, type SessionSnapshot, type TurnEvent } from './session-snapshot.ts'
import { type SyncedConversationSnapshot, snapshotToChatMessages } from './synced-conversation.ts'
import { buildAssistantTurnEvents, minimalAssistantTurnEvents, type SyncEventInput, TEXT_BYTES } from './turn-events.ts'
import { WriteQueue } from './write-queue.ts'

const ERROR_BYTES = 16_384
const DELTA_BYTES = 32_768
const EVENTS_PER_PAGE = 500
const MOST_PAGES = 50
const MOST_ENDED_TURNS = 200
/** Without a network nothing else says that the cloud may be reached again. */
const TRY_AGAIN_MS = 15_000

export interface StreamDelta {
  conversationId: string
  turnId: string
  kind: 'thinking_delta' | 'text_delta'
  text: string
  /** Grows with each delta of the turn. */
  deltaSeq: number
}

type UserMessage = Parameters<CloudSync['saveUserMessage']>[0]
type AssistantTurn = Parameters<CloudSync['saveAssistantTurn']>[0]

/**
 * Conversations in the cloud: writes them turn by turn and reads them back. What is written waits for the cloud as long as
 * it can't be reached.
 */
export class AppConvexSync {
  readonly #access: ConvexAccess
  readonly #writes = new WriteQueue()
  /** The last event that the backend has confirmed of this page's writes, by conversation. */
  readonly #committedSeqs = new Map<string, number>()
  /** Turns whose end is written; what still arrives of their text is late. */
  readonly #endedTurns = new Set<string>()
  readonly #sealed = new SealedTexts()
  #signedIn = new AbortController()

  constructor(access: ConvexAccess) {
    this.#access = access
  }

  // Writing

  saveUserMessage(message: UserMessage): Promise<boolean> {
    const { conversationId, turnId, attachments = [], title } = message
    const standIn = attachments.length > 0 ? imageAnalysisPrompt(attachments.length) : ''
    const text = truncateUtf8Bytes(message.text.trim() ? message.text : standIn, TEXT_BYTES)
    if (!text) return Promise.resolve(false)
    const createdMs = Date.now()
    const images = encodeAttachmentsToolArgs(attachments)
    const imageCall = { toolId: `att-${turnId}`, toolName: 'attachments', createdMs: createdMs + 1 }
    const events: SyncEventInput[] = [{ kind: 'user_message', text, createdMs }]
    if (images) events.push({ kind: 'tool_call', ...imageCall, toolArgs: images })
    return this.#write(conversationId, () => [
      { ...writeOf('app-u', message), userText: text, ...(title && { title }), events },
    ])
  }

  /** A turn that is too much for the backend is stored with its reply alone. */
  saveAssistantTurn(...[turn, readWhole]: Parameters<CloudSync['saveAssistantTurn']>): Promise<boolean> {
    const { conversationId, turnId } = turn
    const createdMs = Date.now()
    this.#rememberEnd(keyOf(conversationId, turnId))
    return this.#write(conversationId, async () => turnWrites({ ...turn, ...(await readWhole?.()) }, createdMs))
  }

  /** Lets other devices see a reply grow. It is not stored, so a delta that gets lost is no loss. */
  async appendStreamDelta(delta: StreamDelta): Promise<void> {
    const text = truncateUtf8Bytes(delta.text, DELTA_BYTES)
    // First what the reply answers.
    await this.#writes.whenFree(delta.conversationId)
    if (this.#endedTurns.has(keyOf(delta.conversationId, delta.turnId))) return
    await callBackend(
      this.#access,
      { kind: 'mutation', path: 'events:appendStreamDelta', args: { ...delta, text } },
      { retries: 0 },
    ).catch(report)
  }

  /** Whether something that was said here isn't in the cloud yet. */
  hasInFlightWrite(conversationId: string): boolean {
    return this.#writes.isBusy(conversationId)
  }

  /** Hears of a conversation when the cloud has all that was said here. Call the result to end it. */
  onWriteSettled(hear: (conversationId: string) => void): () => void {
    return this.#writes.onFree(hear)
  }

  /** What the cloud tells of a conversation is old when it ends before this event. */
  getMinCommittedSeq(conversationId: string): number {
    return this.#committedSeqs.get(conversationId) ?? 0
  }

  /** Somebody signs out: nothing that waits may get into the account of the next one. */
  forget(): void {
    this.#signedIn.abort()
    this.#signedIn = new AbortController()
    this.#sealed.forget()
  }

  /** Whether the backend has taken the write, or the one after it in its place. They are made when it's their turn. */
  #write(conversationId: string, make: () => Writes | Promise<Writes>): Promise<boolean> {
    const { signal } = this.#signedIn
    return this.#writes.run(conversationId, async () => {
      for (const write of await make()) {
        if (await this.#apply(conversationId, write, signal)) return true
      }
      return false
    })
  }

  async #apply(conversationId: string, args: JsonRecord, signal: AbortSignal): Promise<boolean> {
    while (!signal.aborted) {
      try {
        const result = await callBackend(this.#access, { kind: 'mutation', path: 'sync:applySync', args })
        const seq = numberOf(recordOf(result)?.lastEventSeq) ?? 0
        this.#committedSeqs.set(conversationId, Math.max(seq, this.getMinCommittedSeq(conversationId)))
        return true
      } catch (error) {
        report(error)
        if (!(error instanceof ConvexSyncError && error.isUnanswered)) return false
        await networkReturns(signal)
      }
    }
    return false
  }

  #rememberEnd(turn: string) {
    this.#endedTurns.add(turn)
    const [oldest] = this.#endedTurns
    if (this.#endedTurns.size > MOST_ENDED_TURNS) this.#endedTurns.delete(oldest!)
  }

  // Reading

  /** Null when the backend can't be read. */
  query(path: string, args: JsonRecord): Promise<unknown> {
    return callBackend(this.#access, { kind: 'query', path, args }).catch((error) => {
      report(error)
      return null
    })
  }

  /** Conversations as the backend tells them, with titles that can be read. */
  openTitles(told: unknown): Promise<unknown> {
    return this.#sealed.openTitles(told)
  }

  async loadLatestConversation(shownBefore?: string) {
    const rows = await this.query('conversations:list', CONVERSATION_LIST)
    if (!rows) return null
    const conversations = toConversationSummaries(await this.openTitles(rows))
    const conversationId = conversationToOpen(conversations, shownBefore)
    const snapshot = conversationId ? await this.loadConversationSnapshot(conversationId) : null
    return {
      conversations,
      conversationId,
      lastEventSeq: snapshot?.lastEventSeq ?? 0,
      messages: snapshot?.messages ?? [],
    }
  }

  async loadConversationSnapshot(conversationId: string): Promise<SyncedConversationSnapshot | null> {
    const told = await this.query('snapshots:getSessionSnapshot', { conversationId })
    if (told) return this.completeSnapshot(conversationId, told)
    const events = await this.#loadEvents(conversationId)
    return events && this.#read(conversationId, { ...readSessionSnapshot(null), events })
  }

  /** Reads a snapshot as the backend tells it, and loads the events that a long conversation has beyond it. */
  async completeSnapshot(conversationId: string, told: unknown): Promise<SyncedConversationSnapshot | null> {
    const snapshot = readSessionSnapshot(told)
    const { conversation, events } = snapshot
    const lastSeq = events.at(-1)?.sequence ?? 0
    const isShort = lastSeq > 0 && lastSeq < conversation.lastEventSeq
    const missing = isShort ? await this.#loadEvents(conversationId, lastSeq) : []
    return missing && this.#read(conversationId, { ...snapshot, events: [...events, ...missing] })
  }

  async #read(conversationId: string, snapshot: SessionSnapshot): Promise<SyncedConversationSnapshot | null> {
    const events = await this.#sealed.openEvents(conversationId, snapshot.events)
    const streamDeltas = snapshot.streamDeltas.filter(({ text }) => !isSealed(text))
    return events && snapshotToChatMessages({ ...snapshot, events, streamDeltas }, { conversationId })
  }

  async hasEventsAfter(conversationId: string, afterSeq: number): Promise<boolean> {
    const rows = await this.query('events:listEvents', { conversationId, afterSeq, limit: 1 })
    return Array.isArray(rows) && rows.length > 0
  }

  /** Those after `afterSeq`, in pages. Null when one can't be read: half a conversation would pass for a whole one. */
  async #loadEvents(conversationId: string, afterSeq = 0): Promise<readonly TurnEvent[] | null> {
    const events: TurnEvent[] = []
    for (let page = 0; page < MOST_PAGES; page++) {
      const after = events.at(-1)?.sequence ?? afterSeq
      const rows = await this.query('events:listEvents', {
        conversationId,
        limit: EVENTS_PER_PAGE,
        ...(after > 0 && { afterSeq: after }),
      })
      if (!Array.isArray(rows)) return null
      events.push(...listOf(rows, readTurnEvent))
      const isLast = rows.length < EVENTS_PER_PAGE || (events.at(-1)?.sequence ?? 0) <= after
      if (isLast) break
    }
    return events
  }
}

export const CONVERSATION_LIST = { archived: false, limit: 50 }

type Writes = readonly JsonRecord[]

/** The whole turn, and its reply alone. */
function turnWrites(turn: AssistantTurn, createdMs: number): Writes {
  const ended = { ...turn, text: truncateUtf8Bytes(turn.text, TEXT_BYTES), createdMs }
  const events = buildAssistantTurnEvents(ended)
  const write = {
    ...writeOf('app-a', turn),
    output: ended.text,
    stopReason: turn.ending || 'finished',
    ...(turn.errorText && { error: truncateUtf8Bytes(turn.errorText, ERROR_BYTES) }),
  }
  const short = { ...write, operation: `${write.operation}:min`, events: minimalAssistantTurnEvents(ended) }
  return [{ ...write, events }, ...(events.length > 1 ? [short] : [])]
}

/** What every write says of its turn. The backend does an operation once, however often it hears of it. */
const writeOf = (kind: string, { conversationId, turnId, model, cwd }: UserMessage | AssistantTurn) => ({
  operation: `${kind}:${conversationId}:${turnId}`,
  conversation: conversationId,
  turn: turnId,
  compute: 'local',
  model: model?.trim() || defaultCloudModelId,
  costMsat: 0,
  sourceDevice: sourceDeviceLabel(),
  workspace: cwd,
})

const knownSystems = ['macos', 'linux', 'windows', 'ios', 'android']

function sourceDeviceLabel(): string {
  const system = document.documentElement.dataset.desktopOs ?? ''
  return knownSystems.includes(system) ? `desktop-${system}` : 'desktop'
}

const keyOf = (conversationId: string, turnId: string) => `${conversationId}:${turnId}`

const report = (error: unknown) =>
  logNonFatalError('page/cloud', error, error instanceof ConvexSyncError ? error.path : undefined)

function networkReturns(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const done = new AbortController()
    const end = () => {
      done.abort()
      clearTimeout(timer)
      resolve()
    }
    const timer = setTimeout(end, TRY_AGAIN_MS)
    addEventListener('online', end, { signal: done.signal })
    signal.addEventListener('abort', end, { signal: done.signal })
  })
}
