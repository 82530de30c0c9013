import { messageOf } from '#shared/text/message-of.ts'
import type { PromptAttachment } from '../../engine/turns/attachments.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { type ReadPdf, readDocuments } from './read-documents.ts'
import type { Prompt } from './read-prompt.ts'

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
    if (queue.isSending || engine.isTurnActive(conversationId || undefined)) return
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
      const { text, attachments } = await readDocuments(prompt, this.#readPdf)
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
