import { readFile, stat } from 'node:fs/promises'
import { availableParallelism } from 'node:os'
import { basename } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { LlamaContext, LlamaContextSequence, LlamaModel, Token } from 'node-llama-cpp'
import { AnswerText, type Delta } from './answer-text.ts'
import { type ChatRequest, type Conversation, RequestError, toolNames } from './chat-request.ts'
import { ChatTemplate, templateOf } from './chat-template.ts'
import type { ServerOptions } from './command-line.ts'
import { IdleWork } from './idle-work.ts'
import { loadModel } from './llama.ts'
import { PlainWords, piecesOf } from './plain-words.ts'
import { PromptReader } from './prompt-reader.ts'
import { samplingFor, type UsualSampling, usualSampling } from './sampling.ts'
import { commonBeginning, Slots } from './slots.ts'
import { callTag } from './spoken-text.ts'

export interface Adapter {
  readonly path: string
  readonly scale: number
}

export interface Prompt {
  readonly text: string
  readonly tokens: Token[]
}

export type AnswerEvent =
  | { readonly type: 'waiting' }
  | { readonly type: 'reading'; readonly done: number; readonly cached: number; readonly ms: number }
  | { readonly type: 'text'; readonly delta: Delta }
  | { readonly type: 'end'; readonly reason: 'stop' | 'length'; readonly figures: Figures }

/** What an answer took: numbers of tokens, and milliseconds. */
export interface Figures {
  readonly promptTokens: number
  readonly cachedTokens: number
  readonly answerTokens: number
  readonly thinkingTokens: number
  /** From the request to the first token, waiting included. */
  readonly firstTokenMs: number
  readonly readingMs: number
  readonly writingMs: number
}

/** Between two pieces the server can stop reading and tell how far it is. */
const PIECE_TOKENS = { card: 512, processor: 128 }

/** What is read ahead of the next question. Whoever asks meanwhile waits for the end of a piece. */
const AHEAD_PIECE_TOKENS = 32

/** A question saves its opening for other conversations if that has so many. */
const SAVED_OPENING_TOKENS = 1024

/**
 * The end of a prompt opens the answer, and the next request may write that opening otherwise. Recurrent models can go
 * back only to a checkpoint, so theirs is taken before it.
 */
const OPENING_TOKENS = 16

/** A context that leaves less than this for the first answer is too small for what agents are told. */
const ANSWER_TOKENS = 512

/** Each holds the whole state of a recurrent model, often some 100 MB. */
const CHECKPOINTS = 8

/**
 * To share out the work of a small model can take longer than to do it. One of 100 MB writes 80 tokens a second with two
 * threads and 15 with six; on a busy computer 20, and less than one.
 */
const BYTES_A_THREAD = 64 * 2 ** 20

/**
 * Threads wait for each other at every step, so one whose core is busy elsewhere holds up all: on eight cores, two of them at
 * work for somebody else, eight threads write 1 token a second and six write 24. Alone, six are a seventh slower.
 */
const SHARE_OF_CORES = 3 / 4

/** A model in memory, with the conversations that it has read. */
export class LocalModel {
  readonly name: string
  readonly template: ChatTemplate
  readonly slotCount: number
  /** Smaller than asked for when the model or the memory sets a lower limit. */
  contextSize: number
  adapters: readonly Adapter[] = []
  readonly #model: LlamaModel
  readonly #file: FileLook
  readonly #options: ServerOptions
  readonly #usual: UsualSampling
  readonly #words: PlainWords
  readonly #readingAhead = new IdleWork()
  readonly #prewarms = new IdleWork()
  readonly #ending = new AbortController()
  #context: LlamaContext | undefined
  #slots = Promise.resolve(new Slots([]))
  #reader = new PromptReader(null, null)

  private constructor(model: LlamaModel, file: FileLook, template: ChatTemplate, options: ServerOptions) {
    this.#model = model
    this.#file = file
    this.#options = options
    this.#usual = usualSampling(model.fileInfo.metadata.general)
    this.#words = new PlainWords(marksOf(model))
    this.name = basename(options.modelPath)
    this.template = template
    this.contextSize = options.contextSize
    this.slotCount = options.slots
  }

