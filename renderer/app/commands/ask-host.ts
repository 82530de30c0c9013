import { Effect } from 'effect'
import type { IdeInvokeResult } from '#shared/ipc/invoke.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { getIdeBridge } from '../../host-bridge/ide-bridge.ts'

/** Asks the host for something. A host that is missing or fails is an answer too. */
export const askHost = (method: string, params: object = {}): Effect.Effect<IdeInvokeResult> =>
  Effect.promise(async () => {
    const bridge = getIdeBridge()
    if (!bridge) return { ok: false, error: 'Vantrel desktop bridge is not available.' }
    try {
      return await bridge.invokeIde(method, { ...params })
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
  })
