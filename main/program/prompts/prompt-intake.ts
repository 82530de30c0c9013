import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { personal, untilLeft } from '../../base/person.ts'
import type { SendPromptOptions, UnansweredPrompt } from '../../engine/turns/prompt.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { AttachedPdfs, type ReadPdf } from './attached-pdfs.ts'
import { isRefusal } from './is-refusal.ts'
import { readDocuments } from './read-documents.ts'
import type { Prompt } from './read-prompt.ts'
import { readReferencedChats } from './read-referenced-chats.ts'

interface WaitingPrompt {
  readonly prompt: Prompt
  /** Its id once it is stored, after which nothing can lose it. Null when it can't be. */
  readonly accepted: Promise<string | null>
  /** The same id, as long as the prompt stands in no transcript. */
  waitsAs: string | null
  readonly saidAt: number
  /** The engine has it and will tell how its turn ends. */
  isSending: boolean
  /** The person has stopped it before. */
  isDropped: boolean
  /** Whoever has said it. When they are back, the engine has it in its chat, unanswered. */
  readonly left: AbortSignal
}

export interface StoredPrompt {
  readonly id: string
  readonly prompt: Prompt
  readonly saidAt: number
  /** Nobody will answer it. */
  readonly isDropped: boolean
}

/**
 * Hands prompts to the engine, those of a conversation one after the other: a document takes its time to read, and what
 * was said after it must not arrive first.
 */
export class PromptIntake {
  readonly #getRuntime: () => DesktopRuntime
  readonly pdfs: AttachedPdfs
  /** The first one of each conversation is at work. */
  readonly #queues = personal(() => new Map<string, WaitingPrompt[]>())
  readonly #held = new Map<string, Promise<void>>()
  /** The conversation that begins with what was said in the new chat which the window shows; "" before. */
  #begun = ''

  constructor(getRuntime: () => DesktopRuntime, readPdf: ReadPdf) {
    this.#getRuntime = getRuntime
    this.pdfs = new AttachedPdfs(readPdf)
  }

