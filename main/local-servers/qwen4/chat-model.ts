import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'

/** The model that answers on a server of another make, as the server's own lists tell of it. */
export interface ForeignModel {
  /** Absent when the server lists none: then it takes any. */
  readonly name?: string
  /** How much it holds. Null when nobody tells, and often until it's loaded. */
  readonly contextTokens: number | null
  /** What an answer may take counts against the key's allowance, as if it had been written. */
  readonly countsRoom?: boolean
  /** Some refuse every request that names a tool. */
  readonly takesTools: boolean
  readonly takesPictures?: boolean
  /** Its calls stand in the text: it's our own server, with a model that somebody has imported. */
  readonly writesCalls?: boolean
}

/** What people read of a model. Many servers call it by the path of its file. */
export const shownName = (name?: string): string | undefined =>
  name
    ?.split(/[/\\]/)
    .findLast(Boolean)
    ?.replace(/\.gguf$/i, '')

const timeLimitMs = 1500
/** What agents are told hardly fits into less. */
const usableTokens = 16_384

/**
 * The first model of a server that can call tools, loaded ones first: servers list whatever they have, also what only
 * compares texts or draws. The one that has answered last goes on, unless another one is loaded in its place: many servers
 * unload what rests for some minutes. `chatUrl` is where it's asked. Fails when the server is too busy to say. Some answer
 * only with the person's key in `headers`.
 */
export async function findChatModel(
  chatUrl: string,
  last?: string,
  headers: Readonly<Record<string, string>> = {},
): Promise<ForeignModel> {
  const root = chatUrl.replace(/(\/v1)?\/chat\/completions$/, '')
  const [list, ollama, studio] = await Promise.all([
    ask(chatUrl.replace(/chat\/completions$/, 'models'), { headers }),
    ask(`${root}/api/ps`, { headers }).then(recordOf),
    ask(`${root}/api/v0/models`, { headers }).then(recordOf),
  ])
  const loaded = [
    ...listOf(ollama?.models, recordOf),
    ...listOf(studio?.data, recordOf).filter(({ state }) => state === 'loaded'),
  ]
  let talkative: ForeignModel | undefined
  for (const model of listedModels(list, last, loaded)) {
    const capabilities = ollama && (await askCapabilities(root, model.name, headers))
    if (!capabilities) return model
    const takesPictures = capabilities.includes('vision')
    if (capabilities.includes('tools')) return { ...model, takesTools: true, takesPictures }
    if (capabilities.includes('completion')) talkative ??= { ...model, takesTools: false, takesPictures }
  }
  return talkative ?? { contextTokens: null, takesTools: true }
}

/** The models that a server lists, those first that are most likely to work with an agent. */
export function listedModels(list: unknown, last?: string, loaded: readonly JsonRecord[] = []) {
  // Most servers wrap their list in a record, Together doesn't.
  const entries = Array.isArray(list) ? list : recordOf(list)?.data
  const listed = listOf(entries, (entry) => readModel(entry, loaded))
  const rank = ({ canChat, isForChat, isLoaded, model }: (typeof listed)[number]) => {
    const { contextTokens, name, takesTools } = model
    const isLarge = contextTokens ? contextTokens >= usableTokens : !smallOnes.test(name)
    const merits = [canChat, isLoaded, takesTools, isLarge, name === last, isForChat]
    return merits.reduce((sum, merit) => 2 * sum + Number(merit), 0)
  }
  return listed.toSorted((a, b) => rank(b) - rank(a)).map(({ model }) => model)
}

/** Whatever listens, draws, films, reads aloud or compares texts is no partner for a chat. */
const otherTrades =
  /embed|rerank|moderation|guard|image|audio|video|speech|transcri|whisper|\b(?:bge|tts|ocr|realtime)\b/i
/** Of others one has to know that they draw, only go on with a text, or answer no chats with tools. */
const otherNames =
  /\b(?:dall-e|flux|imagen|veo|sora|stable-?diffusion|davinci|babbage|chatgpt|codex|compound|deep-research|search|computer-use)\b|turbo-instruct/i
/** They hold too little. Some servers have another model by such a name. */
const smallOnes = /^gpt-(?:3\.5|4(?:-\d{4})?$)/i

function readModel(entry: unknown, loaded: readonly JsonRecord[]) {
  const model = recordOf(entry)
  const name = trimmedTextOf(model?.id)
  if (!model || !name) return
  const atWork = loaded.find((one) => one.id === name || one.name === name)
  const able = recordOf(model.capabilities)
  const parameters = model.supported_parameters
  // What a server really holds goes before what its model could.
  const sizes = [
    ...[model.max_model_len, recordOf(model.meta)?.n_ctx, atWork?.context_length, atWork?.loaded_context_length],
    ...[model.context_length, model.max_context_length],
  ]
  const size = sizes.map(numberOf).find(Boolean)
  const countedSize = size ? 0 : numberOf(model.context_window)
  return {
    // llama.cpp tells both in this list.
    isLoaded: atWork !== undefined || recordOf(model.status)?.value === 'loaded',
    canChat:
      able?.completion_chat !== false &&
      model.active !== false &&
      !otherTrades.test(`${textOf(model.type)} ${name}`) &&
      !otherNames.test(name),
    // Where a type is told, "language" may only go on with a text.
    isForChat: model.type === 'chat',
    model: {
      name,
      contextTokens: (size ?? countedSize) || null,
      ...(countedSize && { countsRoom: true }),
      takesTools:
        able?.function_calling !== false &&
        model.supports_tools !== false &&
        (!Array.isArray(parameters) || parameters.includes('tools')),
      ...(atWork?.type === 'vlm' && { takesPictures: true }),
    },
  }
}

/** Ollama tells them only when it's asked for each model. */
async function askCapabilities(
  root: string,
  model: string,
  headers: Readonly<Record<string, string>>,
): Promise<readonly string[] | undefined> {
  const init = { method: 'POST', body: JSON.stringify({ model }), headers }
  const about = recordOf(await ask(`${root}/api/show`, init))
  return about?.capabilities === undefined ? undefined : listOf(about.capabilities, textOf)
}

/** Undefined for a server that doesn't know the address, or answers with something else. */
async function ask(url: string, init: RequestInit): Promise<unknown> {
  const answer = await fetch(url, { ...init, signal: AbortSignal.timeout(timeLimitMs) })
  const text = await answer.text()
  try {
    return answer.ok ? JSON.parse(text) : undefined
  } catch {
    return
  }
}
