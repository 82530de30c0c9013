import type { ShellPage } from '#platform/shell/types.ts'
import type { AgentMessage } from '#shared/ipc/events.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import { handleAuthMessage } from '../auth/auth-messages.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { answeredMessages, askLocalModels } from './answered-messages.ts'
import { promptMessages } from './prompt-messages.ts'
import { silentMessages } from './silent-messages.ts'

/** Acts on what a page says on the agent channel. A method that nobody knows is ignored. */
export function routeAgentMessage(runtime: DesktopRuntime, payload: unknown, sender: ShellPage): void {
  const fields = recordOf(payload)
  if (!fields) return
  const { windowBus } = runtime
  const id = textOf(fields.id) ?? ''
  const message: AgentMessage = { ...fields, method: textOf(fields.method) ?? '', id }
  const { method } = message
  const reply = (result: unknown) => windowBus.pushRpcReplyToWeb(id, result, sender)

  if (handleAuthMessage(runtime, message, reply)) return
  if (Object.hasOwn(silentMessages, method)) silentMessages[method]!(runtime, message)
  else if (Object.hasOwn(answeredMessages, method)) void answeredMessages[method]!(runtime, message).then(reply)
  else if (Object.hasOwn(promptMessages, method)) {
    promptMessages[method]!(runtime, message, (accepted) => windowBus.pushSubmitAckToWeb(id, accepted, sender))
  } else void askLocalModels(runtime, message).then((answer) => answer && reply(answer))
}