  /** `acknowledge` hears whether it is stored, before anything else happens to it. */
  send(said: Prompt, acknowledge: (accepted: boolean) => void): void {
    const { chatStates, engine } = this.#getRuntime()
    const conversationId = this.#conversationOf(said.conversationId)
    const prompt = { ...said, conversationId }
    if (!said.isBehind && !engine.getActiveConversationId()) this.#begun = conversationId
    const left = untilLeft()
    const accepted = this.#accept(prompt).then((id) => {
      waiting.waitsAs = id
      acknowledge(id !== null)
      if (id && !left.aborted) {
        this.#show(conversationId)
        if (!waiting.isDropped) chatStates.begin(conversationId)
      }
      return id
    })
    const waiting: WaitingPrompt = {
      prompt,
      accepted,
      waitsAs: null,
      saidAt: Date.now(),
      isSending: false,
      isDropped: false,
      left,
    }
    const queue = this.#queues().get(conversationId)
    if (queue) queue.push(waiting)
    else void this.#work(conversationId, [waiting])
  }

  /** What the new chat has become that the window shows, if anything was said in it. */
  get begun(): string {
    return this.#begun
  }

  /** The window shows this conversation, or another new chat. */
  lookAt(conversationId: string): void {
    if (conversationId !== this.#begun) this.#begun = ''
  }

  /**
   * From now on the window's new chat is this conversation, and a folder that is chosen there belongs to it. Before, the prompt
   * might have been refused, and the chat be a new one still.
   */
  #show(conversationId: string) {
    const { engine } = this.#getRuntime()
    if (conversationId && conversationId === this.#begun && !engine.getActiveConversationId())
      engine.setConversation(conversationId)
  }

  /** What was said, by default in any conversation, and stands in no transcript yet. Oldest first in each. */
  waiting(conversationId?: string): readonly StoredPrompt[] {
    const queues = this.#queues()
    const prompts = conversationId === undefined ? [...queues.values()].flat() : (queues.get(conversationId) ?? [])
    return prompts.flatMap(({ waitsAs: id, ...waiting }) => (id ? { ...waiting, id } : []))
  }

  /** Whether the engine doesn't have all yet that was said in a conversation. */
  isWaiting(conversationId: string): boolean {
    return this.#queues().has(conversationId)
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

  /** Nobody answers what the engine doesn't have yet, by default of the shown conversation. */
  cancel(conversationId = ''): void {
    this.#drop(this.#conversationOf(conversationId))
  }

  /** A prompt that the last run of the program has stored and didn't come to send. */
  readLeftPrompt = async (stored: string): Promise<UnansweredPrompt> => {
    const prompt = JSON.parse(stored) as Prompt
    return { ...prompt, ...(await readDocuments(prompt, this.pdfs)) }
  }

  #conversationOf(id: string): string {
    return id.trim() || this.#getRuntime().engine.getActiveConversationId()
  }

  async #accept(prompt: Prompt): Promise<string | null> {
    const { engine, folderHearing, windowBus } = this.#getRuntime()
    const left = untilLeft()
    try {
      await folderHearing(prompt.conversationId)
      return left.aborted ? null : await engine.acceptPrompt(prompt)
    } catch (error) {
      if (!left.aborted)
        windowBus.pushEventToWeb({ kind: 'error', message: messageOf(error), ...ofConversation(prompt) })
      return null
    }
  }

  #drop(conversationId: string) {
    const waiting = this.#queues()
      .get(conversationId)
      ?.filter(({ isDropped }) => !isDropped)
    const last = waiting?.at(-1)
    if (!last) return
    const { engine } = this.#getRuntime()
    for (const prompt of waiting!) prompt.isDropped = true
    // Pages wait for one end, and a turn that runs has its own.
    if (last.waitsAs && this.#isAtWork(conversationId)) return
    // But to a page an end before the acknowledgement is that of the turn before.
    void last.accepted.then((id) => {
      if (!id || this.#isAtWork(conversationId)) return
      engine.emitEngineEvent({ kind: 'ended', ending: 'interrupted', text: '', ...ofTurn(last.prompt) })
    })
  }

  /** Whether something runs in a conversation, or is about to, of whose end pages will hear. */
  #isAtWork(conversationId: string): boolean {
    const waiting = this.#queues().get(conversationId) ?? []
    return (
      waiting.some(({ isDropped, isSending, waitsAs }) => isSending || (waitsAs && !isDropped)) ||
      this.#held.has(conversationId) ||
      this.#getRuntime().engine.isTurnActive(conversationId || undefined)
    )
  }

  async #work(conversationId: string, queue: WaitingPrompt[]) {
    const queues = this.#queues()
    queues.set(conversationId, queue)
    for (const waiting of queue) {
      try {
        const accepted = await waiting.accepted
        if (accepted) await this.#send(waiting, accepted)
      } catch (error) {
        logNonFatalError('desktop/prompts', error, 'send-prompt') // the next start finds it
      }
      waiting.waitsAs = null
    }
    queues.delete(conversationId)
  }

  async #send(waiting: WaitingPrompt, accepted: string) {
    const { left, prompt } = waiting
    const { conversationId } = prompt
    if (left.aborted) return
    const { engine } = this.#getRuntime()
    const { text: written, attachments } = await readDocuments(prompt, this.pdfs)
    const text = await readReferencedChats(this.#getRuntime(), written, conversationId).catch((error) => {
      logNonFatalError('desktop/prompts', error, 'read-referenced-chats')
      return written
    })
    await this.#held.get(conversationId)
    if (left.aborted) return
    if (waiting.isDropped) return engine.keepPrompt({ ...prompt, text, attachments, accepted })
    waiting.isSending = true
    await this.#hand({ ...prompt, said: prompt.text, text, attachments, accepted, isBehind: true })
    waiting.isSending = false
  }

  async #hand({ steers, text, ...prompt }: Prompt & UnansweredPrompt & Pick<SendPromptOptions, 'said'>) {
    const { engine, windowBus } = this.#getRuntime()
    const left = untilLeft()
    try {
      await (steers ? engine.steer(text, prompt) : engine.sendPrompt(text, prompt))
      if (isRefusal(prompt.said)) await this.#refuse(prompt.conversationId)
    } catch (error) {
      if (left.aborted) return
      const message = messageOf(error)
      // The turn that it was said into goes on without it. When that has ended, pages wait for this one's end.
      if (engine.isTurnActive(prompt.conversationId || undefined))
        windowBus.pushEventToWeb({ kind: 'error', message, ...ofTurn(prompt) })
      else engine.emitEngineEvent({ kind: 'ended', ending: 'error', text: message, ...ofTurn(prompt) })
    }
  }

  /** The cards wait for the same person. So the agent reads the refusals and the words in one request. */
  async #refuse(conversationId: string) {
    const { engine, openRequests } = this.#getRuntime()
    const { permissions, questions } = openRequests.list()
    const isOfChat = (asked: { readonly conversationId?: string }) => asked.conversationId === conversationId
    // It may be the answer to that.
    if (questions.some(isOfChat)) return
    for (const { id, sessionId } of permissions.filter(isOfChat)) {
      if (await engine.replyPermission(id, 'reject', sessionId)) openRequests.resolve(id, 'reject')
    }
  }
}

const ofConversation = ({ conversationId }: { readonly conversationId: string }) =>
  conversationId ? { conversationId } : {}

const ofTurn = ({ turnId, ...prompt }: Pick<Prompt, 'conversationId' | 'turnId'>) => ({
  ...ofConversation(prompt),
  ...(turnId && { turnId }),
})
