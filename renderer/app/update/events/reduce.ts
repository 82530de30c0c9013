/*
 * Turns an event pushed by the host into the next model and the requests that go with it, as one
 * step whose first item is the model. Account, folder, update and theme events are applied
 * whatever the login state; those about turns and work pass a check that the app is in use first.
 * An event may name no conversation, and then it counts for the shown one or, for most turn
 * events, for the one that is running. Turns in the shown and in background conversations go to
 * different reducers, and their results meet again so that the end of a turn can add requests for
 * saving and for follow-ups.
 */
import { type Fresh, set } from '#platform/page/index.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import { darklit } from '#shared/theme/darklit.ts'
import { isKeptInCloud, isSignedInOrLocal } from '../../model/account.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { noFilesShown } from '../../model/chat-info.ts'
import { ApplyTheme, FocusField } from '../../model/commands/page.ts'
import { SaveLeftTurn } from '../../model/commands/turns.ts'
import { TakeFollowUps } from '../../model/commands/unsent.ts'
import type { PageFacts } from '../../model/page-facts.ts'
import type { AppMessage } from '../../model/transcript.ts'
import { ownersIn } from '../../model/unsent.ts'
import { enterAccount, enterLocalOnly, resetAccount } from '../account.ts'
import { showToast } from '../show-toast.ts'
import { endsWell } from './end-answer.ts'
import { followPrompt } from './follow-prompt.ts'
import { followRevert } from './follow-revert.ts'
import { reduceBackgroundTurn } from './reduce-background-turn.ts'
import { addProgrammaticPrompt, followControl } from './reduce-programmatic.ts'
import { reduceShownTurn } from './reduce-shown-turn.ts'
import { reduceWork } from './reduce-work.ts'
import { setTurn, type Turn, type TurnEvent, turnOf } from './turn.ts'

/** Applies an event that the host has pushed. `at` is when it arrived. */
export function reduceWorkerEvent(
  model: AppModel,
  event: AgentWorkerEvent,
  at: number,
  fresh: Fresh,
  page: PageFacts,
): AppStep {
  switch (event.kind) {
    case 'auth':
      return followAccount(model, event)
    case 'cwd': {
      const { conversationId = model.conversationId } = event
      // A folder of another conversation counts only while the page has none. With '/a' open, '/b'
      // from a background conversation gives '' here, so '/a' stays and just the recent folders
      // change.
      const cwd = conversationId === model.conversationId || !model.cwd ? event.cwd.trim() : ''
      const folders = event.recentCwds.filter((folder) => folder.trim())
      // Blank entries are dropped first. An empty list falls back to the folder of this event, and
      // without one to the list known so far.
      const recentCwds = folders.length > 0 ? folders : cwd ? [cwd] : model.recentCwds
      // Files are cleared only on a real change, so hearing the same folder again leaves them
      // shown.
      const hasMoved = cwd !== '' && cwd !== model.cwd
      return [
        set(model, {
          cwd: cwd || model.cwd,
          recentCwds,
          ...(hasMoved && noFilesShown),
          ...(event.isChosen && { askedFolder: cwd, attachmentError: null }),
        }),
      ]
    }
    case 'update': {
      const { kind: _, ...updateState } = event
      return [set(model, { updateState })]
    }
    case 'appVersion':
      return [set(model, { appVersion: event.version })]
    case 'colorTheme':
      return [set(model, { colorTheme: darklit.id }), ApplyTheme({ id: darklit.id })]
    case 'error':
      return showRefusal(model, event)
    case 'programmatic_ui_sync':
      return followControl(model, event, page)
    case 'programmatic_prompt':
      return addProgrammaticPrompt(model, event, at, fresh, page)

    // Both are handled where the messages of these areas are.
    case 'creditsRefresh':
    case 'question_asked':
      return [model]
  }
  // From here on events touch conversations, so they are dropped while nothing is in use. The
  // login events have to stay above this line, or nobody could get past it.
  if (!isInUse(model)) return [model]
  switch (event.kind) {
    case 'subagent_update':
    case 'subagent_activity':
    case 'subagents_sync':
    case 'job_update':
    case 'jobs_sync':
    case 'session_wakeups_sync':
      return reduceWork(model, event, at)
    case 'reverted':
      return followRevert(model, event)
    case 'prompted':
      return [followPrompt(model, event, at)]
    // What is left must fit TurnEvent. A new kind that isn't handled above and isn't part of that
    // type fails the type check here.
    default:
      return reduceTurn(model, event, at, fresh)
  }
}

/** Behind the login form, what was asked in "Local" goes on. Whoever has logged out has left nothing there. */
const isInUse = ({ authState, backgroundThreads, conversationId }: AppModel): boolean =>
  isSignedInOrLocal(authState) ||
  (authState === 'signed_out' && (conversationId !== '' || Object.keys(backgroundThreads).length > 0))

type EventOf<Kind> = Extract<AgentWorkerEvent, { kind: Kind }>

