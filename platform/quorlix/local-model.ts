import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import type { LlamaContext, LlamaContextSequence, LlamaModel, Token } from 'node-llama-cpp'
import { AnswerText, type Delta } from './answer-text.ts'
import { type ChatRequest, type Conversation, RequestError, toolNames } from './chat-request.ts'
import { ChatTemplate } from './chat-template.ts'
import type { ServerOptions } from './command-line.ts'
import { loadModel } from './llama.ts'
import { SavedOpenings } from './saved-openings.ts'
import { commonBeginning, Slots } from './slots.ts'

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
const PIECE_TOKENS = 512

/**
 * The end of a prompt opens the answer, and the next request may write that opening otherwise. Recurrent models can go
 * back only to a checkpoint, so theirs is taken before it.
 */
const OPENING_TOKENS = 16

/** Each holds the whole state of a recurrent model, often some 100 MB. */
const CHECKPOINTS = 8

/** Repetition is judged by the latest tokens. */
const PENALTY_TOKENS = 256

/** Sharing out the work of a tiny model takes a hundred times longer than doing it. */
const ONE_THREAD_BYTES = 64 * 2 ** 20

/** A model in memory, with the conversations that it has read. */
export class LocalModel {
  readonly name: string
  readonly template: ChatTemplate
  readonly slotCount: number
  /** Smaller than asked for when the model or the memory sets a lower limit. */
  contextSize: number
  adapters: readonly Adapter[] = []
  readonly #model: LlamaModel
  readonly #options: ServerOptions
  #openings: SavedOpenings | null = null
  #context: LlamaContext | undefined
  #slots = Promise.resolve(new Slots([]))

  private constructor(model: LlamaModel, template: ChatTemplate, options: ServerOptions) {
    this.#model = model
    this.#options = options
    this.name = basename(options.modelPath)
    this.template = template
    this.contextSize = options.contextSize
    this.slotCount = options.slots
  }

  static async open(options: ServerOptions, onProgress: (share: number) => void): Promise<LocalModel> {
    const model = await loadModel(options.modelPath, onProgress)
    const template = options.chatTemplatePath
      ? await readFile(options.chatTemplatePath, 'utf8')
      : model.fileInfo.metadata.tokenizer?.chat_template
    const { bosString, eosString } = model.tokens
    const tokens = { bos_token: bosString ?? '', eos_token: eosString ?? '' }
    const local = new LocalModel(model, new ChatTemplate(template, tokens), options)
    await local.useAdapters(options.loraPath ? [{ path: options.loraPath, scale: 1 }] : [])
    // Until now its complaints were left to the one error that would have ended the start.
    model.llama.logger = (_, message) => console.error(`llama: ${message.trim()}`)
    return local
  }

  get engine() {
    return `quorlix-${this.#model.llama.gpu || 'cpu'}`
  }

  get engineBuild() {
    return this.#model.llama.llamaCppRelease.release
  }

  /** Adapters belong to a whole context, so a change costs all evaluated tokens. */
  async useAdapters(adapters: readonly Adapter[]): Promise<void> {
    if (adapters.length > 0) await this.#tryAdapters(adapters)
    const slots = await this.#slots
    if (!slots.areIdle) throw new RequestError(409, 'The model is answering. Change its adapters when it has finished.')
    this.#slots = this.#openContext(adapters)
    await this.#slots
  }

  prompt(conversation: Conversation): Prompt {
    const text = this.template.render(conversation)
    const tokens = this.#tokenize(text)
    if (tokens.length < this.contextSize) return { text, tokens }
    const [taken, room] = [tokens.length, this.contextSize].map((count) => count.toLocaleString('en'))
    const problem = `Too long for this model: it holds ${room} tokens.`
    const details = `With instructions and tools this takes ${taken}. Use a model with a larger context, or begin a new chat.`
    throw new RequestError(400, `${problem}\n${details}`)
  }

