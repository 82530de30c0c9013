import { set } from '#platform/page/index.ts'
import { same } from '#platform/page/same.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'
import { isOfAccount, isSignedInOrLocal } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import { collectChildSessionIds } from '../model/child-sessions.ts'
import {
  ListMoreConversations,
  LoadAppConversation,
  LoadEarlierMessages,
  SearchConversations,
  SetAppConversation,
  UpdateAppConversationMeta,
} from '../model/commands/conversations.ts'
import {
  FocusChat,
  FocusComposer,
  FocusField,
  FocusNextChat,
  FollowThread,
  PrefillComposer,
  RefreshCloud,
} from '../model/commands/page.ts'
import { SaveAppAssistantTurn } from '../model/commands/turns.ts'
import type { LeftDrafts } from '../model/composer-fields.ts'
import {
  type FoundConversation,
  mergeConversationSummaries,
  upsertConversationSummary,
} from '../model/conversations.ts'
import { withoutRetried } from '../model/join-transcripts.ts'
import type { ConversationMessages } from '../model/messages/conversations.ts'
import { AppMsg } from '../model/messages.ts'
import type { Place } from '../model/reload-memory.ts'
import { keepShown, sameMessageList } from '../model/reloaded-transcript.ts'
import type { ConvexHydrateResult } from '../model/results.ts'
import { applySessionWakeups } from '../model/session-wakeups.ts'
import { showConversation } from '../model/show-conversation.ts'
import { applySubagentStatusToActivity } from '../model/subagents.ts'
import { type AppMessage, canPutBack, isOfThisPage, lastMessageId } from '../model/transcript.ts'
import { readSentPrompt } from './compose-prompt.ts'
import { withFirstTitle } from './events/follow-revert.ts'
import { openProject } from './projects.ts'
import { showToast } from './show-toast.ts'

/** So many earlier messages come together. */
const MOST_AT_ONCE = 500

