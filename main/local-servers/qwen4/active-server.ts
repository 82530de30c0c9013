import { booleanOf, type JsonRecord, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { pickerModels } from '#shared/models/picker-models.ts'
import { isOwnListener } from '../../base/processes/listener-owner.ts'
import type { ActiveAdapter } from './adapters.ts'
import { findChatModel, shownName } from './chat-model.ts'
import { parseQwen4Health, type Qwen4Health } from './health.ts'
import { type ServedModel, servedModel } from './served-model.ts'
import { fetchQwen4ServerProps, readContextTokens } from './server-props.ts'
import type { Qwen4Serving } from './serving.ts'

/** A server that answers. */
export interface ActiveServer {
  /** Its address, without `/v1`. */
  readonly root: string
  readonly health: Qwen4Health
  /** As the server tells. */
  readonly contextTokens: number | null
  readonly adapter: ActiveAdapter | null
  readonly model: ServedModel
  /** Absent when another run of the program, or somebody else, has started it. */
  readonly serving?: Qwen4Serving
}

export interface Address {
  readonly root: string
  /** The person has named it, so a server there may be of any kind. */
  readonly isNamed: boolean
  /** What answered there before, and may be too busy now to say what it is. */
  readonly known?: ActiveServer
  /** The model that has answered last on a server of another make. */
  readonly lastModel?: string
}

/** Looks whether a model server is at an address, and whether it can answer already. */
export async function findServerAt({
  root,
  isNamed,
  known,
  lastModel,
}: Address): Promise<ActiveServer | 'loading' | null> {
  // Another user of this computer may listen at the usual port.
  if (!isNamed && !(await isOwnListener(Number(new URL(root).port)))) return null
  const said = await askHealth(root)
  if (!said) return null
  if (isLoading(said)) return 'loading'
  const health = said.isOk ? parseQwen4Health(said.body) : null
  if (!health && !isNamed) return null
  const isOwnMake = health?.engine?.startsWith('quorlix')
  const [props, chatModel] = await Promise.all([
    // Servers that people run themselves often tell only here how large their context is, and whether they see pictures.
    health?.ctx ? noProps : fetchQwen4ServerProps(root).catch(() => noProps),
    isOwnMake
      ? undefined
      : findChatModel(`${root}/v1/chat/completions`, lastModel).catch(
          () => known?.model.foreign ?? { name: lastModel, contextTokens: null, takesTools: true },
        ),
  ])
  const visionReady = health?.visionReady ?? booleanOf(recordOf(props.modalities)?.vision)
  const told = readContextTokens(props, health?.ctx ?? null)
  const answer = health ?? silent
  if (!chatModel) {
    const served = servedModel(answer)
    const model = isNamed ? { ...served, name: nameOnServer(served, answer) } : served
    return { root, health: { ...answer, visionReady }, model, contextTokens: told, adapter: null }
  }
  const before = known?.model.foreign?.name === chatModel.name ? known?.contextTokens : null
  const contextTokens = chatModel.contextTokens ?? told ?? before ?? null
  return {
    root,
    health: { ...answer, visionReady: visionReady ?? chatModel.takesPictures ?? false },
    model: servedModel(answer, { ...chatModel, contextTokens }, root),
    contextTokens,
    adapter: null,
  }
}

/** A server that the person has named has files of its own. */
const nameOnServer = ({ isQwen4 }: ServedModel, { model }: Qwen4Health) =>
  isQwen4 ? pickerModels.qwen4.name : shownName(model ?? undefined)

const noProps: JsonRecord = {}
const silent: Qwen4Health = { engine: null, ctx: null, model: null }

interface HealthAnswer {
  readonly isOk: boolean
  readonly status: number
  readonly body: JsonRecord | undefined
}

/** Null when nobody answers. */
async function askHealth(root: string): Promise<HealthAnswer | null> {
  const ask = async (path: string) => {
    const answer = await fetch(root + path, { signal: AbortSignal.timeout(1500) })
    return { isOk: answer.ok, status: answer.status, text: await answer.text() }
  }
  try {
    // LiteLLM asks all its models something when it is asked how it is, which takes long and may cost money.
    const { isOk, status, text } = await ask('/health/liveliness')
    if (isOk && /\balive\b/i.test(text)) return { isOk, status, body: { status: 'ok' } }
    const { text: health, ...answer } = await ask('/health')
    return { ...answer, body: parseRecord(health) }
  } catch {
    return null
  }
}

/** A status of 503 alone may also come from a server that has failed for good. */
const isLoading = ({ status, body }: HealthAnswer) =>
  status === 503 && /loading model/i.test(textOf(recordOf(body?.error)?.message) ?? '')