  static async open(options: ServerOptions, onProgress: (share: number) => void): Promise<LocalModel> {
    const file = await lookAt(options.modelPath)
    const model = await loadModel(options.modelPath, { onLoadProgress: onProgress })
    const { bosString, eosString } = model.tokens
    const tokens = { bos_token: bosString ?? '', eos_token: eosString ?? '' }
    const template = options.chatTemplatePath
      ? new ChatTemplate(await readFile(options.chatTemplatePath, 'utf8'), tokens)
      : templateOf(model.fileInfo.metadata.tokenizer, tokens)
    const local = new LocalModel(model, file, template, options)
    await local.useAdapters(options.loraPath ? [{ path: options.loraPath, scale: 1 }] : [])
    // Until now its complaints were left to the one error that would have ended the start.
    model.llama.logger = (_, message) => console.error(`llama: ${message.trim()}`)
    return local
  }

  get engine() {
    return `quorlix-${this.#model.llama.gpu || 'cpu'}`
  }

  /** Of which kind the model is, as its file says. */
  get architecture() {
    return this.#model.fileInfo.metadata.general.architecture
  }

  get engineBuild() {
    return this.#model.llama.llamaCppRelease.release
  }

  /** Adapters belong to a whole context, so a change costs all evaluated tokens. */
  async useAdapters(adapters: readonly Adapter[]): Promise<void> {
    if (adapters.length > 0) await this.#tryAdapters(adapters)
    await Promise.all([this.#readingAhead.end(), this.#prewarms.end()])
    const present = this.#slots
    const slots = await present
    const isFree = present === this.#slots && slots.areIdle
    if (!isFree) throw new RequestError(409, 'The model is answering. Change its adapters when it has finished.')
    this.#slots = this.#openContext(adapters, slots)
    await this.#slots
  }

  /** Ends all work, and keeps on disk what the conversations would have to read again. */
  async close(): Promise<void> {
    this.#ending.abort()
    await this.#readingAhead.end()
    const slots = await this.#slots
    await this.#reader.conversations?.saveAll(await slots.takeAll())
  }

  prompt(conversation: Conversation): Prompt {
    const text = this.template.render(this.#words.cut(conversation))
    const tokens = this.#tokenize(text)
    if (tokens.length <= this.contextSize - ANSWER_TOKENS) return { text, tokens }
    const count = (tokens: number) => tokens.toLocaleString('en')
    const room = count(this.contextSize)
    const rules = conversation.messages.filter(({ role }) => role === 'system')
    const hello = this.template.render({ ...conversation, messages: [...rules, { role: 'user', content: 'Hello' }] })
    const least = this.#tokenize(hello).length
    if (least > this.contextSize - ANSWER_TOKENS) {
      const details = `It holds ${room} tokens, and their instructions take ${count(least)}. Import one that holds 16,384 or more.`
      throw new RequestError(400, `This model is too small for agents.\n${details}`)
    }
    if (tokens.length < this.contextSize) return { text, tokens }
    const problem = `Too long for this model: it holds ${room} tokens.`
    const details = `With instructions and tools this takes ${count(tokens.length)}. Use a model with a larger context, or begin a new chat.`
    throw new RequestError(400, `${problem}\n${details}`)
  }

  async *answer({ text, tokens }: Prompt, request: ChatRequest, caller: AbortSignal): AsyncGenerator<AnswerEvent> {
    const asked = performance.now()
    const signal = AbortSignal.any([caller, this.#ending.signal])
    signal.throwIfAborted()
    const [folder = null] = await Promise.all([this.#reader.conversations?.noticeLeaving(), this.#readingAhead.end()])
    const slots = await this.#slots
    if (slots.areBusy) yield { type: 'waiting' }
    const slot = await slots.take(tokens, signal)
    const { marks } = this.template
    const answer = new AnswerText({ prompt: text, marks, tools: toolNames(request) }, (piece, before) =>
      this.#model.detokenize(piece, true, before),
    )
    const written: Token[] = []
    let reason: 'stop' | 'length' | undefined
    try {
      const began = performance.now()
      await this.#reader.conversations?.makeRoom(slot, tokens, request.messages)
      const known = Math.min(commonBeginning(slot, tokens), tokens.length - 1)
      const end = Math.max(known, tokens.length - OPENING_TOKENS)
      const piece = this.#pieceTokens
      const opening = this.#sharedOpening(request, tokens, end - known)
      let cached: number | undefined
      for await (const done of this.#reader.read(slot, tokens.slice(0, -1), { end, piece, opening })) {
        signal.throwIfAborted()
        cached ??= done
        if (end - cached > piece) yield { type: 'reading', done, cached, ms: performance.now() - began }
      }

      let thinkingTokens = 0
      let first = 0
      const sampling = samplingFor(request, this.#usual, written)
      for await (const token of slot.evaluate(tokens.slice(slot.nextTokenIndex), sampling)) {
        signal.throwIfAborted()
        first ||= performance.now()
        written.push(token)
        if (answer.isThinking) thinkingTokens++
        for (const delta of answer.add(token)) yield { type: 'text', delta }
        if (answer.hasEnded) break
        if (written.length >= request.maxTokens || slot.nextTokenIndex >= this.contextSize - 1) {
          reason = 'length'
          break
        }
      }
      reason ??= 'stop'
      for (const delta of answer.end(reason === 'length')) yield { type: 'text', delta }
      const ended = performance.now()
      first ||= ended
      yield {
        type: 'end',
        reason,
        figures: {
          promptTokens: tokens.length,
          cachedTokens: cached ?? 0,
          answerTokens: written.length,
          thinkingTokens,
          firstTokenMs: first - asked,
          readingMs: first - began,
          writingMs: ended - first,
        },
      }
    } finally {
      const next = this.#nextOpening(request, tokens, answer, !reason)
      // The next prompt may tell an answer otherwise that was cut off, so what is sure ends before it.
      const sure = reason ? next.tokens : () => this.#opening(request)
      if (!request.isAside) this.#reader.conversations?.hold(slot, sure, next.messages, folder)
      // Who has stopped the reading doesn't want it to go on.
      if (request.isAside || next.hasCall || written.length === 0) slots.release(slot)
      else this.#readingAhead.begin((signal) => this.#readAhead(slots, slot, next.tokens, signal))
    }
  }

  /** How the prompt after this answer will begin, and with which messages. */
  #nextOpening(request: ChatRequest, prompt: Token[], { message }: AnswerText, isStopped: boolean) {
    const [said = '', call] = message.content.split(callTag.start)
    const hasCall = call !== undefined && !isStopped
    // It tells the call in the template's words.
    if (hasCall) return { hasCall, messages: request.messages, tokens: () => prompt.slice(0, -OPENING_TOKENS) }
    // What was stopped in its thoughts isn't told any more.
    const messages = [...request.messages, ...(said.trim() ? [{ ...message, content: said }] : [])]
    let opening: Token[] | undefined
    const tokens = () => {
      opening ??= this.#opening({ ...request, messages })
      return opening
    }
    return { hasCall, messages, tokens }
  }

  /** Many templates leave out thoughts once the person speaks, and then all behind them has to be read again. */
  async #readAhead(slots: Slots, slot: LlamaContextSequence, opening: () => Token[], signal: AbortSignal) {
    const isNeeded = () => !signal.aborted && !slots.isSomeoneWaiting
    try {
      await setImmediate() // The end of the answer goes out first.
      if (!isNeeded()) return
      const tokens = opening()
      if (tokens.length >= this.contextSize) return
      // The rest is a matter of moments for a graphics card.
      if (this.#model.llama.gpu && commonBeginning(slot, tokens) === slot.nextTokenIndex) return
      for await (const _ of this.#reader.read(slot, tokens, { piece: AHEAD_PIECE_TOKENS })) if (!isNeeded()) return
    } finally {
      slots.release(slot)
    }
  }

  /** Reads how a conversation will begin. False when that would cost another one its tokens or a request its time. */
  async prewarm(conversation: Conversation, signal: AbortSignal): Promise<boolean> {
    const tokens = this.#opening(conversation)
    await this.#reader.conversations?.noticeLeaving()
    const slots = await this.#slots
    if (slots.holds(tokens)) return true
    if (tokens.length >= this.contextSize) return false
    const { conversations, openings } = this.#reader
    const takeSlot = () => slots.takeUnspoilt(tokens, (slot) => conversations?.isIn(slot) ?? true)
    // The person may have gone on to another project while the former one was read.
    const slot = takeSlot() ?? (await this.#prewarms.end().then(takeSlot))
    if (!slot) return (await openings?.lengthOf(tokens)) === tokens.length
    return this.#prewarms.run((stop) => this.#readOpening(slots, slot, tokens, AbortSignal.any([signal, stop])))
  }

  async #readOpening(slots: Slots, slot: LlamaContextSequence, tokens: Token[], signal: AbortSignal): Promise<boolean> {
    try {
      for await (const done of this.#reader.read(slot, tokens, { piece: this.#pieceTokens })) {
        if (done < tokens.length && (signal.aborted || slots.isSomeoneWaiting)) return false
      }
      await this.#reader.openings?.save(slot)
      return true
    } finally {
      slots.release(slot)
    }
  }

  /** A bad file shows here, before the present context is given up for it. */
  async #tryAdapters(adapters: readonly Adapter[]): Promise<void> {
    try {
      const trial = await this.#model.createContext({ contextSize: 256, lora: lora(adapters) })
      await trial.dispose()
    } catch (error) {
      throw new RequestError(400, (error as Error).message)
    }
  }

  async #openContext(adapters: readonly Adapter[], former: Slots): Promise<Slots> {
    const look = () => Promise.all([this.#options.modelPath, ...adapters.map(({ path }) => path)].map(lookAt))
    const before = await look()
    // Somebody may have come at the same moment and still got one of these.
    await former.takeAll()
    await this.#context?.dispose()
    const context = await this.#model.createContext({
      contextSize: { max: this.contextSize },
      sequences: this.slotCount,
      threads: this.#threads,
      lora: lora(adapters),
    })
    this.#context = context
    this.contextSize = context.contextSize
    this.adapters = adapters
    this.#reader = await this.#openReader([this.#file, before, await look()])
    return new Slots(
      Array.from({ length: this.slotCount }, () => context.getSequence({ checkpoints: { max: CHECKPOINTS } })),
    )
  }

  async #openReader(files: unknown): Promise<PromptReader> {
    const scales = this.adapters.map(({ scale }) => scale)
    const engine = [files, scales, this.engine, this.engineBuild, this.slotCount]
    return PromptReader.open(process.env.QWEN4_PREFIX_CACHE_DIR, this.#options.savedOpenings, engine)
  }

  get #threads() {
    const { llama, size } = this.#model
    const worthwhile = Math.ceil(size / BYTES_A_THREAD)
    if (llama.gpu && worthwhile > 1) return undefined
    // In a container the program may have but a part of the computer's cores.
    const cores = Math.min(llama.cpuMathCores, availableParallelism())
    return Math.min(worthwhile, Math.ceil(cores * SHARE_OF_CORES))
  }

  get #pieceTokens() {
    return this.#model.llama.gpu ? PIECE_TOKENS.card : PIECE_TOKENS.processor
  }

  /** How prompts of this conversation begin, whatever the person says next. */
  #opening(conversation: Conversation): Token[] {
    // The last token may yet join with the beginning of the user's text.
    return this.#tokenize(this.template.renderOpening(this.#words.cut(conversation))).slice(0, -1)
  }

  /** How much of a prompt other conversations may share: instructions and tools. None if less than that is to be read. */
  #sharedOpening(request: ChatRequest, prompt: Token[], unread: number): number {
    if (request.isAside || unread < SAVED_OPENING_TOKENS) return 0
    const rules = request.messages.filter(({ role }) => role === 'system')
    const opening = this.#opening({ ...request, messages: rules })
    const isShared = opening.length >= SAVED_OPENING_TOKENS && opening.every((token, at) => token === prompt[at])
    return isShared ? opening.length : 0
  }

  #tokenize(text: string): Token[] {
    const { bos, shouldPrependBosToken } = this.#model.tokens
    const read = (piece: string) => this.#model.tokenize(piece, true)
    const [first = '', ...others] = piecesOf(text)
    // Some models begin each text with a space, but not what follows a line break.
    const breakLength = read('\n').length
    const tokens = [read(first), ...others.map((piece) => read(`\n${piece}`).slice(breakLength))].flat()
    return shouldPrependBosToken && bos !== null && tokens[0] !== bos ? [bos, ...tokens] : tokens
  }
}

/** Tokens that are no text, as their names would stand in one. */
const marksOf = (model: LlamaModel): string[] =>
  [...model.iterateAllTokens()]
    .filter((token) => model.getTokenAttributes(token).control)
    .map((token) => model.detokenize([token], true).trim())

type FileLook = readonly unknown[]

/**
 * Tells a file from others that have its name. Another one may take its place while it is loaded, so what depends on it
 * needs a look before and one after.
 */
async function lookAt(path: string): Promise<FileLook> {
  const found = await stat(path).catch(() => null) // whoever loads it says what is wrong
  return [path, found?.size, found?.mtimeMs]
}

const lora = (adapters: readonly Adapter[]) => ({
  adapters: adapters.map(({ path, scale }) => ({ filePath: path, scale })),
})
