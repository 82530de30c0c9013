import { cancel, set } from '#platform/page/index.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import { unknownCredits } from '../../cloud/records/credits.ts'
import { isEmptyDraft } from '../../session/drafts.ts'
import { isSignedInOrLocal } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppStep } from '../model/app-shape.ts'
import { FetchAppCredits } from '../model/commands/account.ts'
import {
  HydrateAppConvex,
  ListMoreConversations,
  ListNewestConversations,
  LoadAppConversation,
} from '../model/commands/conversations.ts'
import { FetchAppEnvironments } from '../model/commands/environments.ts'
import { FocusComposer, ForgetCloudAccess } from '../model/commands/page.ts'
import { FetchAppProjectWorkspace, FetchAppTeamDetails, FetchAppTeamsProjects } from '../model/commands/teams.ts'
import { draftIn, initialComposer } from '../model/composer-fields.ts'
import { initialEnvironments } from '../model/environments.ts'
import { noRequests } from '../model/requests.ts'
import { noTeamsProjects } from '../model/teams-projects.ts'
import { emptyTranscript } from '../model/transcript.ts'
import { noWork } from '../model/work.ts'

/** The sign-in form with nothing under way, and nothing to say. */
const idleLogin = {
  loginPendingAction: 'none',
  loginError: null,
  loginInfo: null,
  loginCode: '',
  sessionHasEnded: false,
} as const

/** Someone is signed in. If they weren't, what their account has is loaded; of conversations only when none is shown. */
export function enterAccount(model: AppModel, account: { accountId: string; email: string; label: string }): AppStep {
  const { accountId } = account
  const isNew = accountId !== '' && accountId !== model.hydratedAccountId
  const lastAccountId = model.hydratedAccountId || model.awaitedAccountId
  const [own, ...forgotten] = isNew && !['', accountId].includes(lastAccountId) ? resetAccount(model) : [model]
  const loadsConversations = isNew && own.messages.length === 0 && !own.streaming && !own.submitting
  const next = set(own, {
    ...(isNew && { unsent: unsentHere(own) }),
    authState: 'signed_in',
    authAccountId: accountId,
    awaitedAccountId: '',
    authEmail: account.email,
    authLabel: account.label,
    loggedInEmail: '',
    ...idleLogin,
    ...(isNew && { hydratedAccountId: accountId, conversationsLoading: loadsConversations }),
  })
  const { activeTeamId, rememberedTeamId, loaded } = next.tp
  const hasJustSignedIn = model.authState !== 'signed_in' || model.authAccountId !== accountId
  return [
    next,
    ...forgotten,
    // They are there at once; whatever else answers later adds to them.
    isNew && ListNewestConversations({ accountId }),
    hasJustSignedIn && loadAgain(next),
    isNew &&
      (loadsConversations || lastAccountId !== accountId) &&
      HydrateAppConvex({ accountId, ...beginningOf(next) }),
    hasJustSignedIn && FetchAppCredits({ teamId: activeTeamId }),
    hasJustSignedIn && FetchAppTeamsProjects({ activeTeamId, rememberedTeamId, loaded }),
    hasJustSignedIn && FetchAppEnvironments(),
    !isSignedInOrLocal(model.authState) && FocusComposer({ force: true }),
  ]
}

/** From now on the page does without the cloud. The conversations that this machine keeps are listed. */
export function enterLocalOnly(
  model: AppModel,
  { accountId: awaitedAccountId = '', email: loggedInEmail = '', label = 'Local Mode' } = {},
): AppStep {
  const { conversations, selectedModel } = model
  const isNew = model.authState !== 'local_only'
  const next = set(model, {
    authState: 'local_only',
    authAccountId: '',
    awaitedAccountId,
    authEmail: '',
    authLabel: label,
    loggedInEmail,
    ...idleLogin,
    credits: unknownCredits,
    conversationsLoading: isNew && conversations.length === 0,
    selectedModel: shouldBypassCloudAuthForSubmit(selectedModel) ? selectedModel : AGENT_TAVIK_MODEL_OPTION_ID,
    ...(isNew && { unsent: unsentHere(model) }),
  })
  return [
    next,
    isNew && ListNewestConversations({ accountId: '' }),
    isNew && loadAgain(next),
    isNew &&
      HydrateAppConvex({
        accountId: '',
        ...beginningOf(next),
        ...(awaitedAccountId && { awaitedAccountId }),
      }),
    !isSignedInOrLocal(model.authState) && FocusComposer({ force: true }),
  ]
}

/** The conversation that somebody waits for was asked for elsewhere, and that answer counts no more. */
const loadAgain = ({
  authAccountId: accountId,
  conversationLoadGen: gen,
  loadingConversationId: conversationId,
}: AppModel) => conversationId !== '' && LoadAppConversation({ accountId, conversationId, gen })

const beginningOf = ({ askedFolder: folder, placeBefore: before }: AppModel) => ({
  ...(before && { before }),
  ...(folder && { folder }),
})

/** Whoever is at work when they sign in or out stays where they are, and what else was written there joins it. */
function unsentHere(model: AppModel) {
  const isAtWork = model.messages.length > 0 || !isEmptyDraft(draftIn(model))
  return isAtWork && model.unsent !== 'unasked' ? 'wanted' : 'unasked'
}

/**
 * Forgets all that belongs to the account: conversations, what was about to be said in them, teams, credits. The next
 * person must neither see nor continue it. Whoever calls this says which state follows.
 */
export function resetAccount(model: AppModel): AppStep {
  const { composerDispatchMode, env, nextSeq, tbenchTasks, tp } = model
  const { environments, hosts, cachedRepos } = initialEnvironments
  const next = set(model, {
    authAccountId: '',
    awaitedAccountId: '',
    authEmail: '',
    authLabel: '',
    loggedInEmail: '',
    hydratedAccountId: '',
    accountGen: model.accountGen + 1,
    credits: unknownCredits,
    creditsBusy: false,
    creditsError: null,
    creditsInfo: null,
    conversations: [],
    listedUntil: null,
    conversationsLoading: false,
    sidebarSearchOpen: false,
    sidebarSearchQuery: '',
    foundConversations: [],
    renamingConversationId: null,
    renameConversationDraft: '',
    ...emptyTranscript,
    ...initialComposer,
    placeBefore: null,
    ...noWork,
    ...noRequests,
    composerDispatchMode,
    nextSeq,
    tbenchTasks,
    rightPaneMode: 'closed',
    rightPaneExpanded: false,
    recoveryModalOpen: false,
    toastNotice: null,
    toastUndo: null,
    tp: { ...noTeamsProjects, rememberedTeamId: tp.rememberedTeamId },
    env: { ...env, environments, hosts, cachedRepos, loaded: false, loading: false, error: null },
    // What still comes for the old account finds another generation.
    conversationLoadGen: model.conversationLoadGen + 1,
    attachmentGen: model.attachmentGen + 1,
    flushGen: model.flushGen + 1,
  })
  return [
    next,
    ForgetCloudAccess(),
    ...[
      HydrateAppConvex,
      ListNewestConversations,
      ListMoreConversations,
      FetchAppCredits,
      FetchAppTeamsProjects,
      FetchAppTeamDetails,
      FetchAppProjectWorkspace,
      FetchAppEnvironments,
    ].map(cancel),
  ]
}
