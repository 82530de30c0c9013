import type { AgentMessage } from '#shared/ipc/events.ts'
import { textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { readPrompt } from './read-prompt.ts'

type Acknowledge = (accepted: boolean) => void
type Handler = (runtime: DesktopRuntime, message: AgentMessage, acknowledge: Acknowledge) => void

/** What a person says to an agent. The page waits for each to be acknowledged, however long that takes. */
export const promptMessages: Readonly<Record<string, Handler>> = {
  submit: takePrompt,
  steer: takePrompt,
  delegateDirect({ windowBus }, message, acknowledge) {
    acknowledge(true)
    const text = 'Only Agent Tavik is enabled.'
    windowBus.pushEventToWeb({ kind: 'ended', ending: 'error', text, ...conversationOf(message) })
  },
  tbenchCommand({ authCoordinator, authVerified, localOnlyMode, typedCommands }, message, acknowledge) {
    const typed = trimmedTextOf(message.commandText)
    if (!typed) return acknowledge(false)
    if (!authVerified && !localOnlyMode) authCoordinator.enterLocalOnlyMode()
    const command = typed.startsWith('/') ? typed : `/tbench ${typed}`
    acknowledge(typedCommands.run(command, trimmedTextOf(message.conversationId)))
  },
}

function takePrompt(runtime: DesktopRuntime, message: AgentMessage, acknowledge: Acknowledge): void {
  const model = trimmedTextOf(message.model) ?? runtime.prefs.selectedModel
  const isAllowed =
    shouldBypassCloudAuthForSubmit(model) || (runtime.authVerified && runtime.authManager.isAuthenticated)
  if (!isAllowed) askToSignIn(runtime, message)
  const typed = textOf(message.text) ?? ''
  if (isAllowed && runtime.typedCommands.isCommand(typed)) {
    acknowledge(runtime.typedCommands.run(typed, trimmedTextOf(message.conversationId)))
    return
  }
  const prompt = isAllowed ? readPrompt(message, model) : null
  acknowledge(prompt !== null)
  if (!prompt) return
  if (prompt.escalateFastPathRuleId) runtime.fastPath.router.recordExplicitEscalation(prompt.escalateFastPathRuleId)
  const { conversationId, steers, text } = prompt
  runtime.tavikControl.recordUiSubmission({ conversationId, text, model, steers })
  runtime.replyPreviews.forget(conversationId)
  runtime.prompts.send(prompt)
}

function askToSignIn({ authCoordinator, localOnlyMode, windowBus }: DesktopRuntime, message: AgentMessage): void {
  if (localOnlyMode) {
    const reason = 'Log in for cloud models, or pick a local model.'
    windowBus.pushEventToWeb({ kind: 'error', message: reason, ...conversationOf(message) })
  } else authCoordinator.pushAuthStateToWeb(null)
}

function conversationOf(message: AgentMessage): { conversationId?: string } {
  const conversationId = trimmedTextOf(message.conversationId)
  return conversationId ? { conversationId } : {}
}
