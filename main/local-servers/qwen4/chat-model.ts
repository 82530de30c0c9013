import { type JsonRecord, listOf, numberOf, parseRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'

/** The model that answers on a server of another make, as the server's own lists tell of it. */
export interface ForeignModel {
  /** Absent when the server lists none: then it takes any. */
  readonly name?: string
  /** How much it holds. Null when nobody tells, and often until it's loaded. */
  readonly contextTokens: number | null
  /** Some refuse every request that names a tool. */
  readonly takesTools: boolean
  readonly takesPictures?: boolean
}

const timeLimitMs = 1500

/**
 * The first model of a server that can call tools, loaded ones first: servers list whatever they have, also what only
 * compares texts. The one that has answered last goes on, unless another one is loaded in its place: many servers unload
 * what rests for some minutes. Fails when the server is too busy to say. Some answer only with the person's key in `headers`.
 */
export async function findChatModel(
  root: string,
  last?: string,
  headers: Readonly<Record<string, string>> = {},
): Promise<ForeignModel> {
  const [list, ollama, studio] = await Promise.all([
    ask(`${root}/v1/models`, { headers }),
    ask(`${root}/api/ps`, { headers }),
    ask(`${root}/api/v0/models`, { headers }),
  ])
  const loaded = [
    ...listOf(ollama?.models, recordOf),
    ...listOf(studio?.data, recordOf).filter(({ state }) => state === 'loaded'),
  ]
  const models = listOf(list?.data, (entry) => readModel(entry, loaded)).filter(({ name }) => !isNoChatModel.test(name))
  const rank = ({ isLoaded, name }: (typeof models)[number]) => 2 * Number(isLoaded) + Number(name === last)
  let talkative: ForeignModel | undefined
  for (const { isLoaded, ...model } of [...models].sort((a, b) => rank(b) - rank(a))) {
    const capabilities = ollama && (await askCapabilities(root, model.name, headers))
    if (!capabilities) return { ...model, takesTools: true }
    const takesPictures = capabilities.includes('vision')
    if (capabilities.includes('tools')) return { ...model, takesTools: true, takesPictures }
    if (capabilities.includes('completion')) talkative ??= { ...model, takesTools: false, takesPictures }
  }
  return talkative ?? { contextTokens: null, takesTools: true }
}

const isNoChatModel = /embed|rerank/i

function readModel(entry: unknown, loaded: readonly JsonRecord[]) {
  const model = recordOf(entry)
  const name = trimmedTextOf(model?.id)
  if (!name) return
  const atWork = loaded.find((one) => one.id === name || one.name === name)
  // llama.cpp tells both in this list.
  const isLoaded = atWork !== undefined || recordOf(model?.status)?.value === 'loaded'
  const size =
    model?.max_model_len ?? recordOf(model?.meta)?.n_ctx ?? atWork?.context_length ?? atWork?.loaded_context_length
  return {
    name,
    contextTokens: numberOf(size) || null,
    isLoaded,
    ...(atWork?.type === 'vlm' && { takesPictures: true }),
  }
}

/** Only Ollama tells what a model can do. */
async function askCapabilities(
  root: string,
  model: string,
  headers: Readonly<Record<string, string>>,
): Promise<readonly string[] | undefined> {
  const about = await ask(`${root}/api/show`, { method: 'POST', body: JSON.stringify({ model }), headers })
  return about?.capabilities === undefined ? undefined : listOf(about.capabilities, textOf)
}

async function ask(url: string, init: RequestInit): Promise<JsonRecord | undefined> {
  const answer = await fetch(url, { ...init, signal: AbortSignal.timeout(timeLimitMs) })
  const text = await answer.text()
  return answer.ok ? parseRecord(text) : undefined
}
