import { join } from 'node:path'
import type { LlamaContextSequence, Token } from 'node-llama-cpp'
import { KeptConversations } from './kept-conversations.ts'
import { SavedOpenings } from './saved-openings.ts'

export interface ReadingOptions {
  /** Only so far, if not to the end. */
  readonly end?: number
  /** After so many tokens it tells how far it is, and can be stopped. */
  readonly piece: number
  /** Here an opening ends that other conversations may share. */
  readonly opening?: number
}

/** Lets slots read prompts. What they have read before comes from memory or from disk. */
export class PromptReader {
  /** Null when nothing is kept on disk. */
  readonly openings: SavedOpenings | null
  readonly conversations: KeptConversations | null

  constructor(openings: SavedOpenings | null, conversations: KeptConversations | null) {
    this.openings = openings
    this.conversations = conversations
  }

  /** `engine` is all that a saved state depends on besides its text. */
  static async open(cache: string | undefined, limit: number, engine: unknown): Promise<PromptReader> {
    if (!cache || limit === 0) return new PromptReader(null, null)
    const openings = await SavedOpenings.open({ folder: join(cache, 'openings'), limit, engine })
    return new PromptReader(openings, await KeptConversations.open(join(cache, 'conversations'), engine, openings))
  }

  /**
   * Evaluates what a slot doesn't hold yet, and yields how many tokens it holds: at first and after each piece. It may hold
   * more than up to the end that is asked for, but only of these tokens.
   */
  async *read(slot: LlamaContextSequence, tokens: Token[], options: ReadingOptions): AsyncGenerator<number> {
    const { end = tokens.length, opening = 0, piece } = options
    await slot.adaptStateToTokens(tokens.slice(0, end), false)
    await this.conversations?.load(slot, tokens)
    await this.openings?.load(slot, tokens)
    yield slot.nextTokenIndex
    while (slot.nextTokenIndex < end) {
      const start = slot.nextTokenIndex
      const stop = start < opening ? opening : end
      await slot.evaluateWithoutGeneratingNewTokens(tokens.slice(start, Math.min(start + piece, stop)))
      if (slot.nextTokenIndex === opening) await this.openings?.save(slot)
      yield slot.nextTokenIndex
    }
    await slot.takeCheckpoint()
  }
}