/** Which conversation is shown, and the sidebar that lists them. */
export const conversationHandlers: AppHandlers<ConversationMessages> = {
  ConvexHydrated: (asking, { result }, _, { now }) => {
    const { accountId, conversationId, messages } = result
    if (!isAskedFor(asking, accountId)) return asking
    const model = takeUnsent(asking, result)
    const { placeBefore } = model
    const broughtBack = draftBefore(model)
    const bringBack = broughtBack !== null && PrefillComposer({ text: broughtBack })
    const listed = set(model, {
      // From now on the draft is kept as it stands here.
      draft: broughtBack ?? model.draft,
      conversations: mergeConversationSummaries(model.conversations, result.conversations ?? []),
      conversationsLoading: false,
      listedUntil: result.listedUntil ?? null,
      placeBefore: null,
    })
    // What is typed while the page is loaded again goes on with what stood there, and stays in its conversation.
    const isTyping = placeBefore
      ? placeBefore.draft.trim() !== '' && placeBefore.conversationId !== conversationId
      : model.draft.trim() !== ''
    const hasBegun = hasWorkInHand(model) || isTyping
    const { canPutBack = false, earlier = '', lastEventSeq = 0 } = result
    if (hasBegun || !conversationId || (messages.length === 0 && !canPutBack)) return [listed, bringBack]
    const undoneAfter = canPutBack ? lastMessageId(messages) : null
    const shown = set(listed, { conversationId, earlier, undoneAfter, lastSyncedSeq: lastEventSeq })
    const [loaded, ...requests] = showLoaded(shown, messages, now)
    return [
      ...(result.resumedTurnId ? resumeTurn(loaded, result.resumedTurnId) : ([loaded] as const)),
      ...requests,
      tellHost(conversationId, collectChildSessionIds(messages)),
      bringBack,
    ]
  },
  ConversationsSynced: (model, { accountId, conversations, since }) => {
    if (!isOfAccount(model, accountId)) return model
    return set(model, { conversations: syncedList(model, conversations, since), conversationsLoading: false })
  },
  ConversationSynced: (model, { snapshot }, _, { now }) => {
    const { accountId, conversationId, lastEventSeq, updatedMs } = snapshot
    const isShown = conversationId !== '' && conversationId === model.conversationId && !model.loadingConversationId
    if (!isOfAccount(model, accountId) || !isShown || isBusy(model)) return model
    if (lastEventSeq > 0 && lastEventSeq < model.lastSyncedSeq) return model
    const { messages } = snapshot
    if (isBehind(messages, model.messages)) return model

    const summary = model.conversations.find(({ id }) => id === conversationId)
    const isNewer = summary !== undefined && updatedMs > summary.updatedMs
    const synced = set(model, {
      earlier: '',
      lastSyncedSeq: Math.max(model.lastSyncedSeq, lastEventSeq),
      conversations: isNewer
        ? upsertConversationSummary(model.conversations, { ...summary, updatedMs })
        : model.conversations,
    })
    return refreshMessages(synced, messages, now)
  },

  SelectedConversation: (model, { id: given }, { page }) => {
    const id = given.trim()
    if (!id || !isSignedInOrLocal(model.authState)) return model
    const found = model.foundConversations.find((conversation) => conversation.id === id)
    const [shown, ...requests] = showConversation(found ? listFound(model, found) : model, { id }, page)
    if (found?.archived) requests.push(saveEntry(model, found, { archived: false }))
    const isRefresh = id === model.conversationId && !model.loadingConversationId
    if (!isRefresh || model.authState !== 'signed_in' || isBusy(model)) return [shown, ...requests]
    const gen = model.conversationLoadGen + 1
    return [
      set(shown, { conversationLoadGen: gen }),
      ...requests,
      RefreshCloud(),
      LoadAppConversation({ accountId: model.authAccountId, conversationId: id, gen }),
    ]
  },
  ConversationLoaded: (model, { result }, _, { now }) => {
    const { accountId, conversationId, earlier = '', gen, ok, messages, lastEventSeq = 0 } = result
    const isExpected = gen === model.conversationLoadGen && conversationId === model.conversationId
    if (!isAskedFor(model, accountId) || !isExpected || isBusy(model)) return model
    const synced = set(model, { lastSyncedSeq: Math.max(model.lastSyncedSeq, lastEventSeq) })
    if (!model.loadingConversationId) {
      const isOld = lastEventSeq < model.lastSyncedSeq || isBehind(messages, model.messages)
      return ok && !isOld ? refreshMessages(set(synced, { earlier }), messages, now) : model
    }
    const settled = set(synced, { loadingConversationId: '' })
    if (!ok) return showToast(settled, 'This conversation could not be loaded.')
    const childIds = collectChildSessionIds(messages)
    const undoneAfter = result.canPutBack ? lastMessageId(messages) : null
    const begun = set(settled, { earlier, undoneAfter, messagesInFront: 0 })
    const [shown, ...requests] = showLoaded(begun, messages, now)
    // Taking the turn back had put its prompt into the message field.
    const putBack = canPutBack(model) && !result.canPutBack && messages.findLast(({ role }) => role === 'user')
    const isSaidAgain = putBack && readSentPrompt(putBack).prompt.trim() === model.draft.trim()
    return [
      withFirstTitle(shown),
      ...requests,
      isSaidAgain && PrefillComposer({ text: '' }),
      childIds.length > 0 && tellHost(conversationId, childIds),
    ]
  },
  ReachedBeginning: (model) => {
    const { conversationId, earlier: before, loadingConversationId } = model
    if (!before || loadingConversationId) return model
    // Whoever has read back so far goes on.
    const wanted = Math.min(model.messagesInFront, MOST_AT_ONCE)
    return [model, LoadEarlierMessages({ conversationId, before, wanted })]
  },
  EarlierMessagesLoaded: (model, { conversationId, before, earlier, messages }, _, { now }) => {
    if (conversationId !== model.conversationId || before !== model.earlier) return model
    const childIds = collectChildSessionIds(messages)
    const front = applySubagentStatusToActivity(messages, model.subagents, now)
    return [
      set(model, {
        earlier,
        messages: [...front, ...model.messages],
        messagesInFront: model.messagesInFront + front.length,
      }),
      childIds.length > 0 && tellHost(conversationId, [...childIds, ...collectChildSessionIds(model.messages)]),
    ]
  },
  StartedNewConversation: (model, _, { page }) =>
    isSignedInOrLocal(model.authState) ? showConversation(model, { id: '' }, page) : model,
  StartedNewProjectConversation: (model, { projectId }, { page }) => {
    if (!isSignedInOrLocal(model.authState)) return model
    const [next, ...requests] = showConversation(model, { id: '', projectId }, page)
    // The folder of the active project is open unless it is listed here.
    const expandedProjectIds = model.expandedProjectIds.filter((id) => id !== projectId)
    const [opened, ...further] = openProject(set(next, { expandedProjectIds }), projectId)
    return [opened, ...requests, ...further]
  },

  ToggledSidebar: (model) =>
    isSignedInOrLocal(model.authState) ? set(model, { sidebarOpen: !model.sidebarOpen }) : model,
  ClosedSidebar: (model) => set(model, { sidebarOpen: false }),
  // What stands beside the conversation would cover or squeeze it.
  ChangedColumns: (model, { columns }) =>
    model.focusMode ? model : set(model, { sidebarOpen: columns > 1, chatInfoOpen: columns > 2 }),
  ToggledSidebarSearch: (model) =>
    model.sidebarSearchOpen || model.sidebarSearchQuery
      ? [
          set(model, { sidebarSearchOpen: false, sidebarSearchQuery: '', foundConversations: [] }),
          FocusComposer({ force: true }),
        ]
      : openSearch(model),
  FocusedSidebarSearch: openSearch,
  UpdatedSidebarSearch: (model, { value }) => {
    const query = value.trim()
    const foundConversations = query ? model.foundConversations : []
    return [set(model, { sidebarSearchQuery: value, foundConversations }), SearchConversations({ query })]
  },
  ConversationsFound: (model, { query, found }) =>
    query === model.sidebarSearchQuery.trim() ? set(model, { foundConversations: found }) : model,
  ToggledProjectFolder: (model, { projectId }) => {
    const { expandedProjectIds: ids } = model
    const expandedProjectIds = ids.includes(projectId) ? ids.filter((id) => id !== projectId) : [...ids, projectId]
    return set(model, { expandedProjectIds })
  },
  ToggledRecentGroup: (model) => set(model, { recentCollapsed: !model.recentCollapsed }),
  ClickedLoadMoreConversations: (model, { remaining }) => {
    const { authAccountId: accountId, listedUntil: after } = model
    return [
      set(model, { olderConversationsRevealed: model.olderConversationsRevealed + REVEALED_AT_A_TIME }),
      // The next click finds them there.
      after && remaining < 2 * REVEALED_AT_A_TIME && ListMoreConversations({ accountId, after }),
    ]
  },
  MoreConversationsListed: (model, { accountId, conversations, listedUntil = model.listedUntil }) =>
    isAskedFor(model, accountId)
      ? set(model, { conversations: mergeConversationSummaries(model.conversations, conversations), listedUntil })
      : model,
  ToggledFocusMode: (model) => {
    if (!isSignedInOrLocal(model.authState)) return model
    const { focusMode, preFocusSidebarOpen, sidebarOpen } = model
    if (focusMode) return set(model, { focusMode: false, sidebarOpen: preFocusSidebarOpen })
    return set(model, { focusMode: true, preFocusSidebarOpen: sidebarOpen, sidebarOpen: false })
  },

  ToggledPinConversation: (model, { id }) => {
    const summary = model.conversations.find((conversation) => conversation.id === id)
    return summary ? [...changeSummary(model, summary, { pinned: !summary.pinned }), FocusChat({ id })] : model
  },
  StartedRenameConversation: (model, { id, title }) =>
    set(model, { renamingConversationId: id, renameConversationDraft: title }),
  UpdatedRenameConversationDraft: (model, { value }) => set(model, { renameConversationDraft: value }),
  SubmittedRenameConversation: (model) => {
    const title = model.renameConversationDraft.trim()
    const known = [...model.conversations, ...model.foundConversations]
    const summary = known.find(({ id }) => id === model.renamingConversationId)
    return summary && title ? changeSummary(endRename(model), summary, { title }) : endRename(model)
  },
  CancelledRenameConversation: (model) => endRename(model),
  ArchivedConversation: (model, { id }, { page }) => {
    const [next, ...requests] = id === model.conversationId ? showConversation(model, { id: '' }, page) : [model]
    const conversations = next.conversations.filter((conversation) => conversation.id !== id)
    const summary = model.conversations.find((conversation) => conversation.id === id)
    const undo = summary ? AppMsg.RestoredConversation({ summary, isOpened: id === model.conversationId }) : null
    const [told, ...further] = showToast(set(next, { conversations }), 'Chat archived', undo)
    return [
      told,
      saveEntry(model, summary ?? { id }, { archived: true }),
      ...requests,
      ...further,
      // What is typed there goes to the composer all the same.
      FocusNextChat({ id }),
    ]
  },
  RestoredConversation: (model, { summary, isOpened }, { page }) => {
    const { conversationId, draft } = model
    const conversations = upsertConversationSummary(model.conversations, summary)
    const listed = set(model, { conversations, toastNotice: null, toastUndo: null })
    // Who has begun something else meanwhile stays there.
    const isFree = conversationId === '' && draft.trim() === ''
    const [next, ...requests] = isOpened && isFree ? showConversation(listed, { id: summary.id }, page) : [listed]
    // The button that had the focus is gone. A conversation that is opened takes it after this.
    return [next, saveEntry(model, summary, { archived: false }), FocusChat({ id: summary.id }), ...requests]
  },
  SidebarMetaSettled: (model, { accountId, ok }) => {
    if (!ok) return showToast(model, 'The change could not be saved.')
    // Signing in sends what was changed without the account. This came a moment too late for it.
    return [model, accountId !== model.authAccountId && RefreshCloud()]
  },
}

