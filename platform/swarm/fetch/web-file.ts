import { elapsed, type Pace } from '../pace.ts'

export interface WebFileOptions {
  readonly pace: Pace
  /** Sent along, but only to the address that it belongs to. */
  readonly token?: { readonly origin: string; readonly value: string }
  readonly onBytes?: (bytes: number) => void
}

/** A failure that asking again doesn't mend. */
export class WebFileError extends Error {}

/** What is already here can't be the beginning of the file. */
export class ShorterFileError extends WebFileError {}

/** The server doesn't answer, or not any more. It may come back. */
export class SilentServerError extends WebFileError {}

/** Passing failures in a row that are put up with, and the waiting times between, which double. */
const RETRIES = 5
const RETRY_MS = 500
const LONGEST_RETRY_MS = 20_000
/** So long a server that has told the file's length is waited for. A line may be away for a while at night. */
const PATIENCE_MS = 15 * 60_000
/** After the computer has slept, a connection may be dead without a sign. A new one costs little. */
const SILENCE_MS = 30_000
/** Longest time that a server may ask to be left alone. */
const MOST_WAIT_MS = 60_000
/** Reading on over so many bytes is quicker than another request. */
const SKIPPED_BYTES = 1_048_576

/** A file on a web server, read from any place. An answer is kept open, so that reading on costs no new request. */
export class WebFile {
  readonly url: string
  /** Length of the file, once a server has told it. */
  total: number | undefined
  /** False while somebody else could give the file instead. */
  isPatient = true
  readonly #options: WebFileOptions
  #answer: Answer | undefined
  /** Some servers always send the whole file. Unknown until a part was asked for. */
  #knowsRanges: boolean | undefined
  #mayBeAnother = false

  /** Sent along. A redirect to another host leaves it out. */
  readonly #authorization: string | undefined

  constructor(address: string, options: WebFileOptions) {
    const url = new URL(address)
    const { origin, password, username } = url
    const { token } = options
    if (username || password) {
      const login = [username, password].map(decodeURIComponent).join(':')
      this.#authorization = `Basic ${Buffer.from(login).toString('base64')}`
      // Requests take none in the address, and errors name it.
      url.username = ''
      url.password = ''
    } else if (token?.origin === origin) this.#authorization = `Bearer ${token.value}`
    this.url = url.href
    this.#options = options
  }

  /** Gives fewer bytes than asked only where the file ends. */
  async read(start: number, length: number, signal: AbortSignal): Promise<Buffer> {
    const bytes = Buffer.allocUnsafe(length)
    let filled = 0
    let answeredAt = performance.now()
    for (let failures = 0; filled < length; ) {
      signal.throwIfAborted()
      try {
        const chunk = await this.#next(start + filled, length - filled, signal)
        if (!chunk) break
        chunk.copy(bytes, filled)
        filled += chunk.length
        failures = 0
        this.#options.onBytes?.(chunk.length)
        await this.#options.pace.spend(chunk.length, signal)
        answeredAt = performance.now()
      } catch (error) {
        this.close()
        signal.throwIfAborted()
        failures++
        if (error instanceof WebFileError) throw error
        const isWaitedFor = this.isPatient && this.total !== undefined && performance.now() - answeredAt < PATIENCE_MS
        if (failures > RETRIES && !isWaitedFor) {
          throw new SilentServerError(`The download from ${hostOf(this.url)} failed: ${reasonOf(error)}`)
        }
        const asked = error instanceof BusyError ? error.waitMs : 0
        await elapsed(Math.max(asked, Math.min(LONGEST_RETRY_MS, RETRY_MS * 2 ** (failures - 1))), [signal])
      }
    }
    return bytes.subarray(0, filled)
  }

