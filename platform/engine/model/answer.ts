import { Predicate } from 'effect'
import type { Json } from '../contract/common.ts'
import type { Answer, AnswerPiece } from '../parts.ts'
import { brokenOff, incompleteStream, reportedFailure, unreadable } from './failure.ts'
import { type Said, separateThoughts } from './thoughts-in-text.ts'

/** Puts an answer together from its chunks. Both functions throw a `ModelFailure` when there is no complete answer. */
export interface AnswerCollector {
  /** Takes a chunk of a stream, or a completion as a whole, and tells at once what it brings. True when that is enough. */
  readonly take: (chunk: Json) => boolean
  readonly end: () => CollectedAnswer
}

export type CollectedAnswer = Pick<Answer, 'finish' | 'providerMetadata' | 'callMetadata'> & {
  /** As the provider wrote it. */
  readonly usage?: Fields
  /** Of text, reasoning and arguments, in UTF-8. */
  readonly bytes: number
}

type Fields = Readonly<Record<string, Json>>

/** In bytes. Nobody reads a longer one, and a model that doesn't come to an end would fill the memory. */
const longestAnswer = 2_000_000

/** Finish reasons that tell of a fault of the provider, or of a call that the model has garbled. */
const faults = /^(?:error|network_error|insufficient_system_resource)$|malformed_function_call/i

interface Call {
  readonly id: string
  readonly wireID?: string
  readonly index?: Json
  named: boolean
  /** Arguments that came before the name. */
  early: string
  readonly metadata: Record<string, Json>
}

export function collectAnswer(messageID: string, receive: (piece: AnswerPiece) => void): AnswerCollector {
  const calls: Call[] = []
  const metadata: Record<string, Json> = {}
  const thoughtsInText = separateThoughts()
  let hasSpoken = false
  /** The first thing that can't be read. It tells nothing as long as something else can. */
  let strange: Json | undefined
  let finishReason: string | undefined
  let usage: Fields | undefined
  let bytes = 0

  function takeMessage(message: Fields) {
    const { role, content, reasoning_content, reasoning, tool_calls, ...others } = message
    const said = readContent(content)
    say({ thought: textOf(reasoning_content) || textOf(reasoning) || said.thought, text: '' })
    if (said.text) say(thoughtsInText.take(said.text))
    if (Array.isArray(tool_calls)) for (const call of tool_calls) if (isRecord(call)) takeCall(call)
    if (!isListOfRecords(tool_calls) || ![reasoning_content, reasoning].every(isText)) strange ??= message
    merge(metadata, others)
  }

  function say({ thought, text }: Said) {
    if (thought) receive({ type: 'reasoning', delta: thought })
    if (text) receive({ type: 'text', delta: text })
    bytes += Buffer.byteLength(thought) + Buffer.byteLength(text)
  }

  function takeCall(delta: Fields) {
    const { index, id, type, function: called, ...others } = delta
    const { name, arguments: input } = isRecord(called) ? called : {}
    const call = findCall(index, textOf(id), textOf(name)) ?? beginCall(index, textOf(id))
    if (!call.named && textOf(name)) announce(call, textOf(name))
    const text = isRecord(input) ? JSON.stringify(input) : textOf(input)
    if (!call.named) call.early += text
    else if (text) receive({ type: 'arguments', id: call.id, delta: text })
    bytes += Buffer.byteLength(text)
    merge(call.metadata, others)
  }

  /** The call that a delta goes on with. Some providers leave out the index, others give the same one to all calls. */
  function findCall(index: Json | undefined, id: string, name: string): Call | undefined {
    if (typeof index === 'number') {
      return calls.findLast((call) => call.index === index && !(name && id && id !== call.wireID))
    }
    if (id) return calls.find((call) => call.wireID === id)
    return name ? undefined : calls.at(-1)
  }

  /** Some models number their calls anew in every answer, so the message's id makes theirs unique; others don't number. */
  function beginCall(index: Json | undefined, wireID: string): Call {
    const isTaken = calls.some((call) => call.wireID === wireID)
    const ownID = wireID && !isTaken ? wireID : `${wireID || 'call'}${calls.length + 1}`
    const id = `${ownID}_${messageID.slice(-8)}`
    const call: Call = { id, wireID, index, named: false, early: '', metadata: {} }
    calls.push(call)
    return call
  }

  function announce(call: Call, name: string) {
    call.named = true
    receive({ type: 'call', id: call.id, name })
    if (call.early) receive({ type: 'arguments', id: call.id, delta: call.early })
  }

  return {
    take(chunk) {
      const choices = isRecord(chunk) ? chunk.choices : chunk
      if (!isListOfRecords(choices)) strange ??= chunk
      if (!isRecord(chunk)) return false
      if (saysSomething(chunk.error)) throw reportedFailure(chunk.error)
      if (isRecord(chunk.usage)) usage = chunk.usage
      const choice = Array.isArray(choices) ? choices[0] : undefined
      if (!isRecord(choice)) return false
      if (saysSomething(choice.error)) throw reportedFailure(choice.error)
      const message = choice.delta ?? choice.message
      if (isRecord(message)) takeMessage(message)
      else if (message !== null && message !== undefined) strange ??= choice
      hasSpoken ||= isRecord(message)
      finishReason = textOf(choice.finish_reason) || finishReason
      if (finishReason && faults.test(finishReason)) throw brokenOff(finishReason)
      if (finishReason && !hasSpoken) throw unreadable(choice)
      if (bytes <= longestAnswer) return false
      finishReason = 'length'
      return true
    },
    end() {
      say(thoughtsInText.end())
      if (strange !== undefined && bytes === 0 && calls.length === 0) throw unreadable(strange)
      if (!finishReason) throw incompleteStream()
      for (const call of calls) if (!call.named) announce(call, '')
      const cutOff = finishReason === 'length' || finishReason === 'content_filter' ? finishReason : undefined
      return {
        finish: cutOff ?? (calls.length > 0 ? 'tool_calls' : 'stop'),
        providerMetadata: isEmpty(metadata) ? undefined : metadata,
        callMetadata: Object.fromEntries(
          calls.filter((call) => !isEmpty(call.metadata)).map((call) => [call.id, call.metadata]),
        ),
        usage,
        bytes,
      }
    },
  }
}