/** So many older conversations join the list with each click. */
const REVEALED_AT_A_TIME = 10

/** A conversation that was found by its texts may be older than the list, or not on it any more. */
function listFound(model: AppModel, { archived, excerpt, ...summary }: FoundConversation): AppModel {
  const isListed = model.conversations.some(({ id }) => id === summary.id)
  return set(model, {
    // It may offer to bring back this very one.
    ...(archived && { toastNotice: null, toastUndo: null }),
    conversations: isListed ? model.conversations : upsertConversationSummary(model.conversations, summary),
    foundConversations: model.foundConversations.map((found) =>
      found.id === summary.id ? { ...summary, excerpt } : found,
    ),
  })
}

/** Answers carry the account that they were asked for; it is empty for conversations of this machine. */
const isAskedFor = (model: AppModel, accountId: string) =>
  isSignedInOrLocal(model.authState) && accountId === model.authAccountId

const isBusy = ({ submitting, streaming }: AppModel) => submitting || streaming

/** The person has begun something that the newest conversation must not push aside. */
const hasWorkInHand = (model: AppModel) =>
  isBusy(model) ||
  model.messages.length > 0 ||
  model.loadingConversationId !== '' ||
  model.attachments.length > 0 ||
  Object.keys(model.backgroundThreads).length > 0

