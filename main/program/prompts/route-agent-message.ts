import type { ShellPage } from '#platform/shell/types.ts'
import type { AgentMessage } from '#shared/ipc/events.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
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
  const message: AgentMessage = { ...fields, method: textOf(fields.method) ?? '', id }
  const { method } = message

  const call = features.invokes[method]
  if (Object.hasOwn(silentMessages, method)) silentMessages[method]!(runtime, message)
  else if (Object.hasOwn(promptMessages, method)) {
    promptMessages[method]!(runtime, message, (accepted) => windowBus.pushSubmitAckToWeb(id, accepted, sender))
  } else if (call) {
    void call(recordOf(message.params) ?? message)
      .catch(toIpcErrorResult)
      .then((answer) => windowBus.pushRpcReplyToWeb(id, answer, sender))
  }
}
