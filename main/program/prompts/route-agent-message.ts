import type { ShellPage } from '#platform/shell/types.ts'
import { isIn, recordOf, textOf } from '#shared/json/fields.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { toIpcErrorResult } from '../invokes/dispatch-ide-invoke.ts'
import { promptMessages } from './prompt-messages.ts'
import { silentMessages } from './silent-messages.ts'

/** Acts on what a page says on the agent channel, which is also a way to make calls. A method that nobody knows is ignored. */
export function routeAgentMessage(runtime: DesktopRuntime, payload: unknown, sender: ShellPage): void {
  const fields = recordOf(payload)
  if (!fields) return
  const { features, windowBus } = runtime
  const id = textOf(fields.id) ?? ''
  const method = textOf(fields.method) ?? ''

  const call = features.invokes[method]
  if (isIn(silentMessages, method)) silentMessages[method](runtime, { ...fields, method, id })
  else if (isIn(promptMessages, method)) {
    const acknowledge = (accepted: boolean) => windowBus.pushSubmitAckToWeb(id, accepted, sender)
    promptMessages[method](runtime, { ...fields, method, id }, acknowledge)
  } else if (call) {
    void call(recordOf(fields.params) ?? fields)
      .catch(toIpcErrorResult)
      .then((answer) => windowBus.pushRpcReplyToWeb(id, answer, sender))
  }
}
