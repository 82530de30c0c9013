/*
 * Takes each event of the engine host and spreads it: to the features, to open requests and reply
 * previews, to the pages, and to the person as a notification. `passOn` chooses by kind, and
 * `closeTurn` does the work that the end of a turn brings. The chat states follow last, because
 * they are worked out from the open requests that `passOn` has just changed. Nothing is awaited
 * here; checks and refreshes run on, and their failures are logged.
 */
import { DesktopIpcChannels } from '#shared/ipc/channels.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { isSmokeExit } from '../../base/env/smoke-env.ts'
import { untilLeft } from '../../base/person.ts'
import { desktopShell } from '../../base/shell.ts'
import type { EndedEvent, EngineHostEvent } from '../../host/ipc/host-event.ts'
import { showDesktopNotification } from '../../host/windows/notification.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

/** Ids of the engine's own requests. Outside agents have others, and also ask when no turn runs. */
const engineRequest = /^(per|frm)_/

/** Passes on what the engine host tells: to the pages, and to a person who is looking elsewhere. */
export function createEngineEventBridge(getRuntime: () => DesktopRuntime): (event: EngineHostEvent) => void {
  // The runtime is fetched anew for each event, so the bridge can be made before there is one.
  return (event) => {
    const runtime = getRuntime()
    runtime.features.tell('onEngineEvent', event)
    passOn(runtime, event)
    runtime.chatStates.follow(event)
  }
}

/**
 * A case that breaks goes on to the last line, which pushes the event to the pages as it is. One
 * that returns doesn't.
 */
function passOn(runtime: DesktopRuntime, event: EngineHostEvent): void {
  const { logger, openRequests, replyPreviews, windowBus } = runtime
  switch (event.kind) {
    case 'ready':
      logger.info('engine', 'The engine is ready')
      return
    case 'turn_started':
    case 'steered':
      replyPreviews.forget(event.conversationId)
      break
    case 'session_wakeups_sync': {
      // Only the latest wakeup is told. Empty text counts as none, so its error comes next and
      // then the fixed sentence; an empty list notifies nobody.
      const last = event.wakeups.at(-1)
      const news = last?.text || last?.errorText || 'Subagent update ready.'
      if (event.notify && last) notify(runtime, event, 'Finished', news)
      break
    }
    case 'answer_started':
      replyPreviews.beginAnswer(event.conversationId, event.again)
      break
    case 'reply':
      replyPreviews.add(event.conversationId, event.text)
      break
    case 'permission_asked': {
      const { kind: _, ...request } = event
      openRequests.add({ kind: 'permission', request })
      // Without a message the wish is put together: action `read` on `a` and `b` gives "read: a,
      // b".
      const wish = request.message || `${request.action}: ${request.resources.join(', ')}`
      callPerson(runtime, event, 'Approval needed', wish)
      logger.info('permission', `Asked ${request.action} (${request.id})`)
      return
    }
    case 'permission_replied':
      openRequests.resolve(event.id, event.reply)
      logger.info('permission', `Replied ${event.reply} (${event.id})`)
      return
    case 'question_asked': {
      const { kind: _, ...request } = event
      openRequests.add({ kind: 'question', request })
      callPerson(runtime, event, 'Question waiting', request.title || 'Waiting for your answer.')
      break
    }
    case 'question_resolved':
      openRequests.resolve(event.id, event.status)
      return
    case 'usage': {
      const { kind: _, ...usage } = event
      windowBus.pushIdeEventToWeb({ kind: 'usage', usage })
      return
    }
    case 'auth_lost':
      logger.warn('auth', `Engine reported unrecoverable auth failure (${event.status}: ${event.reason})`)
      checkAccount(runtime, 'auth-required-verify')
      return
    case 'ended':
      // Runs before the event is pushed, so pages hear that the requests are closed before they
      // hear that the turn has ended.
      closeTurn(runtime, event)
  }
  windowBus.pushEventToWeb(event)
}

function closeTurn(runtime: DesktopRuntime, event: EndedEvent): void {
  const { conversationId, ending } = event
  const { engine, logger, openRequests, replyPreviews, windowBus } = runtime
  // Has to be read before it is forgotten on the next line, as the notification below still needs
  // it.
  const preview = replyPreviews.read(conversationId)
  replyPreviews.forget(conversationId)

  // A prompt that couldn't begin ends, too, while the agent may still work on the one before.
  if (!engine.isTurnActive(conversationId)) {
    const sessionId = engine.resolveSessionIdForConversation(conversationId)
    const { permissions, questions } = openRequests.list()
    // `list` returns copies, so requests can be resolved while the loop runs. Without an answer, a
    // permission is rejected and a question cancelled.
    for (const request of [...permissions, ...questions]) {
      if (request.sessionId === sessionId && engineRequest.test(request.id)) openRequests.resolve(request.id)
    }
  }

  // A turn that has failed or was interrupted gives no such notification.
  if (ending === 'finished' || ending === 'length') notify(runtime, event, 'Finished', preview || 'Turn finished.')
  if (ending === 'auth_required') checkAccount(runtime, 'turn-ended-auth-verify')
  logger.info('engine', `Turn ended (${ending})`)
  // The agent may have changed files up to the end, so the answer of a read already under way
  // won't do.
  windowBus.refreshGitStatusAndPush({ fresh: true }).catch(report('turn-ended-git-refresh'))
  windowBus.pushIdeEventToWeb({ kind: 'diagnostics', diagnostics: engine.getDiagnostics() })
}

/** A notification leads to its chat. */
interface OfChat {
  readonly conversationId?: string
}

/** An agent waits for an answer. */
function callPerson(runtime: DesktopRuntime, chat: OfChat, title: string, body: string): void {
  const window = runtime.windowBus.primaryWindow()
  // With no window at all, attention is asked for as well. Smoke runs ask for none.
  if (!window?.isFocused() && !isSmokeExit()) desktopShell.app.requestAttention()
  notify(runtime, chat, title, body)
}

function notify({ prefs, windowBus }: DesktopRuntime, { conversationId }: OfChat, title: string, body: string): void {
  const window = windowBus.primaryWindow()
  // Taken when the notification is shown, not when it is clicked: a later click has to be measured
  // against the person it was meant for.
  const left = untilLeft()
  showDesktopNotification(window, prefs.notificationsEnabled, title, body, () => {
    const event: AgentWorkerEvent = { kind: 'programmatic_ui_sync', conversationId }
    if (conversationId && !left.aborted) window?.page.send(DesktopIpcChannels.EVENT, event)
  })
}

/** Whether the session has really ended. A cloud that can't say so for the moment has ended nothing. */
function checkAccount({ authCoordinator, localOnlyMode }: DesktopRuntime, context: string): void {
  if (!localOnlyMode) authCoordinator.verifyAuthStateAsync({ background: true }).catch(report(context))
}

/**
 * Takes the context first, so that the result can be handed straight to `catch`.
 */
const report = (context: string) => (error: unknown) => logNonFatalError('desktop/engine-event-bridge', error, context)
