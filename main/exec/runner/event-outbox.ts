import { randomUUID } from 'node:crypto'
import { appendFile, mkdir, readdir, readFile, stat, truncate } from 'node:fs/promises'
import path from 'node:path'
import { type JsonRecord, numberOf } from '#shared/json/fields.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import { isProcessAlive, isProgramRunning } from '../../base/processes/leftover-process.ts'
import { type PendingRunnerRequest, type RunnerEvent, type RunnerEventKind, runnerProgram } from './protocol.ts'

interface OutboxOptions {
  readonly stateRootDir: string
  readonly runnerId: string
  readonly version: string
  /** Hears of each event at once. */
  readonly onEvent: (event: RunnerEvent) => void
  readonly onError: (error: unknown) => void
}

/** A larger file is emptied as soon as nobody waits for anything in it. */
const keptBytes = 16 * 1024 * 1024

/**
 * All that happens in a runner's sessions, on disk until the program has heard of it. Each runner has a folder; what one
 * leaves behind, a later one takes over.
 */
export class EventOutbox {
  readonly #options: OutboxOptions
  readonly #root: string
  readonly #meta: JsonRecord
  /** Need no second look. */
  readonly #adopted = new Set<string>()
  /** One write after the other, in the order in which things happened. */
  #writes: Promise<void> = Promise.resolve()
  #unwritten: string[] = []
  #ackWrite: Promise<void> | undefined
  #lastSeq = 0
  #ackedSeq = 0

  constructor(options: OutboxOptions) {
    this.#options = options
    this.#root = path.join(options.stateRootDir, 'session-event-outbox')
    const { runnerId, version } = options
    this.#meta = { runnerId, pid: process.pid, version, createdAtMs: Date.now() }
  }

  get ackedSeq(): number {
    return this.#ackedSeq
  }

