import { Effect } from 'effect'
import { type JsonRecord, listOf, recordOf } from '#shared/json/fields.ts'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { imageAnalysisPrompt } from '#shared/text/attachment-prompts.ts'
import { truncateUtf8Bytes } from '#shared/text/bytes.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { conversationToOpen } from '../../base/conversation-to-open.ts'
import { encodeAttachmentsToolArgs } from '../../base/images.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import type { ConvexAccess } from '../convex-browser-client.ts'
import { ConvexSyncError, callBackend } from './call-backend.ts'
import type { CloudSync, CloudTranscript, LeftTurn, ReadHere } from './cloud-sync.ts'
import { CONVERSATION_LIST, toConversationSummaries, toldSince } from './conversation-summaries.ts'
import { type EntryChange, LeftChanges } from './left-changes.ts'
import { forgetWrite, isInHand, type LeftWrite, leaveWrites, noteWrite, readLeftWrites } from './left-writes.ts'
import { LocalCache, type TurnWrite } from './local-cache.ts'
import { isSealedText, SealedTexts } from './sealed-texts.ts'
import { ALL_CONVERSATIONS, SearchableChats } from './searchable-chats.ts'
import { type CloudSessionSnapshot, readSessionSnapshot, readTurnEvent, type TurnEvent } from './session-snapshot.ts'
import { type SyncedConversationSnapshot, snapshotToChatMessages } from './synced-conversation.ts'
import {
  buildAssistantTurnEvents,
  minimalAssistantTurnEvents,
  type SyncEventInput,
  storedPrompt,
  TEXT_BYTES,
} from './turn-events.ts'
import { TurnWrites } from './turn-writes.ts'
import { withKnownPrompt, withUnsentChats, withUnsentTurns } from './unsent-turns.ts'

