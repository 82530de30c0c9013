import { Data, Effect, Option, Schema } from 'effect'
import { ChatSessionSnapshot } from '#shared/contracts/chat-session.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { cloudRequest } from '../../http-json.ts'
import { eventTexts } from './event-stream.ts'

export class SessionStreamError extends Data.TaggedError('SessionStreamError')<{ message: string }> {}

/** A connection that has said nothing for longer is given up. */
const SILENT_MS = 45_000
const LOOK_EVERY_MS = 10_000
/** Someone who comes back to the page after a longer silence gets a new connection. */
const STALE_MS = 16_000
const AFTER_GOOD_CONNECTION_MS = 300
const FIRST_WAIT_MS = 500
const LONGEST_WAIT_MS = 5000
/** Before anything was shown. After that it never gives up. */
const MOST_FAILURES = 6

const readSnapshot = Schema.decodeUnknownOption(ChatSessionSnapshot)
const readSnapshotText = Schema.decodeUnknownOption(Schema.fromJsonString(ChatSessionSnapshot))

export const sessionPath = (sessionId: string, part: 'stream' | 'snapshot'): string =>
  `/api/sessions/${encodeURIComponent(sessionId)}/${part}`

/** Follows a session by the events that the cloud sends, each the whole session, over one connection after another. */
export class FollowedSession {
  readonly #sessionId: string
  readonly #hear: (snapshot: ChatSessionSnapshot) => void
  readonly #ending = new AbortController()
  /** Ends the connection, or the wait for the next one. */
  #attempt = new AbortController()
  #isWaiting = false
  #isFetching = false
  #lastHeardMs = Date.now()
  #shown: ChatSessionSnapshot | null = null
  #failures = 0
  #waitMs = FIRST_WAIT_MS

  constructor(sessionId: string, hear: (snapshot: ChatSessionSnapshot) => void) {
    this.#sessionId = sessionId
    this.#hear = hear
  }

  /** Goes on until it is closed. Rejects when the person may not see the session, or nothing ever came. */
  async run(): Promise<void> {
    const { signal } = this.#ending
    addEventListener('online', () => this.#attempt.abort(), { signal })
    document.addEventListener('visibilitychange', () => document.hidden || this.#comeBack(), { signal })
    const looking = setInterval(() => {
      if (!this.#isWaiting && this.#isSilentFor(SILENT_MS)) this.#attempt.abort()
    }, LOOK_EVERY_MS)
    try {
      while (!signal.aborted) await this.#connect()
    } finally {
      clearInterval(looking)
      this.close()
    }
  }

  close(): void {
    this.#ending.abort()
  }

  async #connect() {
    this.#attempt = new AbortController()
    const isCalledOff = this.#attempt.signal
    const signal = AbortSignal.any([this.#ending.signal, isCalledOff])
    this.#lastHeardMs = Date.now()
    let pauseMs: number
    try {
      pauseMs = (await this.#read(signal)) ? AFTER_GOOD_CONNECTION_MS : this.#nextWait()
    } catch (error) {
      if (signal.aborted) return
      this.#failures++
      const isHopeless = !this.#shown && this.#failures >= MOST_FAILURES
      if (error instanceof SessionStreamError) throw error
      if (isHopeless) throw new SessionStreamError({ message: messageOf(error) })
      pauseMs = this.#nextWait()
    }
    this.#isWaiting = true
    await passed(pauseMs, signal)
    this.#isWaiting = false
  }

  /** Whether the connection has told anything before it ended. */
  async #read(signal: AbortSignal): Promise<boolean> {
    const response = await fetch(sessionPath(this.#sessionId, 'stream'), {
      headers: { accept: 'text/event-stream' },
      cache: 'no-store',
      signal,
    })
    const { body, ok, status } = response
    if (status === 401 || status === 403) throw new SessionStreamError({ message: `Stream unauthorized (${status})` })
    if (!ok || !body) throw new Error(`Stream failed (${status})`)
    let hasTold = false
    for await (const text of eventTexts(this.#heard(body))) {
      const snapshot = readSnapshotText(text)
      if (Option.isNone(snapshot)) continue
      hasTold = true
      this.#failures = 0
      this.#waitMs = FIRST_WAIT_MS
      this.#show(snapshot.value)
    }
    return hasTold
  }

  /** Also signs of life without an event count. */
  async *#heard(body: ReadableStream<Uint8Array<ArrayBuffer>>) {
    const reader = body.getReader()
    try {
      for (let part = await reader.read(); !part.done; part = await reader.read()) {
        this.#lastHeardMs = Date.now()
        yield part.value
      }
    } finally {
      reader.releaseLock()
    }
  }

  #show(snapshot: ChatSessionSnapshot) {
    this.#shown = snapshot
    this.#hear(snapshot)
  }

  #nextWait(): number {
    const waitMs = this.#waitMs
    this.#waitMs = Math.min(LONGEST_WAIT_MS, waitMs * 2)
    return waitMs
  }

  #isSilentFor(ms: number): boolean {
    return Date.now() - this.#lastHeardMs > ms
  }

  /** Browsers let hidden pages sleep, and what was sent meanwhile may be lost. */
  #comeBack() {
    if (this.#isWaiting || this.#isSilentFor(STALE_MS)) this.#attempt.abort()
    else void this.#catchUp()
  }

  async #catchUp() {
    if (this.#isFetching) return
    this.#isFetching = true
    const told = await Effect.runPromise(Effect.option(cloudRequest('GET', sessionPath(this.#sessionId, 'snapshot'))))
    this.#isFetching = false
    const snapshot = Option.flatMap(told, readSnapshot)
    if (this.#ending.signal.aborted || Option.isNone(snapshot) || !hasChanged(this.#shown, snapshot.value)) return
    this.#lastHeardMs = Date.now()
    this.#show(snapshot.value)
    this.#attempt.abort()
  }
}

const passed = (ms: number, signal: AbortSignal) =>
  new Promise<void>((resolve) => {
    const end = () => {
      clearTimeout(timer)
      resolve()
    }
    const timer = setTimeout(end, ms)
    if (signal.aborted) end()
    else signal.addEventListener('abort', end, { once: true })
  })

/** Whether a person would see a difference; the rest of two snapshots may differ in what is only counted. */
export const hasChanged = (before: ChatSessionSnapshot | null, after: ChatSessionSnapshot): boolean =>
  before === null || JSON.stringify(seenOf(before)) !== JSON.stringify(seenOf(after))

function seenOf({ messages, pendingPermit, queuedTurns = [], ...session }: ChatSessionSnapshot) {
  const { status, title, projectId = null, teamId = null, phase = null, phaseDetail = null, lastError } = session
  const last = messages.at(-1)
  const step = last?.activity?.at(-1)
  return [
    ...[messages.length, status, title, projectId, teamId, phase, phaseDetail, lastError, pendingPermit?.ticket],
    queuedTurns.map(({ id, updatedAtMs }) => [id, updatedAtMs]),
    last && [
      ...[last.text.length, last.thinking?.length, last.tools?.length, last.mcpElicitations?.length],
      ...[last.mcpApps?.length, last.activity?.length, last.streaming, last.ending],
      ...[last.verification?.verifiedAt, last.verification?.status],
    ],
    step && [step.running, step.text?.length, step.output?.length],
  ]
}
