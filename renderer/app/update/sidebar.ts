/*
 * Answers the messages of the sidebar: each handler takes the model and returns the next one,
 * alone or followed by the commands to run. Changes to an entry show in the model at once and go
 * out through `saveEntry`, and `SidebarMetaSettled` hears how that ended. The list has several
 * sources, namely the cloud's pushes, the host's pages and search hits, so entries are merged by
 * id and not simply replaced. Answers that come late are checked against the account or the query
 * they were asked for. Starting a turn uses `saveEntry` as well, to bring back or pin a
 * conversation.
 */
import { set } from '#platform/page/index.ts'
import { same } from '#platform/page/same.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'
import { isAskedFor, isOfAccount, isSignedInOrLocal } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import {
  ListMoreConversations,
  ListNewestConversations,
  SearchConversations,
  UpdateAppConversationMeta,
} from '../model/commands/conversations.ts'
import { FocusChat, FocusComposer, FocusField, FocusNextChat, RefreshCloud } from '../model/commands/page.ts'
import {
  type FoundConversation,
  isOnlyHere,
  mergeConversationSummaries,
  upsertConversationSummary,
} from '../model/conversations.ts'
import type { SidebarMessages } from '../model/messages/sidebar.ts'
import { AppMsg } from '../model/messages.ts'
import { showConversation } from '../model/show-conversation.ts'
import { showToast } from './show-toast.ts'