/**
 * With what was typed before the page was loaded. Whoever is at work by then stays where they are, and what was begun
 * elsewhere stays there.
 */
function takeUnsent(model: AppModel, { conversationId, unsent }: ConvexHydrateResult): AppModel {
  const { draft, queuedFollowUps } = model
  const isAtWork = hasWorkInHand(model)
  const place = model.placeBefore ?? unsent?.place
  const begun = { ...unsent?.leftDrafts, ...(place && { [place.conversationId]: place.draft }), ...model.leftDrafts }
  // Without a word it counts only while its conversation is there.
  const goesBack = !isAtWork && place && (place.draft !== '' || place.conversationId === conversationId)
  const isStaying = isAtWork || draft.trim() !== ''
  const placeBefore = goesBack ? place : leftPlace(begun, isStaying ? model.conversationId : conversationId)
  const leftDrafts = Object.entries(begun).filter(([id, text]) => text && id !== placeBefore?.conversationId)
  const queue = unsent?.queue.filter(({ id }) => !queuedFollowUps.some((queued) => queued.id === id)) ?? []
  return set(model, {
    hasUnsent: true,
    placeBefore,
    leftDrafts: Object.fromEntries(leftDrafts),
    queuedFollowUps: [...queue, ...queuedFollowUps],
  })
}

/** The conversation that is shown next may be one that was left with something begun in it. */
function leftPlace(begun: LeftDrafts, conversationId: string): Place | null {
  const draft = begun[conversationId]
  return draft ? { conversationId, draft, turnId: '' } : null
}

/** What was typed before the page was loaded again, with what has been typed since behind it. Null when that is there. */
function draftBefore({ draft, placeBefore }: AppModel): string | null {
  const before = placeBefore?.draft
  if (!before || draft.startsWith(before)) return null
  return draft ? `${before} ${draft}` : before
}

/** Fills the transcript of the shown conversation for the first time. */
function showLoaded(model: AppModel, messages: readonly AppMessage[], now: number): AppStep {
  const { conversationId, pendingWakeups } = model
  const reply = messages.at(-1)
  // A turn of this machine goes on where the transcript ends. One of another device only shows.
  const streaming = model.authState === 'local_only' && reply?.streaming === true
  const whole = streaming ? messages.with(-1, { ...reply, isPartial: true }) : messages
  const loaded = set(model, { messages: applySubagentStatusToActivity(whole, model.subagents, now), streaming })
  const isAwaited = pendingWakeups && [conversationId, ''].includes(pendingWakeups.conversationId)
  const [next, ...requests] = isAwaited
    ? applySessionWakeups(loaded, conversationId, pendingWakeups.wakeups, now)
    : [loaded]
  return [next, ...requests, FollowThread(), FocusComposer({ force: true })]
}