/** Most providers write a text, some a list of thoughts and texts. What is anything else would be lost without a word. */
function readContent(content: Json | undefined): Said {
  if (content === null || content === undefined) return { thought: '', text: '' }
  if (typeof content === 'string') return { thought: '', text: content }
  if (!Array.isArray(content)) throw unreadable(content)
  const said = { thought: '', text: '' }
  for (const part of content) {
    if (isRecord(part) && typeof part.text === 'string') said.text += part.text
    else if (isRecord(part) && part.type === 'thinking') said.thought += readContent(part.thinking).text
    else throw unreadable(part)
  }
  return said
}

/** Lists grow, records merge, other values are replaced; null says nothing. */
function merge(target: Record<string, Json>, source: Fields) {
  for (const [key, value] of Object.entries(source)) {
    const before = Object.hasOwn(target, key) ? target[key] : undefined
    if (value === null || value === undefined) continue
    if (Array.isArray(before) && Array.isArray(value)) before.push(...value)
    else if (isRecord(before) && isRecord(value)) merge(before, value)
    else target[key] = value
  }
}

/** Or nothing, as in the next one. */
const isListOfRecords = (value: Json | undefined) =>
  value === null || value === undefined || (Array.isArray(value) && value.every(isRecord))
const isText = (value: Json | undefined) => value === null || value === undefined || typeof value === 'string'
/** Some servers write an error into each chunk, and leave it empty when all is well. */
const saysSomething = (error: Json | undefined) =>
  isRecord(error) ? Object.values(error).some(Boolean) : Boolean(error)
const textOf = (value: Json | undefined) => (typeof value === 'string' ? value : '')
const isEmpty = (fields: object) => Object.keys(fields).length === 0
const isRecord = (value: Json | undefined): value is Fields => Predicate.isObject(value)