const ERROR_BYTES = 16_384
const DELTA_BYTES = 32_768
const EVENTS_PER_PAGE = 500
const MOST_PAGES = 50
const MOST_ENDED_TURNS = 200
/** After that, what the browser knows is shown. What is new comes by itself. */
const SLOW_MS = 300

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
export class AppConvexSyncService {
  readonly #access: ConvexAccess
  readonly #cache: LocalCache
  readonly #writes: TurnWrites
  readonly #changes: LeftChanges
  /** Turns whose end is written; what still arrives of their text is late. */
  readonly #endedTurns = new Set<string>()
  readonly #sealed = new SealedTexts()
  readonly #search = new SearchableChats({
    listAll: async () => {
      const told = await this.openTitles(await this.query('conversations:list', ALL_CONVERSATIONS))
      return Array.isArray(told) ? this.#changes.showIn(this.#sealed.toKeep(listOf(told, recordOf))) : null
    },
    read: (conversationId) => this.askForConversation(conversationId, false),
  })
  /** The list that the browser remembers. */
  #known: Promise<readonly JsonRecord[] | null> = Promise.resolve(null)

  constructor(access: ConvexAccess, cache = new LocalCache()) {
    this.#access = access
    this.#cache = cache
    this.#writes = new TurnWrites(access, cache)
    this.#changes = new LeftChanges(cache, this.#writes)
  }

  /** What is said and done from now on belongs to this account. What was said in it and not sent is sent. */
  enter(accountId: string): void {
    if (!accountId || accountId === this.#writes.accountId) return
    this.#writes.enter(accountId)
    this.#changes.begin()
    this.#known = this.#readKnown(accountId)
  }

  /** Sends what other windows, or those who worked without the cloud, have left. */
  async takeUp(): Promise<void> {
    await Promise.all([this.#writes.takeUp(), this.#changes.sendAll()])
  }

  // Writing

  saveUserMessage(message: UserMessage): Promise<boolean> {
    const { conversationId, turnId, attachments = [], projectId, title } = message
    const standIn = attachments.length > 0 ? imageAnalysisPrompt(attachments.length) : ''
    const words = message.text.trim() ? message.text : standIn
    const text = storedPrompt(words)
    if (!text) return Promise.resolve(false)
    const createdMs = Date.now()
    const images = encodeAttachmentsToolArgs(attachments)
    const imageCall = { toolId: `att-${turnId}`, toolName: 'attachments', createdMs: createdMs + 1 }
    const events: SyncEventInput[] = [{ kind: 'user_message', text, createdMs }]
    if (images) events.push({ kind: 'tool_call', ...imageCall, toolArgs: images })
    const write = { ...writeOf('app-u', message), userText: text, ...(title && { title }), events }
    const { length } = words.trim() // as the host has it
    const onStored = this.#note('prompt', message, { length, isFirst: Boolean(title), projectId })
    this.#note('reply', message, { length })
    const said = { operation: write.operation, conversationId, writes: [write] }
    void this.#keepInList({ ...said, createdAtMs: createdMs })
    const isTaken = this.#writes.add(conversationId, async () => said, onStored)
    if (projectId) void this.#changes.keep(this.#writes.accountId, conversationId, { projectId })
    return isTaken
  }

  /** What a person has set about a conversation on their list. Without the cloud it waits for the next sign-in. */
  changeEntry(...[{ accountId, conversationId, isSent }, change]: Parameters<CloudSync['changeEntry']>): void {
    const kept = this.#changes.keep(accountId, conversationId, change)
    if (!isSent) return
    void kept.then(() => this.#changes.sendAll())
    // The host lists what is older than all that the cloud tells.
    const { archived } = change
    if (archived !== undefined)
      void Effect.runPromise(askHost('ideUpdateLocalConversation', { id: conversationId, archived }))
  }

  /** A turn that is too much for the backend is stored with its reply alone. */
  saveAssistantTurn(...[turn, readWhole]: Parameters<CloudSync['saveAssistantTurn']>): Promise<boolean> {
    const { conversationId, ending, turnId } = turn
    const createdMs = Date.now()
    this.#rememberEnd(keyOf(conversationId, turnId))
    const onStored = this.#note('reply', turn, { ending })
    const make = async () => {
      const writes = turnWrites({ ...turn, ...(await readWhole?.()) }, createdMs)
      return { operation: writes[0].operation, conversationId, writes }
    }
    return this.#writes.add(conversationId, make, onStored)
  }

  #note(
    said: LeftWrite['said'],
    { conversationId, cwd, model = '', turnId }: UserMessage | AssistantTurn,
    { ending = '', length = 0, isFirst = false, projectId = '' }: Partial<LeftWrite>,
  ) {
    const { accountId } = this.#writes
    return noteWrite({ said, accountId, conversationId, turnId, cwd, model, ending, length, isFirst, projectId })
  }

  /** Stores what an earlier page had no time for, or only the end of its turn in `endedIn`. */
  async saveLeftWrites(readHere: ReadHere, endedIn?: string): Promise<readonly LeftTurn[]> {
    const { accountId } = this.#writes
    const running: LeftTurn[] = []
    // What was stored in time comes before it.
    await this.whenKnown()
    for (const write of readLeftWrites().filter((left) => left.accountId === accountId)) {
      const hasNoEnding = write.said === 'reply' && !write.ending
      if (endedIn && !(hasNoEnding && write.conversationId === endedIn)) continue
      if (hasNoEnding && (await isInHand(write))) continue
      const { isRunning, prompt, reply } = await readHere(write.conversationId)
      if (accountId !== this.#writes.accountId) break
      const said = prompt?.text.length === write.length ? prompt : undefined
      if (hasNoEnding && isRunning) {
        running.push(write)
        continue
      }
      forgetWrite(write)
      if (hasNoEnding) void this.saveAssistantTurn({ ...write, ...(said?.answer ?? nothingSaid) })
      else if (write.said === 'reply' && reply) void this.saveAssistantTurn({ ...write, ...reply })
      else if (write.said === 'prompt' && said) {
        const { text, attachments, title } = said
        void this.saveUserMessage({ ...write, text, attachments, ...(write.isFirst && { title }) })
      }
    }
    return running
  }

  /** Lets other devices see a reply grow. It is not stored, so a delta that gets lost is no loss. */
  async appendStreamDelta(delta: StreamDelta): Promise<void> {
    const text = truncateUtf8Bytes(delta.text, DELTA_BYTES)
    const { signal } = this.#writes
    // First what the reply answers.
    await this.#writes.whenFree(delta.conversationId)
    if (this.#endedTurns.has(keyOf(delta.conversationId, delta.turnId))) return
    await callBackend(
      this.#access,
      { kind: 'mutation', path: 'events:appendStreamDelta', args: { ...delta, text } },
      { retries: 0, signal },
    ).catch((error) => signal.aborted || report(error))
  }

  /** Whether something that was said here isn't in the cloud yet. Sure only after `whenKnown`. */
  hasInFlightWrite(conversationId: string): boolean {
    return this.#writes.isBusy(conversationId)
  }

  /** When the browser has told what earlier pages could not send. */
  whenKnown(): Promise<void> {
    return this.#writes.whenKnown()
  }

  /** Hears of a conversation when the cloud has all that was said here. Call the result to end it. */
  onWriteSettled(hear: (conversationId: string) => void): () => void {
    return this.#writes.onFree(hear)
  }

  /** Hears when the cloud won't keep something that was said, or set about a conversation. Call the result to end it. */
  onRefused(hear: (change: EntryChange | null) => void): () => void {
    const ends = [this.#writes.onRefused(() => hear(null)), this.#changes.onRefused(hear)]
    return () => {
      for (const end of ends) end()
    }
  }

  /** What the cloud tells of a conversation is old when it ends before this event. */
  getMinCommittedSeq(conversationId: string): number {
    return this.#writes.committedSeq(conversationId)
  }

  /** Somebody signs out: the next person neither sees nor continues anything of theirs. */
  forget(): void {
    void this.#cache.forgetCopies(this.#writes.accountId)
    leaveWrites()
    this.#writes.leave()
    this.#changes.begin()
    this.#sealed.forget()
    this.#search.forget()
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
  async openTitles(told: unknown): Promise<unknown> {
    await this.#known
    return this.#sealed.openTitles(told)
  }

  /**
   * The list as `openTitles` gives it, with what was said and done here and the cloud doesn't have yet. The browser keeps it for
   * the time without a network.
   */
  takeList(accountId: string, told: unknown): readonly JsonRecord[] {
    const rows = listOf(told, recordOf)
    const known = this.#sealed.toKeep(rows)
    this.#keep(accountId, 'conversations', known)
    if (accountId === this.#writes.accountId) this.#search.takeList(accountId, this.#changes.showIn(known))
    return this.#withOwn(rows)
  }

  /** The program may end before the cloud tells its list again, and begins with the newest conversation. */
  async #keepInList(said: TurnWrite) {
    const { accountId } = this.#writes
    const kept = await this.#cache.get(accountId, 'conversations')
    this.#keep(accountId, 'conversations', withUnsentChats(listOf(kept, recordOf), [said]))
  }

  #withOwn(rows: readonly JsonRecord[]): readonly JsonRecord[] {
    return this.#changes.showIn(withUnsentChats(rows, this.#writes.all))
  }

  async #readKnown(accountId: string): Promise<readonly JsonRecord[] | null> {
    const kept = await this.#cache.get(accountId, 'conversations')
    return Array.isArray(kept) && accountId === this.#writes.accountId
      ? this.#sealed.fromKept(listOf(kept, recordOf))
      : null
  }

  /** Nothing of somebody who has signed out meanwhile. */
  #keep(accountId: string, kind: 'conversations' | 'snapshot', value: unknown, id?: string) {
    if (accountId === this.#writes.accountId) void this.#cache.set(accountId, kind, value, id)
  }

  async loadLatestConversation(places?: readonly string[]) {
    await this.whenKnown()
    const { accountId } = this.#writes
    const known = async () => {
      const rows = (await this.#readKnown(accountId)) ?? (this.#writes.all.length > 0 ? [] : null)
      return rows && this.#withOwn(rows)
    }
    // For both together.
    const slow = isSlow()
    const rows = await toldOrKnown(this.#askForList(), known, slow)
    if (!rows) return null
    const conversations = toConversationSummaries(rows, accountId)
    const conversationId = conversationToOpen(conversations, places)
    const snapshot = conversationId ? await this.loadConversationSnapshot(conversationId, slow) : null
    const since = toldSince(conversations, rows.length)
    return { lastEventSeq: 0, messages: [], ...snapshot, conversations, conversationId, since }
  }

  async #askForList(): Promise<readonly JsonRecord[] | null> {
    const { accountId } = this.#writes
    await this.#changes.sendAll()
    const told = await this.query('conversations:list', CONVERSATION_LIST)
    return Array.isArray(told) ? this.takeList(accountId, await this.openTitles(told)) : null
  }

  /** From the cloud, or else what this browser knows of it. */
  async loadConversationSnapshot(conversationId: string, slow = isSlow()): Promise<CloudTranscript | null> {
    await this.whenKnown()
    const known = async () => {
      const kept = await this.#cache.get(this.#writes.accountId, 'snapshot', conversationId)
      const unsent = this.#writes.waitingIn(conversationId)
      if (!kept && unsent.length === 0) return null
      const copy = readSessionSnapshot(kept)
      return { ...this.#toMessages(conversationId, copy, withKnownPrompt(unsent, copy)), isFromHere: true }
    }
    return toldOrKnown(this.askForConversation(conversationId), known, slow)
  }

  /** Null when the cloud doesn't tell. */
  async askForConversation(conversationId: string, isShown = true): Promise<SyncedConversationSnapshot | null> {
    const told = await this.query('snapshots:getSessionSnapshot', { conversationId })
    if (told) return this.completeSnapshot(conversationId, told, isShown)
    const events = await this.#loadEvents(conversationId)
    return events && this.#read(conversationId, { ...readSessionSnapshot(null), events }, isShown)
  }

  /** Reads a snapshot as the backend tells it, and loads the events that a long conversation has beyond it. */
  async completeSnapshot(
    conversationId: string,
    told: unknown,
    isShown = true,
  ): Promise<SyncedConversationSnapshot | null> {
    const snapshot = readSessionSnapshot(told)
    const { conversation, events } = snapshot
    const lastSeq = events.at(-1)?.sequence ?? 0
    const isShort = lastSeq > 0 && lastSeq < conversation.lastEventSeq
    const missing = isShort ? await this.#loadEvents(conversationId, lastSeq) : []
    return missing && this.#read(conversationId, { ...snapshot, events: [...events, ...missing] }, isShown)
  }

  /** Of what nobody is shown, this page remembers nothing: there may be a thousand of them. */
  async #read(
    conversationId: string,
    snapshot: CloudSessionSnapshot,
    isShown: boolean,
  ): Promise<SyncedConversationSnapshot | null> {
    const { accountId } = this.#writes
    const sealed = isShown ? this.#sealed : new SealedTexts()
    const events = await sealed.openEvents(conversationId, snapshot.events)
    if (!events) return null
    const streamDeltas = snapshot.streamDeltas.filter(({ text }) => !isSealedText(text))
    const read = this.#toMessages(conversationId, { ...snapshot, events, streamDeltas })
    // Later nobody could say how a reply went on that still grows.
    const kept = { conversation: snapshot.conversation, events }
    if (!read.remoteStreaming && isShown) {
      this.#keep(accountId, 'snapshot', kept, conversationId)
      if (accountId === this.#writes.accountId) this.#search.takeTranscript({ ...read, conversationId })
    }
    return read
  }

  #toMessages(
    conversationId: string,
    snapshot: CloudSessionSnapshot,
    unsent = this.#writes.waitingIn(conversationId),
  ): SyncedConversationSnapshot {
    const { lastEventSeq } = snapshotToChatMessages(snapshot)
    const whole = withUnsentTurns(snapshot, unsent)
    return { ...snapshotToChatMessages(whole, { conversationId }), lastEventSeq }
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

/** The program has ended before a word came. */
const nothingSaid = { text: '', activity: [], errorText: '', ending: 'interrupted' }

/** What the cloud tells. When it doesn't, or takes long, what is known already. */
async function toldOrKnown<Value>(
  told: Promise<Value>,
  known: () => Promise<Value>,
  slow: Promise<null>,
): Promise<Value> {
  return (await Promise.race([told, slow])) ?? (await known()) ?? told
}

const isSlow = () => new Promise<null>((resolve) => setTimeout(resolve, SLOW_MS, null))

/** The whole turn, and its reply alone. */
function turnWrites(turn: AssistantTurn, createdMs: number) {
  const ended = { ...turn, createdMs }
  const events = buildAssistantTurnEvents(ended)
  const write = {
    ...writeOf('app-a', turn),
    output: truncateUtf8Bytes(turn.text, TEXT_BYTES),
    stopReason: turn.ending || 'finished',
    ...(turn.errorText && { error: truncateUtf8Bytes(turn.errorText, ERROR_BYTES) }),
  }
  const short = { ...write, operation: `${write.operation}:min`, events: minimalAssistantTurnEvents(ended) }
  return [{ ...write, events }, ...(events.length > 1 ? [short] : [])] as const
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