/** The list of conversations, the search in them, and what stands beside the shown one. */
export const sidebarHandlers: AppHandlers<SidebarMessages> = {
  // A list for another account is dropped. Both helpers read the model from before the change:
  // `isMissing` has to find the shown conversation among the old entries. `syncedList` keeps that
  // one, so a later sync can still tell that it is missing. A conversation that never synced, or
  // whose time is before `since`, doesn't count as archived.
  ConversationsSynced: (model, { accountId, conversations, since }) => {
    if (!isOfAccount(model, accountId)) return model
    return set(model, {
      conversations: syncedList(model, conversations, since),
      conversationsLoading: false,
      isArchived: isMissing(model, conversations, since),
    })
  },

  ToggledSidebar: (model) =>
    isSignedInOrLocal(model.authState) ? set(model, { sidebarOpen: !model.sidebarOpen }) : model,
  ClosedSidebar: (model) => set(model, { sidebarOpen: false }),
  // What stands beside the conversation would cover or squeeze it.
  ChangedColumns: (model, { columns }) => {
    // `closedByWidth` remembers what the width has closed, apart from what the person closed. In
    // focus mode nothing is touched, so that the sidebar doesn't come back by a resize.
    const { chatInfoOpen, closedByWidth, focusMode, sidebarOpen } = model
    if (focusMode) return model
    // A panel is wanted when it is open or when only the width has closed it. With both open and 2
    // columns, the sidebar stays and `chat info` is noted; at 3 columns it is still wanted and
    // opens again.
    const wantsSidebar = sidebarOpen || closedByWidth.includes('sidebar')
    const wantsChatInfo = chatInfoOpen || closedByWidth.includes('chat info')
    const [hasSidebar, hasChatInfo] = [columns > 1, columns > 2]
    return set(model, {
      sidebarOpen: wantsSidebar && hasSidebar,
      chatInfoOpen: wantsChatInfo && hasChatInfo,
      closedByWidth: [
        ...(wantsSidebar && !hasSidebar ? ['sidebar' as const] : []),
        ...(wantsChatInfo && !hasChatInfo ? ['chat info' as const] : []),
      ],
    })
  },
  // Text left in the field counts as an open search, so the first toggle clears it and gives the
  // focus back to the composer.
  ToggledSidebarSearch: (model) =>
    model.sidebarSearchOpen || model.sidebarSearchQuery
      ? [
          set(model, { sidebarSearchOpen: false, sidebarSearchQuery: '', foundConversations: [] }),
          FocusComposer({ force: true }),
        ]
      : openSearch(model),
  FocusedSidebarSearch: openSearch,
  // The field keeps what was typed, spaces included, while the search gets it trimmed. Earlier
  // hits stay until the answer replaces them, but an empty query clears them right away.
  UpdatedSidebarSearch: (model, { value }) => {
    const query = value.trim()
    const foundConversations = query ? model.foundConversations : []
    return [set(model, { sidebarSearchQuery: value, foundConversations }), SearchConversations({ query })]
  },
  // Typing on may outrun the host. Only the answer to the query that stands there now is taken.
  ConversationsFound: (model, { query, found }) =>
    query === model.sidebarSearchQuery.trim() ? set(model, { foundConversations: found }) : model,
  ToggledProjectFolder: (model, { projectId }) => {
    const { expandedProjectIds: ids } = model
    const expandedProjectIds = ids.includes(projectId) ? ids.filter((id) => id !== projectId) : [...ids, projectId]
    return set(model, { expandedProjectIds })
  },
  ToggledRecentGroup: (model) => set(model, { recentCollapsed: !model.recentCollapsed }),
  // Reveals ten more and fetches ahead. With 19 remaining the host is asked, with 20 it isn't.
  // Without `listedUntil` the host has no more, and no request is made.
  ClickedLoadMoreConversations: (model, { remaining }) => {
    const { authAccountId: accountId, listedUntil: after } = model
    return [
      set(model, { olderConversationsRevealed: model.olderConversationsRevealed + REVEALED_AT_A_TIME }),
      // The next click finds them there.
      after && remaining < 2 * REVEALED_AT_A_TIME && ListMoreConversations({ accountId, after }),
    ]
  },
  // The first page may come after others have moved the mark, so it sets `listedUntil` only where
  // there is none. A later page moves it on, and one without a mark ends the list.
  MoreConversationsListed: (model, { accountId, conversations, isBeginning, listedUntil = null }) =>
    isAskedFor(model, accountId)
      ? set(model, {
          conversations: mergeConversationSummaries(model.conversations, conversations),
          listedUntil: isBeginning ? (model.listedUntil ?? listedUntil) : listedUntil,
        })
      : model,
  // The state of the sidebar is noted before it closes, for `leaveFocusMode` to restore.
  ToggledFocusMode: (model) => {
    if (!isSignedInOrLocal(model.authState)) return model
    if (model.focusMode) return leaveFocusMode(model)
    return set(model, { focusMode: true, preFocusSidebarOpen: model.sidebarOpen, sidebarOpen: false })
  },

  // Looks only in the list, not among the hits of a search. An unknown id changes nothing.
  ToggledPinConversation: (model, { id }) => {
    const summary = model.conversations.find((conversation) => conversation.id === id)
    return summary ? [...changeSummary(model, summary, { pinned: !summary.pinned }), FocusChat({ id })] : model
  },
  StartedRenameConversation: (model, { id, title }) =>
    set(model, { renamingConversationId: id, renameConversationDraft: title }),
  UpdatedRenameConversationDraft: (model, { value }) => set(model, { renameConversationDraft: value }),
  // The entry is looked up before `endRename` clears the id. An empty title, or one of spaces
  // only, ends the renaming and saves nothing.
  SubmittedRenameConversation: (model) => {
    const title = model.renameConversationDraft.trim()
    const summary = entryOf(model, model.renamingConversationId)
    return summary && title ? changeSummary(endRename(model), summary, { title }) : endRename(model)
  },
  CancelledRenameConversation: (model) => endRename(model),
  // Archiving the shown conversation first leaves it for an empty one, which may add commands and
  // change the model. The entry is therefore removed from `next`, while the summary for the undo
  // comes from the model as it was.
  ArchivedConversation: (model, { id }, { page }) => {
    const [next, ...requests] = id === model.conversationId ? showConversation(model, { id: '' }, page) : [model]
    const conversations = next.conversations.filter((conversation) => conversation.id !== id)
    const summary = model.conversations.find((conversation) => conversation.id === id)
    // `isOpened` lets the undo open the conversation again if it was the shown one. An entry that
    // isn't on the list gets no undo.
    const undo = summary ? AppMsg.RestoredConversation({ summary, isOpened: id === model.conversationId }) : null
    const [told, ...further] = showToast(set(next, { conversations }), 'Chat archived', undo)
    return [
      told,
      saveEntry(model, entryOf(model, id) ?? { id }, { archived: true }),
      ...requests,
      ...further,
      // What is typed there goes to the composer all the same.
      FocusNextChat({ id }),
    ]
  },
  // Puts back the summary that the undo message carried, so nothing has to be fetched for it. The
  // toast goes along with its button, and the undo can't run twice from there.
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
  ConversationChanged: (model, { id, title, pinned, archived }) => {
    const { authAccountId: accountId, authState, conversations } = model
    // While signed in, only entries that are on this computer alone are changed from here.
    const summary = conversations.find((known) => known.id === id)
    // Of all others the cloud tells.
    if (authState !== 'local_only' && !(summary && isOnlyHere(summary))) return model
    if (archived) {
      // Whoever has it open may go on with it.
      const isOpen = id === model.conversationId
      // An unknown id gives no `summary`, and then the filter removes nothing.
      return isOpen ? model : set(model, { conversations: conversations.filter((known) => known !== summary) })
    }
    // The change carries too little to make an entry of, so the host is asked for the newest ones.
    if (!summary) return [model, ListNewestConversations({ accountId })]
    // With `??` a field that wasn't told stays as it is, while `pinned: false` does unpin.
    const changed = { ...summary, title: title ?? summary.title, pinned: pinned ?? summary.pinned }
    return set(model, { conversations: conversations.map((known) => (known === summary ? changed : known)) })
  },
  // A change saved under the empty account while `acc` has since signed in makes the two ids
  // differ, and the refresh fetches what the cloud has by now.
  SidebarMetaSettled: (model, { accountId, ok }) => {
    if (!ok) return showToast(model, 'The change could not be saved.')
    // Signing in sends what was changed without the account. This came a moment too late for it.
    return [model, accountId !== model.authAccountId && RefreshCloud()]
  },
}

