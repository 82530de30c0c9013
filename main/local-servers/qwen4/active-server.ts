import { booleanOf, type JsonRecord, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { isOwnListener } from '../../base/processes/listener-owner.ts'
import type { ActiveAdapter } from './adapters.ts'
import { type ForeignModel, findChatModel } from './chat-model.ts'
import { parseQwen4Health, type Qwen4Health } from './health.ts'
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
  /** Of a server of another make. */
  readonly foreignModel?: ForeignModel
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
  const answer = await askHealth(root)
  if (!answer) return null
  if (isLoading(answer)) return 'loading'
  const health = answer.isOk ? parseQwen4Health(answer.body) : null
  if (!health && !isNamed) return null
  const isOwnMake = health?.engine?.startsWith('quorlix')
  const [props, model] = await Promise.all([
    // Servers that people run themselves often tell only here how large their context is, and whether they see pictures.
    health?.ctx ? noProps : fetchQwen4ServerProps(root).catch(() => noProps),
    isOwnMake ? undefined : findChatModel(root, lastModel).catch(() => known?.foreignModel ?? unknownModel),
  ])
  const visionReady = health?.visionReady ?? booleanOf(recordOf(props.modalities)?.vision)
  const told = readContextTokens(props, health?.ctx ?? null)
  if (!model) return { root, health: { ...(health ?? silent), visionReady }, contextTokens: told, adapter: null }

  const before = known?.foreignModel?.name === model.name ? known?.contextTokens : null
  const contextTokens = model.contextTokens ?? told ?? before ?? null
  return {
    root,
    health: { ...(health ?? silent), visionReady: visionReady ?? model.takesPictures ?? false },
    contextTokens,
    adapter: null,
    foreignModel: { ...model, contextTokens },
  }
}

const noProps: JsonRecord = {}
const silent: Qwen4Health = { engine: null, ctx: null, model: null }
const unknownModel: ForeignModel = { contextTokens: null, takesTools: true }

interface HealthAnswer {
  readonly isOk: boolean
  readonly status: number
  readonly body: JsonRecord | undefined
}

/** Null when nobody answers. */
async function askHealth(root: string): Promise<HealthAnswer | null> {
  try {
    const answer = await fetch(`${root}/health`, { signal: AbortSignal.timeout(1500) })
    return { isOk: answer.ok, status: answer.status, body: parseRecord(await answer.text()) }
  } catch {
    return null
  }
}

/** A status of 503 alone may also come from a server that has failed for good. */
const isLoading = ({ status, body }: HealthAnswer) =>
  status === 503 && /loading model/i.test(textOf(recordOf(body?.error)?.message) ?? '')
