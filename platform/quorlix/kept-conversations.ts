import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { LlamaContextSequence, Token } from 'node-llama-cpp'
import type { Conversation } from './chat-request.ts'
import { roomIn, SavedOpenings, type SavedOpeningsOptions, WORTHWHILE_TOKENS } from './saved-openings.ts'
import { commonBeginning } from './slots.ts'

const KEPT_CONVERSATIONS = 3
/** A shorter one is soon read again, and would take the place of a long one. */
const KEPT_TOKENS = 512
const KEPT_MS = 7 * 24 * 60 * 60_000
/** Ten thousand tokens can take 1 GB, so less than 10 GB free are left alone, but for what is small. */
const NEEDED_ROOM_BYTES = 1e9
const SMALL_BYTES = 10e6

type Messages = Conversation['messages']

interface Held {
  /** How the conversation's next prompt will begin. */
  readonly next: () => Token[]
  /** Its last two messages. One alone may be "Done." in many. */
  readonly end: string | undefined
}

/**
 * Conversations that may go on. One that has to leave its slot waits on disk, until its person goes on with it or leaves:
 * then somebody deletes the folder, and what the slots hold of it is never written.
 */
export class KeptConversations {
  readonly #options: SavedOpeningsOptions
  readonly #openings: SavedOpenings | null
  readonly #held = new Map<LlamaContextSequence, Held>()
  #saved: SavedOpenings | null = null
  #lastLook: Promise<SavedOpenings | null> = Promise.resolve(null)

  private constructor(options: SavedOpeningsOptions, openings: SavedOpenings | null) {
    this.#options = options
    this.#openings = openings
  }

  /** What `openings` have is read from there. */
  static async open(folder: string, engine: unknown, openings: SavedOpenings | null): Promise<KeptConversations> {
    const kept = new KeptConversations({ folder, engine, limit: KEPT_CONVERSATIONS, maxAgeMs: KEPT_MS }, openings)
    await kept.noticeLeaving()
    return kept
  }

  /**
   * Asked before anything is read, so that whoever comes next gets a folder of their own. Gives the folder of who asks: two
   * that look at the same time would each open one, and what the first of them reads would count as its predecessor's.
   */
  noticeLeaving(): Promise<SavedOpenings | null> {
    this.#lastLook = this.#lastLook.then(() => this.#lookForFolder())
    return this.#lastLook
  }

  async #lookForFolder(): Promise<SavedOpenings | null> {
    if (!(await this.#isThere())) {
      this.#held.clear()
      this.#saved = await SavedOpenings.open(this.#options)
    }
    return this.#saved
  }

  /**
   * Says what a slot holds: a conversation whose next prompt will begin with these tokens. Its person may have left while
   * it was read, and then `folder` is no longer that of whoever is here.
   */
  hold(slot: LlamaContextSequence, next: () => Token[], messages: Messages, folder: SavedOpenings | null): void {
    if (folder === this.#saved) this.#held.set(slot, { next, end: pairsOf(messages).at(-1) })
  }

  /** Somebody may go on with what is in this slot. */
  isIn(slot: LlamaContextSequence): boolean {
    return this.#held.has(slot)
  }

  /** Before a slot gets another prompt. A conversation that goes on in it, even shortened, needs its old state no more. */
  async makeRoom(slot: LlamaContextSequence, tokens: Token[], messages: Messages): Promise<void> {
    const held = this.#held.get(slot)
    if (!held || slot.nextTokenIndex - commonBeginning(slot, tokens) < WORTHWHILE_TOKENS) return
    this.#held.delete(slot)
    // Another one may have ended with the same words, but it has a state of its own, which must outlive what is saved now.
    const hasOwn = ((await this.#saved?.lengthOf(tokens)) ?? 0) > 0
    if (hasOwn || !pairsOf(messages).includes(held.end)) await this.#save(slot, held)
  }

  async load(slot: LlamaContextSequence, tokens: Token[]): Promise<void> {
    const file = await this.#saved?.load(slot, tokens)
    // Two conversations at work change places with each request, and what goes within seconds doesn't wear out the disk.
    if (file) await rm(file, { force: true })
  }

  /** When the server ends. */
  async saveAll(slots: readonly LlamaContextSequence[]): Promise<void> {
    for (const slot of slots) {
      const held = this.#held.get(slot)
      if (held) await this.#save(slot, held)
    }
  }

  async #save(slot: LlamaContextSequence, held: Held): Promise<void> {
    try {
      if (await this.#isThere()) await this.#write(slot, held)
    } catch (error) {
      console.error(`A conversation could not be kept: ${(error as Error).message}`)
    }
  }

  async #write(slot: LlamaContextSequence, held: Held): Promise<void> {
    const next = held.next()
    // Such a model couldn't go back to what the next prompt shares when the file is loaded.
    if (slot.needsCheckpoints) await slot.adaptStateToTokens(next, false)
    const shared = commonBeginning(slot, next)
    const elsewhere = (await this.#openings?.lengthOf(next)) ?? 0
    if (shared - elsewhere < KEPT_TOKENS) return
    if (await this.#hasSpace(slot.context.stateSize)) await this.#saved?.save(slot, shared)
  }

  /** Forgets the oldest ones for it. */
  async #hasSpace(bytes: number): Promise<boolean> {
    const { folder } = this.#options
    const all = await roomIn(folder)
    const files = await Promise.all(
      (await readdir(folder)).map(async (name) => {
        const file = join(folder, name)
        const { size, mtimeMs } = await stat(file)
        return { file, size, mtimeMs }
      }),
    )
    let room = all - bytes
    if (room < 0 || (all < NEEDED_ROOM_BYTES && bytes > SMALL_BYTES)) return false
    for (const { file, size } of files.sort((a, b) => b.mtimeMs - a.mtimeMs)) {
      room -= size
      if (room < 0) await rm(file, { force: true })
    }
    return true
  }

  async #isThere(): Promise<boolean> {
    return this.#saved !== null && (await stat(this.#options.folder).catch(() => null)) !== null
  }
}

/** Each two messages that follow each other, as a text. */
function pairsOf(messages: Messages): (string | undefined)[] {
  const texts = messages.map(({ role, content, tool_calls }) =>
    JSON.stringify([role, String(content).trim(), tool_calls]),
  )
  return texts.slice(1).map((text, at) => texts[at] + text)
}