/** Brings back what stood beside the conversation. */
export const leaveFocusMode = (model: AppModel): AppModel =>
  model.focusMode ? set(model, { focusMode: false, sidebarOpen: model.preFocusSidebarOpen }) : model

/** So many older conversations join the list with each click. */
const REVEALED_AT_A_TIME = 10

/** A conversation that was found by its texts may be older than the list, or not on it any more. */
export function listFound(model: AppModel, { archived, excerpt, ...summary }: FoundConversation): AppModel {
  // An entry that is already listed stays as it is. The hit loses its `archived` but keeps the
  // `excerpt`, so it still shows where the text was found.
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

/** The list that the cloud has now, and what it can't know or doesn't tell. */
function syncedList(
  model: AppModel,
  pushed: readonly ConversationSummary[],
  since: number,
): readonly ConversationSummary[] {
  // Conversations that are open or still running in the background must not vanish under the
  // person, whatever the cloud lists.
  const isInHand = (id: string) => id === model.conversationId || id in model.backgroundThreads
  const known = new Map(model.conversations.map((summary) => [summary.id, summary]))
  const pushedIds = new Set(pushed.map(({ id }) => id))
  // Pushed ids are left out first, or they would stand in the list twice. Of the rest, an entry
  // with time 5 stays when `since` is 8, because the cloud didn't speak of that time. When `since`
  // is 0 it goes, unless it is in hand or only here.
  const kept = model.conversations.filter(
    (summary) =>
      !pushedIds.has(summary.id) && (isInHand(summary.id) || summary.updatedMs < since || isOnlyHere(summary)),
  )
  // This computer may know of a later message than the cloud does. With 9 here and 7 pushed, 9
  // stays, and the entry doesn't jump down the list.
  const newest = pushed.map((summary) => ({
    ...summary,
    updatedMs: Math.max(summary.updatedMs, known.get(summary.id)?.updatedMs ?? 0),
  }))
  // Newest first. When nothing differs, the old array is returned, so whoever compares by identity
  // sees no change.
  const list = [...newest, ...kept].toSorted((a, b) => b.updatedMs - a.updatedMs)
  return same(list, model.conversations) ? model.conversations : list
}

/** The cloud had the shown conversation, and lists it no more. */
const isMissing = (
  { conversationId, conversations, lastSyncedSeq }: AppModel,
  pushed: readonly ConversationSummary[],
  since: number,
): boolean =>
  lastSyncedSeq > 0 &&
  !pushed.some(({ id }) => id === conversationId) &&
  conversations.some(({ id, updatedMs }) => id === conversationId && updatedMs >= since)

/** Shows a change of a conversation's entry at once and saves it. */
function changeSummary(
  model: AppModel,
  summary: ConversationSummary,
  change: Pick<Partial<ConversationSummary>, 'title' | 'pinned'>,
): AppStep {
  // `updatedMs` isn't touched, so pinning or renaming doesn't move the entry to the top.
  const conversations = model.conversations.map((known) => (known.id === summary.id ? { ...known, ...change } : known))
  return [set(model, { conversations }), saveEntry(model, summary, change)]
}

/** Without the cloud, the account whose conversation it is hears of it later. */
export const saveEntry = (
  { authAccountId }: AppModel,
  summary: Partial<ConversationSummary> & { readonly id: string },
  change: { title?: string; pinned?: boolean; archived?: boolean },
) => {
  // An entry that is only here goes to the host under an empty account, even while somebody is
  // signed in. Without a login the account is empty as well, and `ownerId`, such as `ada`, tells
  // whose conversation it is.
  const { accountId: ownerId, id } = summary
  return UpdateAppConversationMeta({ accountId: isOnlyHere(summary) ? '' : authAccountId, ownerId, id, ...change })
}

/**
 * The list comes first, so its entry wins over a search hit with the same id. A null id finds
 * nothing.
 */
const entryOf = ({ conversations, foundConversations }: AppModel, id: string | null) =>
  [...conversations, ...foundConversations].find((known) => known.id === id)

const endRename = (model: AppModel) => set(model, { renamingConversationId: null, renameConversationDraft: '' })

/**
 * Also leaves focus mode, since the search field stands in the sidebar that focus mode hides.
 * Before a login, or the choice to go without one, nothing opens.
 */
function openSearch(model: AppModel): AppStep {
  if (!isSignedInOrLocal(model.authState)) return [model]
  return [
    set(model, { sidebarOpen: true, sidebarSearchOpen: true, focusMode: false }),
    FocusField({ testId: 'app-sidebar-search', select: true }),
  ]
}
