import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { PromptAttachment } from '../../engine/turns/attachments.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { type ReadPdf, readDocuments } from './read-documents.ts'
import type { Prompt } from './read-prompt.ts'
import { readReferencedChats } from './read-referenced-chats.ts'

interface Queue {
  /** The first one that isn't done is at work. */
  readonly prompts: Prompt[]
  /** The engine has it and will tell how its turn ends. */
  isSending: boolean
}

/**
 * Hands prompts to the engine, those of a conversation one after the other: a document takes its time to read, and what
 * was said after it must not arrive first.
 */
export class PromptIntake {
  readonly #getRuntime: () => DesktopRuntime
  readonly #readPdf: ReadPdf
  readonly #queues = new Map<string, Queue>()
  readonly #held = new Map<string, Promise<void>>()

  constructor(getRuntime: () => DesktopRuntime, readPdf: ReadPdf) {
    this.#getRuntime = getRuntime
    this.#readPdf = readPdf
  }

  send(prompt: Prompt): void {
    const conversationId = this.#conversationOf(prompt.conversationId)
    const queue = this.#queues.get(conversationId)
    if (queue) queue.prompts.push(prompt)
    else void this.#work(conversationId, { prompts: [prompt], isSending: false })
  }

  /** What is said in a conversation waits until the returned function is called. */
  hold(conversationId: string): () => void {
    const { promise, resolve } = Promise.withResolvers<void>()
    this.#held.set(conversationId, promise)
    return () => {
      this.#held.delete(conversationId)
      resolve()
    }
  }

  /** Drops what the engine doesn't have yet, by default of the shown conversation. */
  cancel(conversationId = ''): void {
    this.#drop(this.#conversationOf(conversationId))
  }

  cancelAll(): void {
    for (const conversationId of [...this.#queues.keys()]) this.#drop(conversationId)
  }

  #conversationOf(id: string): string {
    return id.trim() || this.#getRuntime().engine.getActiveConversationId()
  }

  #drop(conversationId: string) {
    const queue = this.#queues.get(conversationId)
    if (!queue) return
    this.#queues.delete(conversationId)
    const { engine } = this.#getRuntime()
    // Pages wait for one end, and a turn that runs has its own.
    const hasOwnEnd = queue.isSending || this.#held.has(conversationId)
    if (hasOwnEnd || engine.isTurnActive(conversationId || undefined)) return
    engine.emitEngineEvent({
      kind: 'ended',
      ending: 'interrupted',
      text: '',
      ...(conversationId && { conversationId }),
    })
  }

  async #work(conversationId: string, queue: Queue) {
    const isDropped = () => this.#queues.get(conversationId) !== queue
    this.#queues.set(conversationId, queue)
    for (const prompt of queue.prompts) {
      const { text: written, attachments } = await readDocuments(prompt, this.#readPdf)
      const text = await readReferencedChats(this.#getRuntime(), written, conversationId).catch((error) => {
        logNonFatalError('desktop/prompts', error, 'read-referenced-chats')
        return written
      })
      await this.#held.get(conversationId)
      if (isDropped()) return
      queue.isSending = true
      await this.#hand({ ...prompt, conversationId, text }, attachments)
      if (isDropped()) return
      queue.isSending = false
    }
    this.#queues.delete(conversationId)
  }

  async #hand(prompt: Prompt, attachments: readonly PromptAttachment[]) {
    const { engine, windowBus } = this.#getRuntime()
    const { bypassFastPath, conversationId, model, recall, steers, text, turnId } = prompt
    const options = { conversationId, model, attachments, recall, bypassFastPath, turnId }
    try {
      await (steers ? engine.steer(text, options) : engine.sendPrompt(text, options))
    } catch (error) {
      const message = messageOf(error)
      const conversation = conversationId ? { conversationId } : {}
      // The turn that it was said into goes on without it. When that has ended, pages wait for this one's end.
      if (engine.isTurnActive(conversationId || undefined))
        windowBus.pushEventToWeb({ kind: 'error', message, ...conversation })
      else engine.emitEngineEvent({ kind: 'ended', ending: 'error', text: message, ...conversation })
    }
  }
}