/** The turn of this window goes on, and is still its to save. If it has ended meanwhile, nobody has done that yet. */
function resumeTurn(model: AppModel, turnId: string): AppStep {
  const { conversationId, cwd, messages, selectedModel } = model
  const reply = messages.at(-1)
  if (reply?.role !== 'assistant') return [model]
  if (reply.streaming) {
    const resumed = messages.with(-1, { ...reply, isPartial: true })
    return [set(model, { messages: resumed, activeTurnId: turnId, streaming: true })]
  }
  const { activity, errorText, stopped, text } = reply
  const ending = stopped ? 'interrupted' : 'finished'
  const turn = { conversationId, turnId, text, activity, errorText, ending, cwd, model: selectedModel }
  return [model, SaveAppAssistantTurn(turn)]
}

/** The host looks for the work of the subagents that a transcript names. */
const tellHost = (conversationId: string, knownChildIds: readonly string[]) =>
  SetAppConversation({ conversationId, ...(knownChildIds.length > 0 && { knownChildIds }) })

/** Brings the shown transcript up to date. It stays the same when nothing is new. */
function refreshMessages(model: AppModel, loaded: readonly AppMessage[], now: number): AppModel {
  const messages = keepShown(loaded, model.messages)
  if (sameMessageList(messages, model.messages)) return model
  const before = messages.findIndex(({ id }) => id === model.messages[0]?.id)
  return set(model, {
    messages: applySubagentStatusToActivity(messages, model.subagents, now),
    messagesInFront: before < 0 ? 0 : model.messagesInFront + before,
  })
}

/** The cloud doesn't have all yet that was said on this page. */
function isBehind(loaded: readonly AppMessage[], shown: readonly AppMessage[]): boolean {
  // What stands after it has come from the cloud, and may go again: the reply of a turn that ended without a word.
  const own = withoutRetried(shown.slice(0, shown.findLastIndex(isOfThisPage) + 1))
  const [last, ownLast] = [loaded.at(-1), own.at(-1)]
  const isStillGrowing = last?.role === 'assistant' && last.streaming
  const isFinished = ownLast?.role === 'assistant' && !ownLast.streaming
  return loaded.length < own.length || (loaded.length === own.length && isStillGrowing && isFinished)
}

/** The list that the cloud has now, and what it can't know or doesn't tell. */
function syncedList(
  model: AppModel,
  pushed: readonly ConversationSummary[],
  since: number,
): readonly ConversationSummary[] {
  const known = new Map(model.conversations.map((summary) => [summary.id, summary]))
  const pushedIds = new Set(pushed.map(({ id }) => id))
  const kept = model.conversations.filter(
    ({ id, updatedMs }) =>
      !pushedIds.has(id) && (id === model.conversationId || id in model.backgroundThreads || updatedMs < since),
  )
  const newest = pushed.map((summary) => ({
    ...summary,
    updatedMs: Math.max(summary.updatedMs, known.get(summary.id)?.updatedMs ?? 0),
  }))
  const list = [...newest, ...kept].toSorted((a, b) => b.updatedMs - a.updatedMs)
  return same(list, model.conversations) ? model.conversations : list
}

/** Shows a change of a conversation's entry at once and saves it. */
function changeSummary(
  model: AppModel,
  summary: ConversationSummary,
  change: Pick<Partial<ConversationSummary>, 'title' | 'pinned'>,
): AppStep {
  const conversations = model.conversations.map((known) => (known.id === summary.id ? { ...known, ...change } : known))
  return [set(model, { conversations }), saveEntry(model, summary, change)]
}

/** Without the cloud, the account whose conversation it is hears of it later. */
const saveEntry = (
  { authAccountId: accountId }: AppModel,
  { id, accountId: ownerId }: Pick<ConversationSummary, 'id' | 'accountId'>,
  change: { title?: string; pinned?: boolean; archived?: boolean },
) => UpdateAppConversationMeta({ accountId, ownerId, id, ...change })

const endRename = (model: AppModel) => set(model, { renamingConversationId: null, renameConversationDraft: '' })

function openSearch(model: AppModel): AppStep {
  if (!isSignedInOrLocal(model.authState)) return [model]
  return [
    set(model, { sidebarOpen: true, sidebarSearchOpen: true, focusMode: false }),
    FocusField({ testId: 'app-sidebar-search', select: true }),
  ]
}
