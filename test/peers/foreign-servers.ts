/*
 * Puts the ways of different model servers on top of the common chat peer. `rulesOf` gives, for
 * the chosen make, extra routes, a check that may refuse a request, and sometimes a change to what
 * is answered. A request that comes to `aside` is checked first: if refused, its reason goes to
 * `refusals`, otherwise its body goes to `asked` and it gets the caller's answer or the helpful
 * one. The rules are made anew for each server, so what one remembers, such as a loaded model,
 * isn't shared with another.
 */
import { type Answer, type ChatModelOptions, type ChatRequest, startChatModelPeer } from './chat-model.ts'

/**
 * Model servers of other makes, which people run themselves: what each tells of its models, and what it refuses. They say
 * what a helpful model would, and hold 16,384 tokens.
 *
 *     const server = await startForeignServer('Ollama')
 */
export const makes = ['llama.cpp', 'vLLM', 'Ollama', 'LM Studio', 'Mistral', 'Llama 3', 'silent'] as const
/**
 * Derived from the list, so that a make added there doesn't compile until `rulesOf` has an entry
 * for it.
 */
export type Make = (typeof makes)[number]

export interface ForeignServerOptions {
  /** Whether a server of llama.cpp still loads its model. */
  readonly isLoading?: () => boolean
  /** Instead of the usual ones. Undefined leaves it to those. */
  readonly answer?: (request: ChatRequest) => Answer | undefined
}

type Body = ChatRequest['body']
type Rules = Pick<ChatModelOptions, 'routes'> & {
  /** Why a request isn't answered. */
  readonly refuse: (body: Body) => string | undefined
  /**
   * Changes an answer before it is sent. Without it, answers go out as they are.
   */
  readonly say?: (answer: Answer) => Answer
}

const windowSize = 16_384

export async function startForeignServer(make: Make, { answer, isLoading = () => false }: ForeignServerOptions = {}) {
  const { refuse, routes, say = (said) => said } = rulesOf[make](isLoading)
  const asked: Body[] = []
  const refusals: string[] = []
  const peer = await startChatModelPeer({
    routes,
    aside(request) {
      const error = refuse(request.body)
      if (error) {
        refusals.push(error)
        // While the model loads, a refusal has the status 503, which means that a later try may
        // work; 400 puts it down to the request.
        return { status: isLoading() ? 503 : 400, error }
      }
      asked.push(request.body)
      return say(answer?.(request) ?? answerHelpfully(request.body))
    },
  })
  // `root` is the address without `/v1` at its end, because routes such as `GET /health` and `GET
  // /api/ps` lie beside it.
  return { ...peer, root: peer.url.replace(/\/v1$/, ''), asked, refusals }
}

/** Reads at once all files that a prompt names with their ending, and tells what it was asked last. */
function answerHelpfully({ messages }: Body): Answer {
  const last = messages.at(-1)
  const asked = textOf(messages.findLast(({ role }) => role === 'user'))
  // Files are read only when the user spoke last. Once the results of the calls follow, the last
  // message has another role and the answer is text; otherwise the same files would be asked for
  // without end. `Compare a.txt and b.txt` gives two calls in one answer.
  const files = last.role === 'user' ? (asked.match(/\b[\w-]+\.txt\b/g) ?? []) : []
  if (files.length > 0) return files.map((path) => ({ call: 'read', input: { path } }))
  return [`Answered: ${asked.trim().slice(-40)}`]
}

/**
 * Content is a string or a list of parts. Parts without text, such as pictures, count as empty,
 * and so does a missing message.
 */
const textOf = (message: Body['messages'][number] | undefined): string => {
  const content = message?.content
  return typeof content === 'string' ? content : (content ?? []).map((part: { text?: string }) => part.text).join(' ')
}

/**
 * An estimate of four bytes to a token, rounded up, over messages and tools together. 65,536 bytes
 * make 16,384 tokens and still fit; one byte more makes 16,385 and is refused.
 */
const tokensOf = ({ messages, tools }: Body) => Math.ceil(Buffer.byteLength(JSON.stringify([messages, tools])) / 4)
const tooLong = (body: Body) =>
  tokensOf(body) > windowSize
    ? `The request (${tokensOf(body)} tokens) exceeds the available context size (${windowSize} tokens).`
    : undefined

/** The ends of whole pictures: of PNG, JPEG and GIF. */
const endsOfPictures = ['IEND\xaeB`\x82', '\xff\xd9', '\x00;']