function followAccount(model: AppModel, { state, kind: _, hasEnded = false, ...account }: EventOf<'auth'>): AppStep {
  // The host says it again whenever it has checked. Nobody is disturbed by that.
  if (state === model.authState && account.accountId === (model.authAccountId || model.awaitedAccountId)) {
    // For the same account only details are refreshed. An empty label keeps the old one, and a
    // session once marked as ended stays so on this path.
    return [
      set(model, {
        ...(state === 'local_only' ? { loggedInEmail: account.email } : { authEmail: account.email }),
        authLabel: account.label || model.authLabel,
        sessionHasEnded: hasEnded || model.sessionHasEnded,
      }),
    ]
  }
  switch (state) {
    case 'signed_in':
      return enterAccount(model, account)
    case 'local_only':
      return enterLocalOnly(model, { ...account, label: account.label || undefined })
    case 'checking':
      // A check that starts during local use changes nothing, so local work isn't interrupted by
      // it.
      return [model.authState === 'local_only' ? model : set(model, { authState: 'checking' })]
    case 'signed_out': {
      // In local use with no account awaited or loaded there is nothing to leave, and a reset
      // would only throw the page back to the login form.
      if (model.authState === 'local_only' && !model.awaitedAccountId && !model.hydratedAccountId) return [model]
      const [forgotten, ...requests] = resetAccount(model)
      // Whether the account was kept in the cloud is read from the model before the reset, not
      // from the forgotten one.
      const next = set(forgotten, {
        authState: 'signed_out',
        loginScreen: 'email',
        loginCode: '',
        loginPendingAction: 'none',
        loginError: null,
        loginInfo: null,
        // Whoever logs out themselves goes on locally at once.
        sessionHasEnded: hasEnded || isKeptInCloud(model),
      })
      return [next, ...requests, FocusField({ testId: 'login-email-input' })]
    }
  }
}

/** All windows hear why a prompt was refused, or didn't reach the agent. It is shown where that was sent. */
function showRefusal(
  model: AppModel,
  { conversationId = model.conversationId, message, turnId }: EventOf<'error'>,
): AppStep {
  const isShown = conversationId === model.conversationId
  // This also guards turnOf and setTurn below, which take it for granted that the conversation
  // exists.
  if (!isShown && !(conversationId in model.backgroundThreads)) return [model]
  // The turn that it was said into goes on without it.
  const isLost = ({ awaitedTurnId }: AppMessage) => awaitedTurnId !== undefined && awaitedTurnId === turnId
  // An error without a turnId removes nothing: messages that await no turn have undefined there
  // too, and the check for undefined keeps the two from matching.
  const messages = turnOf(model, conversationId).messages.filter((message) => !isLost(message))
  const next = setTurn(model, conversationId, { messages })
  return isShown ? [set(next, { attachmentError: message })] : showToast(next, message)
}

function reduceTurn(model: AppModel, event: TurnEvent, at: number, fresh: Fresh): AppStep {
  // A start without a conversation belongs to the shown one, as nothing needs to be running yet.
  // Other events look for the turn at work.
  const { conversationId = event.kind === 'turn_started' ? model.conversationId : conversationAtWork(model) } = event
  const [next, ...requests] =
    conversationId === model.conversationId
      ? reduceShownTurn(model, event, at, fresh)
      : reduceBackgroundTurn(model, conversationId, event, at, fresh)
  if (event.kind !== 'ended') return [next, ...requests]
  // This asks the model from before the event, since the end may already have cleared the turn's
  // id in the next one.
  if (isKeptInCloud(model) && !hasInHand(model, conversationId))
    requests.push(SaveLeftTurn({ accountId: model.authAccountId || model.awaitedAccountId, conversationId }))
  // This asks the next model instead: if the conversation is streaming again by now, what waits
  // has to wait for that turn's end.
  if (!endsWell(event.ending) || isAtWork(next, conversationId)) return [next, ...requests]
  // What has waited for this in a window that is closed.
  const followUps = TakeFollowUps({ accountId: next.authAccountId, owners: ownersIn(next), conversationId })
  return [next, ...requests, followUps]
}

/** The turn of another window has no id here. */
const hasInHand = (model: AppModel, conversationId: string) =>
  (conversationId === model.conversationId ? model : model.backgroundThreads[conversationId])?.activeTurnId

const isAtWork = (model: AppModel, conversationId: string) =>
  conversationId === model.conversationId
    ? model.streaming
    : model.backgroundThreads[conversationId]?.streaming === true

/** The one that an event without a conversation belongs to. */
function conversationAtWork(model: AppModel): string {
  const isRunning = ({ streaming, submitting }: Turn) => streaming || submitting
  // The shown conversation wins over background ones. If 'a' is shown and idle while 'b' streams,
  // the result is 'b'; if neither runs, it is 'a'.
  const turn = isRunning(model) ? model : Object.values(model.backgroundThreads).find(isRunning)
  return (turn ?? model).conversationId
}
