/*
 * Takes what a page sends for an agent and queues it as a prompt, runs it as a typed command or
 * turns it down. takePrompt checks the sign-in against the model, then reads the message; text
 * without attachments that is a command goes to runCommand, the rest to the prompt queue. Each
 * path calls acknowledge once, and other windows hear of a queued prompt only after it is stored.
 */
import type { PageMessage, PromptMethod } from '#shared/ipc/events.ts'
import { textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import { redactCloudTunnelInvites } from '#shared/net/cloud-invite.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { untilLeft } from '../../base/person.ts'
import { bringBack } from '../bring-back.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { type Prompt, readPrompt } from './read-prompt.ts'

type Acknowledge = (accepted: boolean) => void
type Handler = (runtime: DesktopRuntime, message: PageMessage, acknowledge: Acknowledge) => void

/** What a person says to an agent. The page waits for each to be acknowledged, however long that takes. */
export const promptMessages: Readonly<Record<PromptMethod, Handler>> = {
  submit: takePrompt,
  steer: takePrompt,
  // Acknowledges before it reports the end, because a page takes an end that comes earlier for
  // that of the turn before.
  delegateDirect({ windowBus }, message, acknowledge) {
    acknowledge(true)
    const text = 'Only Agent Tavik is enabled.'
    windowBus.pushEventToWeb({ kind: 'ended', ending: 'error', text, ...conversationOf(message) })
  },
  tbenchCommand(runtime, message, acknowledge) {
    const typed = trimmedTextOf(message.commandText)
    if (!typed) return acknowledge(false)
    const { authCoordinator, authVerified, localOnlyMode } = runtime
    if (!authVerified && !localOnlyMode) authCoordinator.enterLocalOnlyMode()
    // "run x" becomes "/tbench run x", while "/help" stays as it is.
    acknowledge(runCommand(runtime, message, typed.startsWith('/') ? typed : `/tbench ${typed}`))
  },
}

function takePrompt(runtime: DesktopRuntime, message: PageMessage, acknowledge: Acknowledge): void {
  const model = trimmedTextOf(message.model) ?? runtime.prefs.selectedModel
  // Judged by the model of this message, which may differ from the selected one. Local-only mode
  // alone doesn't let a cloud model through.
  const isAllowed =
    shouldBypassCloudAuthForSubmit(model) || (runtime.authVerified && runtime.authManager.isAuthenticated)
  if (!isAllowed) askToSignIn(runtime, message)
  // Null stands for both a missing sign-in and a message that says nothing, so one check below
  // declines either.
  const prompt = isAllowed ? readPrompt(message, model) : null
  const typed = textOf(message.text) ?? ''
  // A command is handed its text alone, so anything with a picture or file goes as a prompt, even
  // if it reads like a command.
  const hasAttachments = Boolean(prompt && (prompt.images.length > 0 || prompt.files.length > 0))
  if (!prompt) acknowledge(false)
  else if (!hasAttachments && runtime.typedCommands.isCommand(typed)) acknowledge(runCommand(runtime, message, typed))
  else {
    // Taken now, since the answer comes later: if the person has left by then, nothing is shown or
    // recorded.
    const left = untilLeft()
    runtime.prompts.send(prompt, (isKept) => {
      acknowledge(isKept)
      if (isKept && !left.aborted) tellOfPrompt(runtime, prompt)
    })
  }
}

function tellOfPrompt(runtime: DesktopRuntime, prompt: Prompt): void {
  const { fastPath, replyPreviews, tavikControl } = runtime
  showInOtherWindows(runtime, prompt)
  if (prompt.escalateFastPathRuleId) fastPath.router.recordExplicitEscalation(prompt.escalateFastPathRuleId)
  tavikControl.recordUiSubmission(prompt)
  replyPreviews.forget(prompt.conversationId)
  bringBack(prompt.conversationId).catch((error) => logNonFatalError('desktop/prompts', error, 'bring-back'))
}

/** Whether it runs. Those who follow the chat see it as any other prompt. */
function runCommand(runtime: DesktopRuntime, message: PageMessage, text: string): boolean {
  const { tavikControl, typedCommands } = runtime
  const conversationId = trimmedTextOf(message.conversationId) ?? ''
  const isTaken = typedCommands.run(text, conversationId, { isBehind: message.isBehind === true })
  if (!isTaken) return false
  const said = { conversationId, text: redactCloudTunnelInvites(text), turnId: trimmedTextOf(message.turnId) }
  showInOtherWindows(runtime, { ...said, model: '' })
  tavikControl.recordUiSubmission({ conversationId, text, steers: false })
  return true
}

type SaidInWindow = Pick<Prompt, 'conversationId' | 'text' | 'model' | 'turnId'>

function showInOtherWindows({ windowBus }: DesktopRuntime, { conversationId, text, model, turnId }: SaidInWindow) {
  // With an empty conversationId, as a new chat may send, or without a turnId no window is told.
  if (conversationId && turnId) windowBus.pushEventToWeb({ kind: 'prompted', conversationId, text, model, turnId })
}

function askToSignIn({ authCoordinator, localOnlyMode, windowBus }: DesktopRuntime, message: PageMessage): void {
  // In local-only mode the chat gets the reason as an error; otherwise the page is sent the
  // sign-in state.
  if (localOnlyMode) {
    const reason = 'Log in for cloud models, or pick a local model.'
    windowBus.pushEventToWeb({ kind: 'error', message: reason, ...conversationOf(message) })
  } else authCoordinator.pushAuthStateToWeb(null)
}

function conversationOf(message: PageMessage): { conversationId?: string } {
  const conversationId = trimmedTextOf(message.conversationId)
  return conversationId ? { conversationId } : {}
}