function brokenPicture({ messages }: Body): string | undefined {
  // Searching the JSON finds pictures however deep they lie in the messages, and the closing quote
  // ends each match. Without pictures the list is empty and nothing is broken.
  const urls = JSON.stringify(messages).match(/data:image[^"]+/g) ?? []
  const isWhole = urls.every((url) => {
    // `latin1` makes one character of each byte, so that the end can be compared with the strings
    // above.
    const bytes = Buffer.from(url.slice(url.indexOf(',')), 'base64').toString('latin1')
    return endsOfPictures.some((end) => bytes.endsWith(end))
  })
  return isWhole ? undefined : 'Failed to load image or audio file'
}

const unknownModel = (body: Body, names: readonly string[]) =>
  names.includes(body.model) ? undefined : `The model "${body.model}" does not exist.`
const list = (models: readonly object[]) => ({ object: 'list', data: models })
const health = { 'GET /health': { status: 'ok' } }

/** How templates tell what they refuse. */
const strict: Readonly<Record<'Mistral' | 'Llama 3', (body: Body) => string | undefined>> = {
  Mistral({ messages }) {
    // System messages, tool results and assistant messages that call tools don't count as turns.
    // User, call, result, assistant thus passes as user, assistant, while two user messages in a
    // row are refused.
    const turns = messages.filter(({ role, tool_calls }) => role === 'user' || (role === 'assistant' && !tool_calls))
    const alternate = turns.every(({ role }, index) => role === (index % 2 === 0 ? 'user' : 'assistant'))
    return alternate ? undefined : 'Conversation roles must alternate user/assistant/user/assistant/...'
  },
  'Llama 3': ({ messages }) =>
    messages.some(({ tool_calls }) => tool_calls?.length > 1)
      ? 'This model only supports single tool-calls at once!'
      : undefined,
}

const rulesOf: Readonly<Record<Make, (isLoading: () => boolean) => Rules>> = {
  'llama.cpp': (isLoading) => {
    const loading = { status: 503, body: { error: { code: 503, message: 'Loading model', type: 'unavailable_error' } } }
    const props = { default_generation_settings: { n_ctx: windowSize }, modalities: { vision: true } }
    return {
      routes: {
        'GET /health': () => (isLoading() ? loading : { status: 'ok' }),
        'GET /props': () => (isLoading() ? loading : props),
        'GET /v1/models': () => (isLoading() ? loading : list([{ id: 'qwen3-8b' }, { id: 'gemma-3' }])),
      },
      refuse(body) {
        if (isLoading()) return 'Loading model'
        // The first reason found is the one told: an unknown model hides a broken picture, and
        // that hides a request that is too long.
        return unknownModel(body, ['qwen3-8b', 'gemma-3']) ?? brokenPicture(body) ?? tooLong(body)
      },
    }
  },
  vLLM: () => ({
    routes: { 'GET /health': '', 'GET /v1/models': list([{ id: 'Qwen/Qwen3-8B', max_model_len: windowSize }]) },
    refuse(body) {
      // Room for the reply counts as well: 16,000 tokens with a `max_tokens` of 1,000 want 17,000
      // and are refused, though the messages alone would fit.
      const wanted = tokensOf(body) + (body.max_tokens ?? 0)
      if (!['low', 'medium', 'high', undefined].includes(body.reasoning_effort)) return 'Invalid reasoning_effort.'
      if (wanted > windowSize) {
        return `This model's maximum context length is ${windowSize} tokens. However, you requested ${wanted} tokens.`
      }
      return unknownModel(body, ['Qwen/Qwen3-8B'])
    },
  }),
  /** Knows its window once a model is loaded, and cuts off what exceeds it without a word, which counts here as refused. */
  Ollama() {
    const capabilities: Readonly<Record<string, readonly string[]>> = {
      'bge-m3:latest': ['embedding'],
      'gemma3:4b': ['completion', 'vision'],
      'llama3.2:3b': ['completion', 'tools'],
    }
    const names = Object.keys(capabilities)
    // Stays empty until a chat request has passed the checks on its model, and until then `GET
    // /api/ps` names no model and no window.
    let loaded = ''
    return {
      routes: {
        'GET /v1/models': list(names.map((id) => ({ id }))),
        'GET /api/ps': () => ({ models: loaded ? [{ name: loaded, context_length: windowSize }] : [] }),
        'POST /api/show': ({ model }: { model: string }) => ({ capabilities: capabilities[model] }),
      },
      refuse(body) {
        const { model, reasoning_effort, tools } = body
        const able = capabilities[model]
        // A model that isn't listed is told to be unknown; one that is listed but only embeds gets
        // the other message.
        if (!able?.includes('completion')) return unknownModel(body, names) ?? `"${model}" does not support chat`
        if (reasoning_effort !== undefined) return `"${model}" does not support thinking`
        if (tools && !able.includes('tools')) return `"${model}" does not support tools`
        // Set before the length is checked, so that a request refused as too long still loads the
        // model, and the window can be looked up afterwards.
        loaded = model
        return tooLong(body)
      },
    }
  },
  'LM Studio': () => ({
    routes: {
      // It says so with a status of 200.
      'GET /health': { error: 'Unexpected endpoint or method. (GET /health)' },
      'GET /props': { error: 'Unexpected endpoint or method. (GET /props)' },
      'GET /api/ps': { error: 'Unexpected endpoint or method. (GET /api/ps)' },
      'GET /v1/models': list([{ id: 'text-embedding-nomic' }, { id: 'qwen3-4b' }, { id: 'qwen3-8b' }]),
      'GET /api/v0/models': list([
        { id: 'text-embedding-nomic', state: 'not-loaded' },
        { id: 'qwen3-4b', state: 'not-loaded' },
        { id: 'qwen3-8b', type: 'vlm', state: 'loaded', loaded_context_length: windowSize },
      ]),
    },
    // Only the loaded model answers. The other two are listed by the routes but refused as if they
    // didn't exist.
    refuse: (body) => unknownModel(body, ['qwen3-8b']) ?? tooLong(body),
    // The opening tag is split over two pieces, so whoever looks for it has to join them first.
    // Errors, which have a status, pass unchanged.
    say: (answer) => ('status' in answer ? answer : ['<thi', 'nk>Hm, ', 'let me see.</think>\n\n', ...answer]),
  }),
  Mistral: () => ({ routes: health, refuse: (body) => strict.Mistral(body) ?? tooLong(body) }),
  'Llama 3': () => ({ routes: health, refuse: (body) => strict['Llama 3'](body) ?? tooLong(body) }),
  /** Refuses nothing but what it can't hold, and tells nowhere how much that is. */
  silent: () => ({ routes: health, refuse: tooLong }),
}
