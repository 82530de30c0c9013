/*
 * Turns each message from the host, the cloud or a card on the page into the next model, together
 * with the commands that follow from it. Agent events go through `reduceWorkerEvent` first, and
 * the handler adds its own requests to what that returns. Cloud messages carry an `accountId` and
 * are dropped when it isn't the account of the model. Questions and permissions share one pattern:
 * asking replaces an entry with the same id, answering marks it as being submitted, and a later
 * message removes it or frees it again. In a returned list, `false` stands for no command.
 */
import { set } from '#platform/page/index.ts'
import { isOfAccount } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import { ConnectAppGitHub, FetchAppCredits } from '../model/commands/account.ts'
import { ListNewestConversations } from '../model/commands/conversations.ts'
import { FocusComposer, FollowThread } from '../model/commands/page.ts'
import { FetchLocalModelState } from '../model/commands/providers.ts'
import { ReplyPermission, ReplyQuestion } from '../model/commands/work.ts'
import type { SessionMessages } from '../model/messages/session.ts'
import { requestsIn } from '../model/requests.ts'
import { reduceWorkerEvent } from './events/reduce.ts'
import { flushText } from './events/show-text.ts'
import { showToast } from './show-toast.ts'

/** What arrives from the host and from the cloud while the person works. */
export const sessionHandlers: AppHandlers<SessionMessages> = {
  WorkerEvent: (model, { event, at }, { page }, fresh) => {
    // This event only asks for a new look at the credits, so it never reaches the reducer. It
    // takes the same way as a click on refresh and marks the credits as busy.
    if (event.kind === 'creditsRefresh') return model.authState === 'signed_in' ? fetchCredits(model) : model
    const [next, ...requests] = reduceWorkerEvent(model, event, at, fresh, page)
    // The sign-in state is read from `next`, since the event may have changed it. This lookup
    // doesn't set `creditsBusy`, so on its own it leaves no error behind if it fails.
    const hasPaid = event.kind === 'ended' && next.authState === 'signed_in'
    return [
      next,
      ...requests,
      event.kind === 'auth' && page.desktop && !next.localModel && FetchLocalModelState(),
      hasPaid && FetchAppCredits({ teamId: next.tp.activeTeamId }),
    ]
  },
  // A newer generation makes timers that were set earlier worthless: with `flushGen` 3, a timer of
  // generation 2 leaves the model alone.
  IdleFlushElapsed: (model, { gen, at }) => (gen === model.flushGen ? flushText(model, at) : model),
  FadeSettled: (model, { messageId }) => {
    // An unknown id gives -1, and `messages[-1]` is undefined, so the guard below also covers a
    // message that has gone meanwhile.
    const index = model.messages.findLastIndex(({ id }) => id === messageId)
    const message = model.messages[index]
    // A message that is still streaming keeps its fade, because more text may come.
    if (!message?.fadeActive || message.streaming) return model
    return set(model, { messages: model.messages.with(index, { ...message, fadeActive: false }) })
  },
  DismissedToast: (model, { gen }) => {
    // A timer sends the generation of its toast, a person sends none. If toast 4 has replaced
    // toast 3, the timer of toast 3 must not close toast 4.
    if (gen !== undefined && gen !== model.toastGen) return model
    // The button with which the person closed it had the focus.
    return [set(model, { toastNotice: null, toastUndo: null }), gen === undefined && FocusComposer({})]
  },

  CloudRefused: (model, { notice }) => showToast(model, notice),
  CreditsClickedRefresh: fetchCredits,
  // A null answer keeps the credits known so far. The error is added only while `creditsBusy` was
  // still true in the old model, which is why the check reads `model` and not the new values.
  CreditsStatusLoaded: (model, { credits }) =>
    set(model, {
      creditsBusy: false,
      credits: credits ?? model.credits,
      // Nobody waits for what the page looks up by itself.
      ...(!credits && model.creditsBusy && { creditsError: 'The credits could not be loaded. Try again later.' }),
    }),
  // The order of the spreads matters: what was told overrides what was known, and the fields
  // written after it override both. A GitHub connection that is already known survives a message
  // without a login, since only `GitHubStatusLiveSynced` may take it away here.
  CreditsLiveSynced: (model, { accountId, credits: told }) => {
    if (!isOfAccount(model, accountId)) return model
    const { credits } = model
    return set(model, {
      credits: {
        ...credits,
        ...told,
        loaded: true,
        // The starter grant is closed, whatever the cloud says of it.
        eligibleToClaim: false,
        starterClaimsRemaining: 0,
        starterCapReached: true,
        githubConnected: credits.githubConnected || told.githubLogin !== null,
        githubLogin: credits.githubLogin ?? told.githubLogin,
      },
    })
  },
  CreditsClickedConnectGitHub: (model) => [
    set(model, { creditsBusy: true, creditsError: null, creditsInfo: null }),
    ConnectAppGitHub(),
  ],
  CreditsGitHubConnectSettled: (model, { ok, message }) =>
    set(model, { creditsBusy: false, creditsError: ok ? null : message, creditsInfo: ok ? message : null }),
  GitHubStatusLiveSynced: (model, { accountId, connected, login }) => {
    if (!isOfAccount(model, accountId)) return model
    const { credits } = model
    // Disconnecting clears the login and the right to claim. Connecting without a login keeps the
    // known one, and it can't grant the right to claim, only leave it as it was.
    const synced = set(model, {
      credits: set(credits, {
        githubConnected: connected,
        githubLogin: connected ? (login ?? credits.githubLogin) : null,
        eligibleToClaim: connected && credits.eligibleToClaim,
      }),
    })
    // Compared with the credits from before the change, so that only the step from unconnected to
    // connected asks, not each repeated status.
    const mayBringCredits = connected && !credits.githubConnected && !credits.starterClaimed
    return [synced, mayBringCredits && FetchAppCredits({ teamId: model.tp.activeTeamId })]
  },
  AccountProfileLiveSynced: (model, { accountId, email, displayName }) => {
    if (!isOfAccount(model, accountId)) return model
    const authEmail = email ?? model.authEmail
    const hasOwnLabel = model.authLabel !== '' && model.authLabel !== model.authEmail
    return set(model, { authEmail, authLabel: displayName ?? (hasOwnLabel ? model.authLabel : authEmail) })
  },

  QuestionAskedReceived: (model, { question }) => {
    // Removing the id first prevents duplicates, and also drops the error and the submitting mark
    // of an earlier round. The question then stands last.
    const closed = closeQuestion(model, question.id)
    const pendingQuestions = [...closed.pendingQuestions, question]
    return [set(closed, { pendingQuestions }), isAskedHere(model, question) && FollowThread()]
  },
  QuestionResolvedReceived: (model, { id }) => closeQuestion(model, id),
  // Merging only adds or replaces. A pending question that the list lacks stays until it is
  // resolved.
  PendingQuestionsHydrated: (model, { questions }) =>
    set(model, { pendingQuestions: mergeById(model.pendingQuestions, questions) }),
  // The question stays in the list while its answer is on the way, so that a refusal has a card to
  // appear on. The old error goes at once.
  QuestionSubmitted: (model, { id, sessionId, answerJson }) => [
    set(model, { questionSubmittingId: id, questionErrors: without(model.questionErrors, id) }),
    ReplyQuestion({ id, sessionId, cancel: false, answerJson }),
  ],
  QuestionCancelled: (model, { id, sessionId }) => [
    set(model, { questionSubmittingId: id, questionErrors: without(model.questionErrors, id) }),
    ReplyQuestion({ id, sessionId, cancel: true }),
  ],
  // Only success removes the question. After a failure it can be answered again, with the new
  // error or, if none was given, without the old one.
  QuestionReplySettled: (model, { id, ok, error }) => {
    if (ok) return [closeQuestion(model, id), FocusComposer({})]
    // Another question may have been submitted in the meantime, so its mark is left alone.
    return set(model, {
      questionSubmittingId: model.questionSubmittingId === id ? null : model.questionSubmittingId,
      questionErrors: error ? { ...model.questionErrors, [id]: error } : without(model.questionErrors, id),
    })
  },

  PermissionAskedReceived: (model, { permission }) => {
    // The same replacement as for questions: one entry for each id, the newest last.
    const closed = closePermission(model, permission.id)
    const pendingPermissions = [...closed.pendingPermissions, permission]
    return [set(closed, { pendingPermissions }), isAskedHere(model, permission) && FollowThread()]
  },
  PermissionResolvedReceived: (model, { id }) => closePermission(model, id),
  ChatStatesReceived: (model, { chatStates }) => {
    // Of a conversation that has begun in another window the cloud tells, where there is an account.
    const isNews = (id: string) => !(id in model.chatStates) && !model.conversations.some((known) => known.id === id)
    // The new ids are compared with the old `chatStates`. Since the states are stored in either
    // case, an id counts as news only the first time, and the list isn't requested again with
    // every change of state.
    const lacksSome = model.authState === 'local_only' && Object.keys(chatStates).some(isNews)
    const told = set(model, { chatStates })
    return lacksSome ? [told, ListNewestConversations({ accountId: model.authAccountId })] : told
  },
  PendingPermissionsHydrated: (model, { permissions }) =>
    set(model, { pendingPermissions: mergeById(model.pendingPermissions, permissions) }),
  PermissionAnswered: (model, answer) => [
    set(model, { permissionSubmittingId: answer.id }),
    ReplyPermission(answer),
    // The button can't keep the focus.
    FocusComposer({}),
  ],
  // The card goes when the host says that the request is settled, or doesn't know it any more.
  PermissionReplySettled: (model, { id, ok }) => (ok ? model : closePermission(model, id)),
}

