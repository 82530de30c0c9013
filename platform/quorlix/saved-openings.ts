import { createHash } from 'node:crypto'
import { chmod, mkdir, readdir, rename, rm, stat, statfs, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import type { LlamaContextSequence, Token } from 'node-llama-cpp'

/** For fewer tokens a file costs more time than it saves. */
export const WORTHWHILE_TOKENS = 100

/** A disk that was full to the last byte, even for a moment, would take nobody's work any more. */
const SHARE_OF_FREE_SPACE = 0.1

/** What a server that was killed while writing leaves behind. */
const ABANDONED_MS = 60 * 60_000

export interface SavedOpeningsOptions {
  readonly folder: string
  /** So many files are kept, the latest ones. */
  readonly limit: number
  readonly maxAgeMs?: number
  /** All that a file depends on besides its tokens: a foreign state can bring the whole server down. */
  readonly engine: unknown
}

/**
 * Keeps on disk what the model has made of the beginnings of prompts, since a slot loses them with time and all slots do
 * when the server ends. The files hold text in the clear, so their folder belongs to the user alone.
 */
export class SavedOpenings {
  readonly folder: string
  readonly #options: SavedOpeningsOptions
  readonly #engine: string

  private constructor(options: SavedOpeningsOptions) {
    this.folder = options.folder
    this.#options = options
    this.#engine = JSON.stringify(options.engine)
  }

  /** Null when the folder can't be used: then everything is read anew. */
  static async open(options: SavedOpeningsOptions): Promise<SavedOpenings | null> {
    const { folder } = options
    try {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      await chmod(folder, 0o700) // it may be older
    } catch (error) {
      console.error(`What the model has read can't be kept in ${folder}: ${(error as Error).message}`)
      return null
    }
    const openings = new SavedOpenings(options)
    await openings.#removeOld().catch((error) => console.error(`Old files stay in ${folder}: ${error.message}`))
    return openings
  }

  /** How many of these tokens the longest saved beginning has, which counts as used. */
  async lengthOf(tokens: Token[]): Promise<number> {
    const name = await this.#find(tokens)
    if (name) await touch(join(this.folder, name))
    return lengthIn(name ?? '0')
  }

  /** Gives the slot the longest saved beginning of these tokens, unless it holds about as much by itself: then no file. */
  async load(slot: LlamaContextSequence, tokens: Token[]): Promise<string | undefined> {
    const name = await this.#find(tokens)
    if (!name || lengthIn(name) < slot.nextTokenIndex + WORTHWHILE_TOKENS) return
    const file = join(this.folder, name)
    try {
      await slot.clearHistory() // else a file that can't be read would leave old state under a slot that counts as empty
      await slot.loadStateFromFile(file, { acceptRisk: true })
      // It may hold more than its name says.
      await slot.adaptStateToTokens(tokens, false)
      await slot.takeCheckpoint()
      await touch(file)
      return file
    } catch (error) {
      console.error(`${file} can't be used: ${(error as Error).message}`)
      await slot.clearHistory()
      await rm(file, { force: true })
      return
    }
  }

  /**
   * Saves what the slot holds, and forgets what was used least lately. It will be found by so many of its tokens: what
   * stands behind them helps if the prompt goes on like that.
   */
  async save(slot: LlamaContextSequence, length = slot.nextTokenIndex): Promise<void> {
    if (length < WORTHWHILE_TOKENS) return
    const name = this.#nameOf(slot.contextTokens.slice(0, length))
    const unfinished = join(this.folder, `.tmp-${process.pid}-${name}`)
    try {
      if ((await readdir(this.folder)).includes(name)) return
      if (slot.context.stateSize > (await roomIn(this.folder))) return
      await slot.saveStateToFile(unfinished)
      await rename(unfinished, join(this.folder, name))
      await this.#removeOld()
    } catch (error) {
      console.error(`What the model has read could not be kept: ${(error as Error).message}`)
      await rm(unfinished, { force: true }).catch(() => {}) // the same trouble
    }
  }

  async #find(tokens: Token[]): Promise<string | undefined> {
    const names = (await readdir(this.folder).catch(() => [])).filter((name) => !name.startsWith('.'))
    return names
      .filter((name) => lengthIn(name) <= tokens.length)
      .sort((a, b) => lengthIn(b) - lengthIn(a))
      .find((name) => name === this.#nameOf(tokens.slice(0, lengthIn(name))))
  }

  #nameOf(tokens: Token[]): string {
    const hash = createHash('sha256').update(this.#engine).update(Int32Array.from(tokens))
    return `${tokens.length}-${hash.digest('hex')}`
  }

  async #removeOld(): Promise<void> {
    const { limit, maxAgeMs = Number.POSITIVE_INFINITY } = this.#options
    const files = await Promise.all(
      (await readdir(this.folder)).map(async (name) => {
        const file = join(this.folder, name)
        // A clock that was wrong for a while leaves files from the future.
        const age = Math.abs(Date.now() - (await stat(file)).mtimeMs)
        return { file, isUnfinished: name.startsWith('.'), age }
      }),
    )
    const finished = files.filter(({ isUnfinished }) => !isUnfinished).sort((a, b) => a.age - b.age)
    const old = [
      ...files.filter(({ isUnfinished, age }) => isUnfinished && age > ABANDONED_MS),
      ...finished.filter(({ age }, at) => at >= limit || age > maxAgeMs),
    ]
    for (const { file } of old) await rm(file, { force: true })
  }
}

/** In bytes, for all that is kept there. */
export async function roomIn(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder)
  return bavail * bsize * SHARE_OF_FREE_SPACE
}

const touch = (file: string) => utimes(file, new Date(), new Date()).catch(() => {}) // it may just have gone

/** A name begins with the number of its tokens. */
const lengthIn = (name: string) => Number.parseInt(name, 10)
