import { booleanOf, type JsonRecord, listOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { isOwnListener } from '../../base/processes/listener-owner.ts'
import { probeSidecarHealth } from '../../base/processes/sidecar.ts'
import type { ActiveAdapter } from './adapters.ts'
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
  /** The name that requests have to give. Absent for a server that takes any. */
  readonly wantedModel?: string
  /** Absent when another run of the program, or somebody else, has started it. */
  readonly serving?: Qwen4Serving
}

/** Looks whether a Qwen4 server is at an address. One that the person has named may be of any kind. */
export async function findServerAt(root: string, isNamed: boolean): Promise<ActiveServer | null> {
  // Another user of this computer may listen at the usual port.
  if (!isNamed && !(await isOwnListener(Number(new URL(root).port)))) return null
  const health = await probeSidecarHealth(root, parseQwen4Health)
  if (!health) return isNamed && (await answers(root)) ? { ...silent, root, wantedModel: await firstModel(root) } : null
  // Servers that people run themselves often tell only here how large their context is, and whether they see pictures.
  const props: JsonRecord = health.ctx === null ? await fetchQwen4ServerProps(root).catch(() => ({})) : {}
  const visionReady = health.visionReady ?? booleanOf(recordOf(props.modalities)?.vision)
  return {
    root,
    health: { ...health, visionReady },
    contextTokens: readContextTokens(props, health.ctx),
    adapter: null,
  }
}

/** Says nothing of itself. */
const silent = { health: { engine: null, ctx: null, model: null }, contextTokens: null, adapter: null }

/** Servers that have several models refuse a name that they don't know. */
async function firstModel(root: string): Promise<string | undefined> {
  try {
    const answer = await fetch(`${root}/v1/models`, { signal: AbortSignal.timeout(1500) })
    return listOf(recordOf(await answer.json())?.data, (model) => trimmedTextOf(recordOf(model)?.id))[0]
  } catch {
    return undefined
  }
}

/** Whatever it says. */
const answers = (root: string): Promise<boolean> =>
  fetch(`${root}/health`, { signal: AbortSignal.timeout(1500) }).then(
    () => true,
    () => false,
  )
