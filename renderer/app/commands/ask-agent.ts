import { Effect } from 'effect'
import type { JsonRecord } from '#shared/json/fields.ts'
import { callDesktopRpc } from '../../host-bridge/channel.ts'

const ANSWER_WITHIN_MS = 15_000

/** Asks the agent side of the host. Null when there is no host, or no answer in time. */
export const askAgent = (
  method: string,
  params: object = {},
  withinMs = ANSWER_WITHIN_MS,
): Effect.Effect<JsonRecord | null> => Effect.promise(() => callDesktopRpc(method, { ...params }, withinMs))