/** Nobody is taken away from what they read for a card that isn't shown there. */
const isAskedHere = ({ conversationId }: AppModel, request: { readonly conversationId?: string }) =>
  requestsIn(conversationId, [request]).length > 0

/**
 * Sets the busy mark on which `CreditsStatusLoaded` relies to tell a person that the lookup
 * failed. Requesting the credits without it keeps a failure silent.
 */
function fetchCredits(model: AppModel): AppStep {
  return [set(model, { creditsBusy: true, creditsError: null }), FetchAppCredits({ teamId: model.tp.activeTeamId })]
}

/**
 * Clears the three places that hold something about a question, so that none outlives it. An id
 * that isn't pending does no harm, which lets a settled reply and a resolved message arrive in
 * either order.
 */
function closeQuestion(model: AppModel, id: string): AppModel {
  return set(model, {
    pendingQuestions: model.pendingQuestions.filter((question) => question.id !== id),
    questionSubmittingId: model.questionSubmittingId === id ? null : model.questionSubmittingId,
    questionErrors: without(model.questionErrors, id),
  })
}

/**
 * Permissions have no errors of their own, so only the list and the submitting mark are cleared.
 */
function closePermission(model: AppModel, id: string): AppModel {
  return set(model, {
    pendingPermissions: model.pendingPermissions.filter((permission) => permission.id !== id),
    permissionSubmittingId: model.permissionSubmittingId === id ? null : model.permissionSubmittingId,
  })
}

/** Known entries keep their place. */
function mergeById<Item extends { id: string }>(known: readonly Item[], told: readonly Item[]): readonly Item[] {
  // A `Map` keeps the place of a key's first entry but takes its last value: known a, b and told
  // b', c give a, b', c.
  return [...new Map([...known, ...told].map((item) => [item.id, item])).values()]
}

function without(errors: AppModel['questionErrors'], id: string): AppModel['questionErrors'] {
  // Builds a new object and leaves the old model's errors untouched. An absent id simply yields a
  // copy.
  const { [id]: _, ...others } = errors
  return others
}
