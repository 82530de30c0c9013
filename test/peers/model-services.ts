/*
 * Imitates the HTTP side of several model providers on top of one chat peer. A table holds each
 * provider's model list, accepted fields and special refusals, and `startModelService` turns one
 * entry into routes and a check that runs before an answer is given. The check looks at the model,
 * then the fields, then the provider's own rule, and the first reason found ends it. Accepted
 * bodies and reasons for refusal are gathered in two arrays, which the caller gets along with the
 * peer.
 */
import { type Answer, type ChatRequest, startChatModelPeer } from './chat-model.ts'

/**
 * Services that answer chats for a key: what each lists, and what it refuses by its documentation. One model of each can
 * use tools.
 *
 *     const service = await startModelService('Groq', () => ['Hello.'])
 */
type Body = ChatRequest['body']

/**
 * A limit that is left out isn't checked: DeepSeek and Together name no fields, so any field
 * passes there.
 */
interface Rules {
  /** Below which its addresses are. */
  readonly base?: string
  /**
   * The whole body of the model list, left open because the shapes differ: Together answers with a
   * bare array, the others with an object around `data`.
   */
  readonly models: unknown
  /** The first of its models that an agent can work with. */
  readonly model: string
  /** Of a request. Others are refused. */
  readonly fields?: readonly string[]
  /** Of the messages. */
  readonly messageFields?: readonly string[]
  /** How it says that it doesn't know a field; `place` is "" for the request itself. */
  readonly unknown?: (place: string, field: string) => string
  /**
   * Runs last, on a body whose model and fields have passed. A text is the reason for refusal;
   * false or undefined lets the request through.
   */
  readonly refuse?: (body: Body) => string | false | undefined
  /** Where the reason stands, if not in the error's message. */
  readonly wrap?: (reason: string) => object
  /**
   * Spread after the usual routes, so an entry here replaces one of them, as LiteLLM does with the
   * 404 at `/health/liveliness`.
   */
  readonly routes?: Readonly<Record<string, unknown>>
  /** Stands in each call of its model. */
  readonly extras?: object
}

/** What other servers have at these addresses. */
const missing = ['/health/liveliness', '/health', '/api/ps', '/api/v0/models']

export async function startModelService(name: Service, answer: (request: ChatRequest) => Answer) {
  // The annotation widens the entry to `Rules`, so that members which only some services have can
  // be taken from any of them. `known` keeps the field lists for `findUnknown`.
  const { base = '/v1', extras, models, model, refuse, routes, ...known }: Rules = rules[name]
  const { wrap = (message) => ({ error: { message } }) } = known
  // Only a `/v1` at the end is cut off: `/openai/v1` gives `/openai` and `/v1` gives nothing,
  // while `/v1beta/openai` stays whole.
  const root = base.replace(/\/v1$/, '')
  // Both arrays are handed out as they are and go on filling while the peer runs.
  const asked: Body[] = []
  const refusals: string[] = []
  const peer = await startChatModelPeer({
    apiKey: 'mine',
    routes: {
      ...Object.fromEntries(missing.map((path) => [`GET ${root}${path}`, { status: 404, body: {} }])),
      [`GET ${base}/models`]: models,
      ...routes,
    },
    aside(request) {
      const { body } = request
      const reason =
        (body.model !== model && `The model ${body.model} can't be used so.`) ||
        findUnknown(body, known) ||
        refuse?.(body)
      if (reason) refusals.push(reason)
      else asked.push(body)
      // Returns before `answer` is called, so a refused request doesn't use up one of the caller's
      // answers.
      if (reason) return { status: 400, body: wrap(reason) }
      const said = answer(request)
      // An answer with a status of its own goes out untouched, as does any answer of a service
      // without extras.
      if ('status' in said || !extras) return said
      // Only pieces that hold a call get the extras, each in a copy; text passes unchanged.
      return said.map((piece) => (typeof piece === 'object' && 'call' in piece ? { ...piece, extras } : piece))
    },
  })
  // `url` must follow the spread to replace the peer's own. As each base starts with a slash, it
  // takes the place of the whole path.
  return { ...peer, url: new URL(base, peer.url).href, model, asked, refusals }
}

