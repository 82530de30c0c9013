import { type JsonRecord, listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { isErgoLocalModelId } from '#shared/models/model-ids.ts'
import { normalizeQwen4ReasoningEffort } from '../../local-servers/protocol/qwen4-limits.ts'
import { expectedModel, type ServedModel } from '../../local-servers/qwen4/served-model.ts'
import { sanitizeInlineMediaInMessages } from '../cloud/media/sanitize-media.ts'
import type { RepeatLevel } from './callbacks.ts'
import { messageText } from './chat-title.ts'
import { reasoningRepeatLevel } from './reasoning-repeat.ts'
import { replaceImageReadErrors, stripUnsupportedMedia } from './unsupported-media.ts'

/**
 * What the requests to local models look like. Every model has sampling settings of its own, and all get livelier ones
 * while they repeat themselves, so that the next try leaves the circle.
 */
export interface ShapeOptions {
  readonly reasoningEffort?: string
  /** Always the same answer to the same prompt. */
  readonly deterministic?: boolean
  /** What the program has noticed; the thoughts in the messages are looked at besides. */
  readonly repeatSamplingBump?: RepeatLevel
  /** What answers in the place of Qwen4 or Ergo, if something does. */
  readonly model?: ServedModel
}

const wireModel = 'qwen4-35b-a3b'
const usualTopP = 0.95
const usualTopK = 40

const omitted = (reason: string) => `[Attachment omitted: ${reason}]`

export function shapeQwen4Request(
  body: JsonRecord,
  { visionReady, ...options }: ShapeOptions & { readonly visionReady?: boolean },
): JsonRecord {
  const { deterministic, model = expectedModel } = options
  const isLeftToModel = !model.isQwen4 && !deterministic && numberOf(body.temperature) === undefined
  const shaped = {
    ...ensureStreamUsage(body),
    model: wireModel,
    ...(isLeftToModel ? repeatPenalties(repeatLevel(body, options)) : qwen4Sampling(body, options)),
    reasoning_effort: normalizeQwen4ReasoningEffort(askedEffort(body), options.reasoningEffort),
    preserve_thinking: typeof body.preserve_thinking === 'boolean' ? body.preserve_thinking : true,
    ...withMessages(body, (messages) => {
      if (visionReady) {
        const notice = omitted('local Qwen4 35B-A3B does not support audio/video input')
        return withReadablePictures(stripUnsupportedMedia(messages, notice, true))
      }
      const notice = omitted(
        model.isQwen4 && !model.foreign
          ? 'install the Qwen4 Vision companion (0.9 GB) in Local Models settings to enable image input'
          : 'the model on this server reads no images',
      )
      return replaceImageReadErrors(stripUnsupportedMedia(messages, notice), notice)
    }),
  }
  return asUnderstood(shaped, model)
}

/** One that the server can't read would make it refuse this request, and each later one of the conversation. */
const withReadablePictures = (messages: readonly unknown[]) =>
  sanitizeInlineMediaInMessages(messages, { omitWebp: true })

/** All that other models get: their file or their server knows how they are best sampled. */
function repeatPenalties(level: RepeatLevel): JsonRecord {
  const { temperature, ...penalties } = tavikSampling[level]!
  return level > 0 ? penalties : {}
}

function qwen4Sampling(body: JsonRecord, options: ShapeOptions): JsonRecord {
  const topK = numberOf(body.top_k) ?? 0
  return {
    ...qwen4Temperature(body, options),
    top_p: body.top_p ?? usualTopP,
    top_k: topK >= 1 ? Math.min(usualTopK, Math.floor(topK)) : usualTopK,
  }
}

function qwen4Temperature(body: JsonRecord, options: ShapeOptions): JsonRecord {
  const neutral = { repeat_penalty: 1, presence_penalty: 0, frequency_penalty: 0 }
  if (options.deterministic) return { temperature: 0, ...neutral }
  if (repeatLevel(body, options) === 2) {
    return {
      ...atLeast(body, { temperature: 1, presence_penalty: 1.4, frequency_penalty: 0.5 }),
      repeat_penalty: body.repeat_penalty ?? 1,
    }
  }
  const temperature = numberOf(body.temperature) ?? 0
  return { temperature: Math.max(temperature, 0), ...unlessSet(body, neutral) }
}

function askedEffort({ enable_thinking, reasoning, reasoning_effort }: JsonRecord): unknown {
  const asked = recordOf(reasoning)
  if (enable_thinking === false || asked?.enabled === false) return 'off'
  return reasoning_effort ?? asked?.effort
}

export function shapeZuzuravRequest(body: JsonRecord, options: ShapeOptions): JsonRecord {
  const usual = { top_p: usualTopP, top_k: usualTopK }
  const floors = [
    undefined,
    { temperature: 0.85, presence_penalty: 0.8, frequency_penalty: 0.25 },
    { temperature: 1, presence_penalty: 1.4, frequency_penalty: 0.5 },
  ][repeatLevel(body, options)]
  const hasTemperature = (numberOf(body.temperature) ?? 0) > 0
  const chosen = hasTemperature ? body : { ...body, temperature: 0.6, ...unlessSet(body, usual) }
  return {
    ...(options.deterministic ? body : chosen),
    ...(floors && !options.deterministic && { ...unlessSet(body, usual), ...atLeast(chosen, floors) }),
    reasoning_effort: body.reasoning_effort ?? options.reasoningEffort,
    ...withMessages(body, (messages) => stripUnsupportedMedia(messages, omitted('local Zuzurav 2 Mini is text-only'))),
  }
}

/** Zuzurav knows three levels. */
export function zuzuravReasoningEffort(effort: string): 'low' | 'medium' | 'high' {
  if (effort === 'low' || effort === 'off') return 'low'
  return effort === 'high' || effort === 'xhigh' ? 'high' : 'medium'
}

export function shapeErgoRequest(body: JsonRecord, model = 'ergo-1.1t', options: ShapeOptions = {}): JsonRecord {
  const name = isErgoLocalModelId(model) ? 'local Rudi R32 Ivud-U' : 'Amazon Zozi 1.1R'
  const notice = omitted(options.model ? 'the program sends no images to this server' : `${name} is text-only`)
  const shaped = {
    ...ensureStreamUsage(body),
    model,
    // Other servers refuse them, or write wrong code with them.
    ...(!options.deterministic && !options.model && ergoPenalties(body, repeatLevel(body, options))),
    ...withMessages(body, (messages) => stripUnsupportedMedia(messages, notice)),
  }
  return asUnderstood(shaped, options.model ?? expectedModel)
}

function ergoPenalties(body: JsonRecord, level: RepeatLevel): JsonRecord {
  const raise = (presence_penalty: number, frequency_penalty: number, repetition_penalty: number) => ({
    ...atLeast(body, { presence_penalty, frequency_penalty }),
    repetition_penalty: Math.max(numberOf(body.repetition_penalty) ?? 1, repetition_penalty),
  })
  if (level === 2) return raise(1.4, 0.5, 1.12)
  if (level === 1) return raise(0.8, 0.25, 1.08)
  // After a tool's result it likes to call the same tool again.
  return endsWithToolTurn(listOf(body.messages, recordOf)) ? raise(0.65, 0.45, 1.08) : {}
}

/** Whether the model has to go on after a tool. What the program itself has added since doesn't count. */
export function endsWithToolTurn(messages: readonly JsonRecord[]): boolean {
  for (const message of messages.toReversed()) {
    const role = textOf(message.role)?.trim().toLowerCase()
    if (role === 'tool' || role === 'function') return true
    if (role === 'assistant') return Array.isArray(message.tool_calls) && message.tool_calls.length > 0
    if (role === 'user' && !/^<(system-reminder>|context_delta)/.test(messageText(message).trim())) return false
  }
  return false
}

/** The sampling of Agent Tavik is the program's own, whatever was asked for. */
export function shapeTavikRequest(
  body: JsonRecord,
  { maxOutputTokens = 16_384, model = expectedModel, ...options }: ShapeOptions & { readonly maxOutputTokens?: number },
): JsonRecord {
  const level = repeatLevel(body, options)
  const effort = level === 2 ? 'off' : (options.reasoningEffort ?? 'low')
  const { enable_thinking, ...others } = ensureStreamUsage(body)
  const shaped = {
    ...others,
    ...withMessages(body, withReadablePictures),
    model: wireModel,
    ...(model.isQwen4 ? { ...tavikSampling[level], top_p: usualTopP, top_k: usualTopK } : repeatPenalties(level)),
    cache_prompt: true,
    preserve_thinking: true,
    reasoning_effort: effort,
    ...(effort === 'off' && { enable_thinking: false }),
    max_tokens: (numberOf(body.max_tokens) ?? 0) > 0 ? body.max_tokens : maxOutputTokens,
  }
  return asUnderstood(shaped, model)
}

/** Every make of server understands these, and each refuses some of the others. */
const commonFields = ['messages', 'tools', 'stream', 'stream_options', 'temperature', 'top_p']
/** By them Qwen4 leaves a circle. Other models write wrong code with them, and some refuse them. */
const penalties = ['presence_penalty', 'frequency_penalty']
/** In tokens. Some refuse a prompt that leaves less room than the answer may take, and in a small one it often does. */
const roomyWindow = 65_536

function asUnderstood(shaped: JsonRecord, { foreign, isQwen4, takesTools }: ServedModel): JsonRecord {
  const { tools, ...withoutTools } = shaped
  const body = takesTools ? shaped : withoutTools
  if (!foreign) return body
  const isRoomy = !foreign.countsRoom && (foreign.contextTokens ?? 0) >= roomyWindow
  const common = [...commonFields, ...(isQwen4 ? penalties : [])].filter((field) => field in body)
  return {
    model: foreign.name ?? body.model,
    ...Object.fromEntries(common.map((field) => [field, body[field]])),
    ...withMessages(body, (messages) => listOf(messages, recordOf).map(withText)),
    ...(isRoomy && { max_tokens: body.max_tokens }),
  }
}

/** A message that only calls has no text, and some refuse the next request for that. */
const withText = (message: JsonRecord) => ({ ...message, content: message.content ?? '' })

const tavikSampling = [
  { temperature: 0, repeat_penalty: 1, presence_penalty: 0, frequency_penalty: 0 },
  { temperature: 0.35, repeat_penalty: 1.08, presence_penalty: 0.4, frequency_penalty: 0.15 },
  { temperature: 0.6, repeat_penalty: 1.12, presence_penalty: 0.8, frequency_penalty: 0.3 },
]

/** Makes a streamed answer end with what it has cost. */
export function ensureStreamUsage(body: JsonRecord): JsonRecord {
  if (body.stream !== true) return body
  return { ...body, stream_options: { ...recordOf(body.stream_options), include_usage: true } }
}

function repeatLevel({ messages }: JsonRecord, { repeatSamplingBump = 0 }: ShapeOptions): RepeatLevel {
  return Math.max(repeatSamplingBump, reasoningRepeatLevel(messages)) as RepeatLevel
}

/** What isn't set counts as 0. */
const atLeast = (body: JsonRecord, floors: Readonly<Record<string, number>>) =>
  Object.fromEntries(Object.entries(floors).map(([name, floor]) => [name, Math.max(numberOf(body[name]) ?? 0, floor)]))

const unlessSet = (body: JsonRecord, values: JsonRecord) =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [name, body[name] ?? value]))

const withMessages = ({ messages }: JsonRecord, change: (messages: readonly unknown[]) => readonly unknown[]) =>
  Array.isArray(messages) ? { messages: change(messages) } : {}