  async *answer({ text, tokens }: Prompt, request: ChatRequest, signal: AbortSignal): AsyncGenerator<AnswerEvent> {
    const asked = performance.now()
    const slots = await this.#slots
    if (slots.areBusy) yield { type: 'waiting' }
    const slot = await slots.take(tokens, signal)
    try {
      const began = performance.now()
      const known = Math.min(commonBeginning(slot, tokens), tokens.length - 1)
      const end = Math.max(known, tokens.length - OPENING_TOKENS)
      let cached: number | undefined
      for await (const done of this.#read(slot, tokens.slice(0, -1), end)) {
        signal.throwIfAborted()
        cached ??= done
        if (end - cached > PIECE_TOKENS) yield { type: 'reading', done, cached, ms: performance.now() - began }
      }

      const { marks } = this.template
      const answer = new AnswerText({ prompt: text, marks, tools: toolNames(request) }, (piece, before) =>
        this.#model.detokenize(piece, true, before),
      )
      const written: Token[] = []
      let thinkingTokens = 0
      let first = 0
      let reason: 'stop' | 'length' = 'stop'
      for await (const token of slot.evaluate(tokens.slice(slot.nextTokenIndex), sampling(request, written))) {
        signal.throwIfAborted()
        first ||= performance.now()
        written.push(token)
        if (answer.isThinking) thinkingTokens++
        for (const delta of answer.add(token)) yield { type: 'text', delta }
        if (written.length >= request.maxTokens || slot.nextTokenIndex >= this.contextSize - 1) {
          reason = 'length'
          break
        }
      }
      for (const delta of answer.end()) yield { type: 'text', delta }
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
      slots.release(slot)
    }
  }

  /** Reads how a conversation will begin. False when that would cost another one its tokens or a request its time. */
  async prewarm(conversation: Conversation, signal: AbortSignal): Promise<boolean> {
    // The last token may yet join with the beginning of the user's text.
    const tokens = this.#tokenize(this.template.renderOpening(conversation)).slice(0, -1)
    const slots = await this.#slots
    if (slots.holds(tokens)) return true
    const slot = slots.takeUnspoilt(tokens)
    if (!slot) return (await this.#openings?.has(tokens)) ?? false
    try {
      for await (const done of this.#read(slot, tokens)) {
        if (done < tokens.length && (signal.aborted || slots.isSomeoneWaiting)) return false
      }
      await this.#openings?.save(slot)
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

  async #openContext(adapters: readonly Adapter[]): Promise<Slots> {
    await this.#context?.dispose()
    const context = await this.#model.createContext({
      contextSize: { max: this.contextSize },
      sequences: this.slotCount,
      threads: this.#model.size < ONE_THREAD_BYTES ? 1 : undefined,
      lora: lora(adapters),
    })
    this.#context = context
    this.contextSize = context.contextSize
    this.adapters = adapters
    this.#openings = await this.#findOpenings()
    return new Slots(
      Array.from({ length: this.slotCount }, () => context.getSequence({ checkpoints: { max: CHECKPOINTS } })),
    )
  }

  async #findOpenings(): Promise<SavedOpenings | null> {
    const { modelPath, savedOpenings } = this.#options
    const cache = process.env.QWEN4_PREFIX_CACHE_DIR
    if (!cache || savedOpenings === 0) return null
    const paths = [modelPath, ...this.adapters.map(({ path }) => path)]
    const files = await Promise.all(
      paths.map(async (path) => {
        const { size, mtimeMs } = await stat(path)
        return [path, size, mtimeMs]
      }),
    )
    const scales = this.adapters.map(({ scale }) => scale)
    return SavedOpenings.open(cache, savedOpenings, [files, scales, this.engine, this.engineBuild, this.slotCount])
  }

  /**
   * Evaluates what a slot doesn't hold yet, and yields how many tokens it holds: at first and after each piece. It may hold
   * more than up to the end that is asked for, but only of these tokens.
   */
  async *#read(slot: LlamaContextSequence, tokens: Token[], end = tokens.length): AsyncGenerator<number> {
    await slot.adaptStateToTokens(tokens.slice(0, end), false)
    await this.#openings?.load(slot, tokens)
    yield slot.nextTokenIndex
    while (slot.nextTokenIndex < end) {
      const start = slot.nextTokenIndex
      await slot.evaluateWithoutGeneratingNewTokens(tokens.slice(start, Math.min(start + PIECE_TOKENS, end)))
      yield slot.nextTokenIndex
    }
    await slot.takeCheckpoint()
  }

  #tokenize(text: string): Token[] {
    const { bos, shouldPrependBosToken } = this.#model.tokens
    const tokens = this.#model.tokenize(text, true)
    return shouldPrependBosToken && bos !== null && tokens[0] !== bos ? [bos, ...tokens] : tokens
  }
}

function sampling({ sampling, penalties }: ChatRequest, written: Token[]) {
  const isNeutral = penalties.penalty === 1 && !penalties.presencePenalty && !penalties.frequencyPenalty
  if (isNeutral) return sampling
  return { ...sampling, repeatPenalty: { ...penalties, punishTokens: () => written.slice(-PENALTY_TOKENS) } }
}

const lora = (adapters: readonly Adapter[]) => ({
  adapters: adapters.map(({ path, scale }) => ({ filePath: path, scale })),
})