/**
 * Looks at the request's own fields first, then at the messages in order, and words only the first
 * unknown one. Fields nested deeper, such as those inside a tool call, aren't seen here.
 */
function findUnknown(body: Body, { fields, messageFields, unknown = extra }: Partial<Rules>): string | undefined {
  const field = fields && Object.keys(body).find((field) => !fields.includes(field))
  if (field) return unknown('', field)
  for (const [index, message] of body.messages.entries()) {
    const field = messageFields && Object.keys(message).find((field) => !messageFields.includes(field))
    if (field) return unknown(`messages.${index}`, field)
  }
  return undefined
}

/**
 * For a field `x` this gives `body.x` in the request itself and `body.messages.0.x` in the first
 * message.
 */
const extra = (place: string, field: string) => `body.${place && `${place}.`}${field}: Extra inputs are not permitted`
const list = (...data: object[]) => ({ object: 'list', data })
/**
 * Shared by Mistral AI, Cerebras and Gemini, so a field added here is accepted by all three.
 */
const usualFields = ['model', 'messages', 'tools', 'stream', 'temperature', 'top_p', 'max_tokens']
const usualMessageFields = ['role', 'content', 'name', 'tool_calls', 'tool_call_id']

/**
 * Gathers the ids of calls and the ids that tool results refer to, since both must fit. `call_1`
 * is refused for its length and its underscore; `abc123XYZ` passes.
 */
function strictIds({ messages }: Body): string | undefined {
  const ids = messages.flatMap(({ tool_calls = [], tool_call_id }) => [
    ...tool_calls.map(({ id }: { id: string }) => id),
    ...(tool_call_id ? [tool_call_id] : []),
  ])
  const bad = ids.find((id) => !/^[a-z\d]{9}$/i.test(id))
  return bad && `Tool call id was ${bad} but must be a-z, A-Z, 0-9, with a length of 9.`
}

/**
 * Only direct neighbours count: an assistant message between the tool's result and the person's
 * makes the order acceptable.
 */
const userAfterTool = ({ messages }: Body) =>
  messages.some(({ role }, index) => role === 'user' && messages[index - 1]?.role === 'tool') &&
  "Unexpected role 'user' after role 'tool'"

/** The program tells the model more in the name of the person. */
export const isPrompt = ({ role, content }: Body['messages'][number]) => role === 'user' && !/^</.test(content)

/**
 * `satisfies` checks each entry against `Rules` but keeps the exact keys, from which `Service` is
 * made.
 */
