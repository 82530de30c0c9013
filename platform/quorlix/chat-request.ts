import type { SequenceEvaluateOptions } from 'node-llama-cpp'

/** What a chat template can see. Messages keep the fields of the API, whose names the templates use too. */
export interface Conversation {
  readonly messages: readonly Record<string, unknown>[]
  readonly tools: readonly unknown[] | null
  /** Further names for the template, such as `enable_thinking`. */
  readonly settings: Readonly<Record<string, unknown>>
}

export interface ChatRequest extends Conversation {
  /** Asked beside a conversation, such as a summary: nobody goes on with it. */
  readonly isAside?: boolean
  readonly stream: boolean
  readonly maxTokens: number
  readonly sampling: Pick<SequenceEvaluateOptions, 'temperature' | 'topP' | 'topK' | 'minP' | 'seed'>
  readonly penalties: {
    readonly penalty?: number
    readonly presencePenalty?: number
    readonly frequencyPenalty?: number
  }
}

/** An error that the caller is told with this status. */
export class RequestError extends Error {
  readonly status: number

  constructor(status: number, message: string) {
    super(message)
    this.status = status
  }
}

export function readChatRequest(body: unknown): ChatRequest {
  const fields = record(body)
  const number = (name: string) => (Number.isFinite(fields[name]) ? Number(fields[name]) : undefined)
  return {
    ...readConversation(body),
    stream: fields.stream === true,
    maxTokens: number('max_completion_tokens') ?? number('max_tokens') ?? Number.POSITIVE_INFINITY,
    sampling: {
      temperature: number('temperature'),
      topP: number('top_p'),
      topK: number('top_k'),
      minP: number('min_p'),
      seed: number('seed'),
    },
    penalties: {
      penalty: number('repeat_penalty') ?? number('repetition_penalty'),
      presencePenalty: number('presence_penalty'),
      frequencyPenalty: number('frequency_penalty'),
    },
  }
}

export function readConversation(body: unknown): Conversation {
  const { messages, tools, reasoning_effort, enable_thinking, preserve_thinking, chat_template_kwargs } = record(body)
  if (!Array.isArray(messages) || messages.length === 0) throw new RequestError(400, '"messages" must be a list.')
  const settings = {
    enable_thinking: enable_thinking ?? (reasoning_effort === 'off' ? false : undefined),
    preserve_thinking,
    ...(chat_template_kwargs ? record(chat_template_kwargs) : {}),
  }
  return {
    messages: messages.map(readMessage),
    tools: Array.isArray(tools) && tools.length > 0 ? tools : null,
    settings,
  }
}

export const toolNames = ({ tools }: Conversation): string[] =>
  (tools ?? []).map((tool) => String(record(record(tool).function).name))

function readMessage(value: unknown): Record<string, unknown> {
  const message = record(value)
  const { content, tool_calls, tool_call_id } = message
  return {
    ...message,
    content: Array.isArray(content) ? content.map(readText).join('\n') : (content ?? ''),
    ...(Array.isArray(tool_calls) && { tool_calls: tool_calls.map(readToolCall) }),
    ...(tool_call_id !== undefined && { tool_call_id: shortId(tool_call_id) }),
  }
}

function readText(part: unknown): string {
  const { type, text } = record(part)
  if (typeof text !== 'string') throw new RequestError(400, `This server reads only text, not "${type}".`)
  return text
}

/** The API carries arguments as JSON text, but templates write them out one by one. */
function readToolCall(value: unknown): Record<string, unknown> {
  const call = record(value)
  const called = record(call.function)
  return { ...call, id: shortId(call.id), function: { ...called, arguments: readArguments(called.arguments) } }
}

/** What is no object stays visible to the model that has written it. */
function readArguments(json: unknown): Record<string, unknown> {
  const value = parsed(json || '{}')
  return isRecord(value) ? value : { arguments: value }
}

function parsed(json: unknown): unknown {
  try {
    return JSON.parse(String(json))
  } catch {
    return json
  }
}

/** Some templates take only ids of nine letters and digits. */
const shortId = (id: unknown) =>
  String(id)
    .replace(/[^a-z\d]/gi, '')
    .slice(-9)
    .padStart(9, '0')

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

function record(value: unknown): Record<string, unknown> {
  if (isRecord(value)) return value
  throw new RequestError(400, 'A JSON object was expected.')
}