  /**
   * Whether what ends with these bytes at `end` is the beginning of the file that is there now: it may have been replaced
   * while nobody read it. Reading goes on behind them without a new request.
   */
  async continues(last: Buffer, end: number, signal: AbortSignal): Promise<boolean> {
    this.close()
    this.#mayBeAnother = true
    const there = await this.read(end - last.length, last.length, signal)
    if (there.length === last.length || this.#knowsRanges) return there.equals(last)
    throw new WebFileError(`${hostOf(this.url)} sends less than what is already here, perhaps not the file.`)
  }

  close(): void {
    this.#answer?.end.abort()
    this.#answer = undefined
  }

  async #next(start: number, most: number, signal: AbortSignal): Promise<Buffer | undefined> {
    if (start === this.total) return
    const gap = start - (this.#answer?.position ?? Number.POSITIVE_INFINITY)
    if (gap < 0 || (gap > SKIPPED_BYTES && this.#knowsRanges !== false)) this.close()
    this.#answer ??= await this.#ask(start, signal)
    const answer = this.#answer
    if (!answer) return
    for (;;) {
      if (answer.rest.length === 0) {
        const silence = setTimeout(() => answer.end.abort(new Error('the server is silent.')), SILENCE_MS)
        const next = endingWith(signal, answer.end, () => answer.body.next())
        const { done, value } = await next.finally(() => clearTimeout(silence))
        if (done) {
          this.close()
          this.total ??= answer.position
          if (answer.position < this.total) throw new Error('the server has hung up.')
          return
        }
        answer.rest = Buffer.from(value.buffer, value.byteOffset, value.length)
      }
      const skipped = Math.min(answer.rest.length, start - answer.position)
      const taken = answer.rest.subarray(skipped, skipped + most)
      answer.position += skipped + taken.length
      answer.rest = answer.rest.subarray(skipped + taken.length)
      if (taken.length > 0) return taken
    }
  }

  async #ask(start: number, signal: AbortSignal): Promise<Answer | undefined> {
    const headers = new Headers({ 'accept-encoding': 'identity' })
    if (start > 0) headers.set('range', `bytes=${start}-`)
    if (this.#authorization) headers.set('authorization', this.#authorization)
    const end = new AbortController()
    const response = await endingWith(signal, end, () => fetch(this.url, { headers, signal: end.signal }))
    const { status, body } = response
    const range = /^bytes (\d+)-\d+\/(\d+)$/.exec(response.headers.get('content-range') ?? '')
    const host = hostOf(this.url)
    if (start > 0 && [200, 206, 416].includes(status)) this.#knowsRanges = status !== 200
    if (status !== 200 && status !== 206) {
      end.abort()
      if (status === 416) {
        const total = /\/(\d+)$/.exec(response.headers.get('content-range') ?? '')
        if (Number(total?.[1] ?? start) === start) return
        throw new ShorterFileError(`The file at ${host} is shorter than what is already here.`)
      }
      if (status === 401 || status === 403) {
        throw new WebFileError(`Access denied by ${host} (HTTP ${status}). The file may need a Hugging Face token.`)
      }
      if (status === 429 || status >= 500) throw new BusyError(status, response.headers.get('retry-after'))
      throw new WebFileError(`${host} doesn't give the file (HTTP ${status}).`)
    }
    const total = status === 206 ? range?.[2] : response.headers.get('content-length')
    if (total) this.#learnTotal(Number(total))
    if (!body) return
    const position = status === 206 ? Number(range?.[1] ?? start) : 0
    if (position > start) throw new WebFileError(`${host} sends another part of the file than asked.`)
    return { position, end, body: body[Symbol.asyncIterator](), rest: Buffer.alloc(0) }
  }

  #learnTotal(total: number) {
    if (this.total !== undefined && this.total !== total && !this.#mayBeAnother) {
      throw new WebFileError(`The file at ${hostOf(this.url)} has changed while it was fetched.`)
    }
    this.total = total
    this.#mayBeAnother = false
  }
}

interface Answer {
  /** Where in the file the next bytes belong. */
  position: number
  readonly end: AbortController
  readonly body: AsyncIterator<Uint8Array>
  /** Received, but not asked for yet. */
  rest: Buffer
}

class BusyError extends Error {
  readonly waitMs: number

  constructor(status: number, retryAfter: string | null) {
    super(`the server is busy (HTTP ${status}).`)
    this.waitMs = Math.min(MOST_WAIT_MS, Number(retryAfter) * 1000 || 0)
  }
}

/** The answer outlives the one who asked first, so it hears of a signal only while somebody waits for it. */
async function endingWith<T>(signal: AbortSignal, end: AbortController, task: () => Promise<T>): Promise<T> {
  const stop = () => end.abort(signal.reason)
  signal.addEventListener('abort', stop, { once: true })
  try {
    return await task()
  } finally {
    signal.removeEventListener('abort', stop)
  }
}

/** What `fetch` says itself is only that it failed. */
const reasonOf = (error: unknown) => (((error as Error).cause as Error | undefined) ?? (error as Error)).message

const hostOf = (url: string) => new URL(url).host