const rules = {
  'Mistral AI': {
    models: list(
      { id: 'mistral-embed', type: 'base', capabilities: { completion_chat: false }, max_context_length: 8192 },
      { id: 'old', type: 'base', capabilities: { completion_chat: true, function_calling: false } },
      { id: 'mistral-large', type: 'base', capabilities: { function_calling: true }, max_context_length: 131_072 },
    ),
    model: 'mistral-large',
    fields: [...usualFields, 'presence_penalty', 'frequency_penalty'],
    messageFields: usualMessageFields,
    // `strictIds` gives undefined when all ids fit, and `??` then lets the order of roles be
    // checked.
    refuse: (body) => strictIds(body) ?? userAfterTool(body),
    wrap: (reason) => ({ detail: [{ type: 'extra_forbidden', msg: reason }] }),
  },
  DeepSeek: {
    models: list({ id: 'deepseek-reasoner' }),
    model: 'deepseek-reasoner',
    // Every assistant message in the history needs its reasoning, not just the last; an empty one
    // counts as absent.
    refuse({ messages }) {
      const index = messages.findIndex((message) => message.role === 'assistant' && !message.reasoning_content)
      return index >= 0 && `Missing \`reasoning_content\` field in the assistant message at message index ${index}.`
    },
  },
  Groq: {
    base: '/openai/v1',
    models: list(
      { id: 'whisper-large-v3', active: true, context_window: 448 },
      { id: 'allam-2-7b', active: true, context_window: 4096 },
      { id: 'llama-3.3-70b-versatile', active: true, context_window: 131_072 },
    ),
    model: 'llama-3.3-70b-versatile',
    messageFields: usualMessageFields,
    unknown: (place, field) => `'${place}' : for 'role:assistant' [('${place}' : property '${field}' is unsupported)]`,
    // Calls are searched for `extra_content` here because the field check doesn't look inside
    // them. Any `max_tokens` other than zero is refused, however small, and each tool needs both a
    // type and properties in its schema.
    refuse({ max_tokens, messages, tools = [] }) {
      const calls = messages.flatMap(({ tool_calls = [] }) => tool_calls)
      if (calls.some((call) => 'extra_content' in call)) return "property 'extra_content' is unsupported"
      if (max_tokens) return `Request too large: Limit 8000, Requested ${max_tokens}.`
      const vague = tools.find(({ function: { parameters } }: Tool) => !parameters.type || !parameters.properties)
      return vague && `Invalid JSON schema for tool ${vague.function.name}.`
    },
  },
  Cerebras: {
    models: list({ id: 'qwen-3-235b' }),
    model: 'qwen-3-235b',
    fields: [...usualFields, 'stream_options', 'reasoning_effort'],
    messageFields: usualMessageFields,
  },
  Gemini: {
    base: '/v1beta/openai',
    models: list({ id: 'models/embedding-gecko-001' }, { id: 'models/gemini-2.5-flash' }),
    model: 'models/gemini-2.5-flash',
    fields: [...usualFields, 'stream_options', 'reasoning_effort'],
    unknown: (_, field) => `Invalid JSON payload received. Unknown name "${field}": Cannot find field.`,
    extras: { extra_content: { google: { thought_signature: 'sealed' } } },
    // Only what follows the last real prompt is checked, so older calls may lack a signature. A
    // user message that starts with `<` doesn't begin a new turn. In each message the first call
    // alone must carry the signature, which `extras` puts there. Without any prompt the index is
    // -1, and `slice` leaves just the last message.
    refuse({ messages }) {
      const turn = messages.slice(messages.findLastIndex(isPrompt))
      const isOpen = turn.some(
        ({ tool_calls }) => tool_calls && !tool_calls[0].extra_content?.google?.thought_signature,
      )
      return isOpen && 'Function call is missing a thought_signature in functionCall parts.'
    },
  },
  OpenAI: {
    models: list({ id: 'dall-e-3' }, { id: 'gpt-4-0613' }, { id: 'gpt-5' }),
    model: 'gpt-5',
    fields: ['model', 'messages', 'tools', 'stream', 'stream_options', 'max_completion_tokens'],
    // `max_tokens` and `temperature` end up here, as the list above has neither.
    unknown: (_, field) => `Unsupported parameter: '${field}' is not supported with this model.`,
  },
  Together: {
    models: [
      { id: 'flux', type: 'image' },
      { id: 'llama-3-8b', type: 'language', context_length: 8192 },
      { id: 'a', type: 'chat', context_length: 400_000 },
    ],
    model: 'a',
  },
  OpenRouter: {
    base: '/api/v1',
    models: list(
      { id: 'image-preview', supported_parameters: ['max_tokens'], context_length: 65_536 },
      { id: 'mistral-small', supported_parameters: ['max_tokens', 'tools'], context_length: 131_072 },
    ),
    model: 'mistral-small',
    refuse: (body) => strictIds(body) ?? userAfterTool(body),
    // The message is the same for each refusal; the reason can be read only from `metadata.raw`.
    wrap: (raw) => ({ error: { message: 'Provider returned error', code: 400, metadata: { raw } } }),
  },
  LiteLLM: {
    models: list({ id: 'gpt-5' }),
    model: 'gpt-5',
    fields: ['model', 'messages', 'tools', 'stream'],
    unknown: (_, field) => `litellm.UnsupportedParamsError: openai does not support parameters: ['${field}']`,
    routes: { 'GET /health/liveliness': '"I\'m alive!"' },
  },
} satisfies Readonly<Record<string, Rules>>

type Service = keyof typeof rules
/**
 * The cast is needed because `Object.keys` is typed as plain strings.
 */
export const services = Object.keys(rules) as Service[]

/**
 * Just what the check of Groq reads. `type` and `properties` are optional because their absence is
 * what it looks for.
 */
interface Tool {
  readonly function: {
    readonly name: string
    readonly parameters: { readonly type?: string; readonly properties?: object }
  }
}
