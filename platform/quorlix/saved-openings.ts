import { createHash } from 'node:crypto'
import { chmod, mkdir, readdir, rename, rm, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import type { LlamaContextSequence, Token } from 'node-llama-cpp'

/** For fewer tokens a file costs more time than it saves. */
const WORTHWHILE_TOKENS = 256

/** What a server that was killed while writing leaves behind. */
const ABANDONED_MS = 60 * 60_000

/**
 * Keeps on disk what the model has made of the beginnings of conversations, since a slot loses them with time and all slots
 * do when the server ends. The files hold text in the clear, so their folder belongs to the user alone.
 */
export class SavedOpenings {
  readonly #folder: string
  readonly #limit: number
  /** All that a file depends on besides its tokens: a foreign state can bring the whole server down. */
  readonly #engine: string

  private constructor(folder: string, limit: number, engine: string) {
    this.#folder = folder
    this.#limit = limit
    this.#engine = engine
  }

  /** Null when the folder can't be used: then every beginning is read anew. */
  static async open(cache: string, limit: number, engine: unknown): Promise<SavedOpenings | null> {
    const folder = join(cache, 'openings')
    try {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      await chmod(folder, 0o700) // it may be older
      return new SavedOpenings(folder, limit, JSON.stringify(engine))
    } catch (error) {
      console.error(`What the model has read can't be kept in ${folder}: ${(error as Error).message}`)
      return null
    }
  }

  async has(tokens: Token[]): Promise<boolean> {
    return (await this.#find(tokens)) === this.#nameOf(tokens)
  }

  /** Gives the slot the longest saved beginning of these tokens, unless it holds about as much by itself. */
  async load(slot: LlamaContextSequence, tokens: Token[]): Promise<void> {
    const name = await this.#find(tokens)
    if (!name || lengthIn(name) < slot.nextTokenIndex + WORTHWHILE_TOKENS) return
    const file = join(this.#folder, name)
    try {
      await slot.clearHistory() // else a file that can't be read would leave old state under a slot that counts as empty
      await slot.loadStateFromFile(file, { acceptRisk: true })
      await slot.takeCheckpoint()
      await utimes(file, new Date(), new Date())
    } catch (error) {
      console.error(`${file} can't be used: ${(error as Error).message}`)
      await slot.clearHistory()
      await rm(file, { force: true })
    }
  }

  /** Saves what the slot holds, and forgets what was used least lately. */
  async save(slot: LlamaContextSequence): Promise<void> {
    const tokens = slot.contextTokens
    if (tokens.length < WORTHWHILE_TOKENS) return
    const name = this.#nameOf(tokens)
    const unfinished = join(this.#folder, `.tmp-${process.pid}-${name}`)
    try {
      if ((await readdir(this.#folder)).includes(name)) return
      await slot.saveStateToFile(unfinished)
      await rename(unfinished, join(this.#folder, name))
      await this.#removeOld()
    } catch (error) {
      console.error(`What the model has read could not be kept: ${(error as Error).message}`)
      await rm(unfinished, { force: true }).catch(() => {}) // the same trouble
    }
  }

  async #find(tokens: Token[]): Promise<string | undefined> {
    const names = (await readdir(this.#folder).catch(() => [])).filter((name) => !name.startsWith('.'))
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
    const files = await Promise.all(
      (await readdir(this.#folder)).map(async (name) => {
        const file = join(this.#folder, name)
        return { file, isUnfinished: name.startsWith('.'), time: (await stat(file)).mtimeMs }
      }),
    )
    const abandoned = files.filter(({ isUnfinished, time }) => isUnfinished && Date.now() - time > ABANDONED_MS)
    const finished = files.filter(({ isUnfinished }) => !isUnfinished).sort((a, b) => b.time - a.time)
    for (const { file } of [...abandoned, ...finished.slice(this.#limit)]) await rm(file, { force: true })
  }
}

/** A name begins with the number of its tokens. */
const lengthIn = (name: string) => Number.parseInt(name, 10)