  async open(): Promise<void> {
    await mkdir(path.join(this.#root, this.#options.runnerId), { recursive: true, mode: 0o700 })
    await this.#writeOwn('meta.json', this.#meta)
    await this.#denyLeftRequests()
    await this.adoptOthers(isRunnerAlive)
  }

  append(kind: RunnerEventKind, sessionId: string, payload: JsonRecord = {}, adopted?: Partial<RunnerEvent>): void {
    this.#lastSeq += 1
    const event: RunnerEvent = {
      seq: this.#lastSeq,
      eventId: adopted?.eventId ?? randomUUID(),
      runnerId: this.#options.runnerId,
      sessionId,
      timestampMs: adopted?.timestampMs ?? Date.now(),
      kind,
      payload,
    }
    if (this.#unwritten.push(`${JSON.stringify(event)}\n`) === 1) void this.write(() => this.#flush())
    this.#options.onEvent(event)
  }

  /** Settles when everything until now is on disk, or can't be. */
  write(task: () => Promise<unknown>): Promise<void> {
    this.#writes = this.#writes.then(task).then(() => {}, this.#options.onError)
    return this.#writes
  }

  /** The program has heard of all events up to this one. */
  async acknowledge(seq: number): Promise<void> {
    if (!(seq > this.#ackedSeq)) return
    this.#ackedSeq = seq
    this.#ackWrite ??= this.write(async () => {
      this.#ackWrite = undefined
      await this.#writeOwn('acked.json', { ackedSeq: this.#ackedSeq })
      const isRead = this.#ackedSeq >= this.#lastSeq && this.#unwritten.length === 0
      if (isRead && (await stat(this.#events).catch(() => ({ size: 0 }))).size > keptBytes) await truncate(this.#events)
    })
    await this.#ackWrite
  }

  /** In their order. */
  async unacknowledged(sessionId?: string): Promise<readonly RunnerEvent[]> {
    await this.write(async () => {})
    const events = await readEvents(this.#events, this.#ackedSeq)
    return sessionId === undefined ? events : events.filter((event) => event.sessionId === sessionId)
  }

  savePending(requests: readonly PendingRunnerRequest[]): Promise<void> {
    return this.write(() => this.#writeOwn('pending-requests.json', requests))
  }

  /** Nothing more comes: others may take over what nobody has heard of. */
  close(): Promise<void> {
    return this.write(() => this.#writeOwn('meta.json', { ...this.#meta, drainedAtMs: Date.now() }))
  }

  /** Of runners that have ended. Gives the number of events. */
  async adoptOthers(isAlive: typeof isRunnerAlive = isProcessLeft): Promise<number> {
    let count = 0
    for (const { folder, meta } of await this.#leftFolders()) {
      if (!meta.adoptedByRunnerId && !meta.drainedAtMs && (await isAlive(meta))) continue
      if (this.#adopted.has(folder)) continue // by another call meanwhile
      this.#adopted.add(folder)
      if (meta.adoptedByRunnerId) continue
      const acked = numberOf((await readRecord(path.join(folder, 'acked.json')))?.ackedSeq) ?? 0
      const events = await readEvents(path.join(folder, 'events.ndjson'), acked)
      for (const event of events) this.append(event.kind, event.sessionId, event.payload, event)
      count += events.length
      const adoption = { adoptedByRunnerId: this.#options.runnerId, adoptedAtMs: Date.now() }
      await this.write(() => writeJson(path.join(folder, 'meta.json'), { ...meta, ...adoption }))
    }
    return count
  }

  /** Nobody can answer any more what a dead runner asked. */
  async #denyLeftRequests(): Promise<void> {
    for (const { folder, meta } of await this.#leftFolders()) {
      if (await isRunnerAlive(meta)) continue
      const file = path.join(folder, 'pending-requests.json')
      const requests = (await readJson<readonly PendingRunnerRequest[]>(file)) ?? []
      for (const request of requests) this.append('stale_request_denied', request.sessionId, deniedRequest(request))
      if (requests.length > 0) await this.write(() => writeJson(file, []))
    }
  }

  /** Of other runners, the oldest first. */
  async #leftFolders() {
    const names = await readdir(this.#root)
    const found = names.map(async (name) => {
      const folder = path.join(this.#root, name)
      const isLeft = name !== this.#options.runnerId && !this.#adopted.has(folder)
      return { folder, meta: isLeft ? await readRecord(path.join(folder, 'meta.json')) : undefined }
    })
    return (await Promise.all(found))
      .flatMap(({ folder, meta }) => (meta ? [{ folder, meta }] : []))
      .sort((a, b) => (numberOf(a.meta.createdAtMs) ?? 0) - (numberOf(b.meta.createdAtMs) ?? 0))
  }

  async #flush(): Promise<void> {
    const lines = this.#unwritten.join('')
    this.#unwritten = []
    await appendFile(this.#events, lines, { mode: 0o600 })
  }

  get #events(): string {
    return path.join(this.#root, this.#options.runnerId, 'events.ndjson')
  }

  #writeOwn(name: string, content: object): Promise<void> {
    return writeJson(path.join(this.#root, this.#options.runnerId, name), content)
  }
}

export const deniedRequest = ({ requestId, kind }: PendingRunnerRequest) => ({
  requestId,
  requestKind: kind,
  decision: 'deny',
  reason: 'runner_exited_before_response',
})

export const writeJson = (file: string, content: object): Promise<void> =>
  writeFileAtomic(file, `${JSON.stringify(content, null, 2)}\n`)

/** Since the computer's last start, a stranger may have got its process id. */
const isRunnerAlive = ({ pid }: JsonRecord) => isProgramRunning(numberOf(pid) ?? 0, runnerProgram)
/** For many looks at one that was alive. */
const isProcessLeft = async ({ pid }: JsonRecord) => isProcessAlive(numberOf(pid) ?? 0)

const readRecord = (file: string) => readJson<JsonRecord>(file)

/** For files that only runners write. */
export const readJson = <Content>(file: string): Promise<Content | undefined> =>
  readFile(file, 'utf8').then(parseJson<Content>, () => undefined)

/** Without lines that a crash has cut off. */
async function readEvents(file: string, after: number): Promise<readonly RunnerEvent[]> {
  const lines = (await readFile(file, 'utf8').catch(() => '')).split('\n')
  return lines.flatMap((line) => {
    const event = parseJson<RunnerEvent>(line)
    return event && event.seq > after ? [event] : []
  })
}

function parseJson<Content>(text: string): Content | undefined {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
