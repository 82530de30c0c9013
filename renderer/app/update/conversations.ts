import { set } from '#platform/page/index.ts'
import { storedPrompt } from '../../cloud/sync/turn-events.ts'
import { emptyDraft, isEmptyDraft } from '../../session/drafts.ts'
import { isAskedFor, isOfAccount, isSignedInOrLocal } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import { collectChildSessionIds } from '../model/child-sessions.ts'
import { LoadAppConversation, LoadEarlierMessages, SetAppConversation } from '../model/commands/conversations.ts'
import { FollowThread, RefreshCloud, ReturnSubmittedDraft } from '../model/commands/page.ts'
import { SaveAppAssistantTurn } from '../model/commands/turns.ts'
import { draftIn } from '../model/composer-fields.ts'
import { mergeConversationSummaries, upsertConversationSummary } from '../model/conversations.ts'
import { isEmptyReply, withoutRetried } from '../model/join-transcripts.ts'
import type { ConversationMessages } from '../model/messages/conversations.ts'
import { keepShown, sameMessageList } from '../model/reloaded-transcript.ts'
import { applySessionWakeups } from '../model/session-wakeups.ts'
import { showConversation } from '../model/show-conversation.ts'
import { applySubagentStatusToActivity } from '../model/subagents.ts'
import { type AppMessage, canPutBack, goOnWith, isOfThisPage, undoneBehind } from '../model/transcript.ts'
import { readSentPrompt, wordsAndNames } from './compose-prompt.ts'
import { nameByFirstPrompt } from './events/follow-revert.ts'
import { openProject } from './projects.ts'
import { returnUntaken } from './return-prompts.ts'
import { showToast } from './show-toast.ts'
import { listFound, saveEntry } from './sidebar.ts'

/** So many earlier messages come together. */
const MOST_AT_ONCE = 500

/** Which conversation is shown, and its transcript. */
export const conversationHandlers: AppHandlers<ConversationMessages> = {
  ConvexHydrated: (model, { result }, _, { now }) => {
    const { accountId, conversationId, messages, wasHere = false } = result
    if (!isAskedFor(model, accountId)) return model
    const listed = set(model, {
      conversations: mergeConversationSummaries(model.conversations, result.conversations ?? []),
      conversationsLoading: false,
      // A cloud that tells all it has knows nothing of what was begun without the account.
      listedUntil: result.listedUntil ?? (accountId ? model.listedUntil : null),
      placeBefore: null,
      ...(model.unsent === 'unasked' && { unsent: 'wanted' }),
    })
    // What is typed while the page is loaded again goes on with what stood there.
    const isTyping = !isEmptyDraft(draftIn(model)) && !wasHere
    const hasBegun = model.unsent !== 'unasked' || hasWorkInHand(model) || isTyping
    const { canPutBack = false, earlier = '', lastEventSeq = 0, unclearFiles } = result
    if (hasBegun || !conversationId || (messages.length === 0 && !canPutBack)) return listed
    const undone = canPutBack ? undoneBehind(messages, unclearFiles) : null
    const shown = set(listed, { conversationId, earlier, undone, lastSyncedSeq: lastEventSeq })
    const [loaded, ...requests] = showLoaded(shown, messages, now)
    return [
      ...(result.resumedTurnId ? resumeTurn(loaded, result.resumedTurnId) : ([loaded] as const)),
      ...requests,
      tellHost(conversationId, collectChildSessionIds(messages)),
    ]
  },
  ConversationSynced: (model, { snapshot }, _, { now }) => {
    const { accountId, conversationId, lastEventSeq, updatedMs } = snapshot
    const isShown = conversationId !== '' && conversationId === model.conversationId && !model.loadingConversationId
    if (!isOfAccount(model, accountId) || !isShown || isBusy(model)) return model
    if (lastEventSeq > 0 && lastEventSeq < model.lastSyncedSeq) return model
    const { messages } = snapshot
    // For what it doesn't know, the cloud has an empty transcript.
    if (messages.length === 0 || isBehind(messages, model.messages)) return model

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
    const undone = result.canPutBack ? undoneBehind(messages, result.unclearFiles) : null
    const begun = set(settled, { earlier, undone, messagesInFront: 0 })
    const [shown, ...requests] = showLoaded(begun, messages, now)
    // Taking a turn back has put its prompt into the message field. It is said once more now.
    const last = canPutBack(model) && !model.editing && messages.findLast(({ role }) => role === 'user')
    const isBack = last && !model.messages.some(({ id }) => id === last.id)
    const isSaidAgain = isBack && wordsAndNames(readSentPrompt(last)) === wordsAndNames(draftIn(model))
    return [
      returnUntaken(nameByFirstPrompt(shown, model.messages)),
      ...requests,
      isSaidAgain && ReturnSubmittedDraft({ prompt: emptyDraft, replace: true }),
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
  StartedNewConversation: (model, { prompt: draft = '' }, { page }) => {
    if (!isSignedInOrLocal(model.authState)) return model
    const [next, ...requests] = showConversation(model, { id: '' }, page)
    return [set(next, { draft }), ...requests]
  },
  StartedNewProjectConversation: (model, { projectId }, { page }) => {
    if (!isSignedInOrLocal(model.authState)) return model
    const [next, ...requests] = showConversation(model, { id: '', projectId }, page)
    // The folder of the active project is open unless it is listed here.
    const expandedProjectIds = model.expandedProjectIds.filter((id) => id !== projectId)
    const [opened, ...further] = openProject(set(next, { expandedProjectIds }), projectId)
    return [opened, ...requests, ...further]
  },
}

const isBusy = ({ submitting, streaming }: AppModel) => submitting || streaming

/** The person has begun something that the newest conversation must not push aside. */
const hasWorkInHand = (model: AppModel) =>
  isBusy(model) ||
  model.messages.length > 0 ||
  model.loadingConversationId !== '' ||
  Object.keys(model.backgroundThreads).length > 0

/** Fills the transcript of the shown conversation for the first time. Whoever uses a menu by then isn't taken out of it. */
function showLoaded(model: AppModel, messages: readonly AppMessage[], now: number): AppStep {
  const { conversationId, pendingWakeups } = model
  const reply = messages.at(-1)
  // A turn of this machine goes on where the transcript ends, also one from another window. One of another device only shows.
  const isHere = ['working', 'waiting'].includes(model.chatStates[conversationId] ?? '')
  const streaming = (isHere || model.authState === 'local_only') && reply?.streaming === true
  const whole = streaming ? messages.with(-1, { ...reply, isPartial: true }) : messages
  const loaded = set(model, { messages: applySubagentStatusToActivity(whole, model.subagents, now), streaming })
  const isAwaited = pendingWakeups && [conversationId, ''].includes(pendingWakeups.conversationId)
  const [next, ...requests] = isAwaited
    ? applySessionWakeups(loaded, conversationId, pendingWakeups.wakeups, now)
    : [loaded]
  return [next, ...requests, FollowThread()]
}

/** The turn of this window goes on, and is still its to save. If it has ended meanwhile, nobody has done that yet. */
function resumeTurn(model: AppModel, turnId: string): AppStep {
  const { conversationId, cwd, messages, selectedModel } = model
  const reply = messages.at(-1)
  if (reply?.role !== 'assistant') return [model]
  if (reply.streaming) return [set(model, { ...goOnWith(model, messages.length - 1), activeTurnId: turnId })]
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
  if (countSaid(loaded) < countSaid(own)) return true
  // What others have said meanwhile makes it as long. They may have said the same words.
  const last = own.findLastIndex(isPrompt)
  const alike = (messages: readonly AppMessage[]) =>
    [...messages.keys()].filter(
      (place) => isPrompt(messages[place]!) && wordsAt(messages, place) === wordsAt(own, last),
    )
  const place = alike(loaded)[alike(own).length - 1]
  return place !== undefined && isAnswered(own, last) && !isAnswered(loaded, place)
}

/** Without replies that were stopped before a word: not all who keep a transcript keep them. */
const countSaid = (messages: readonly AppMessage[]) =>
  messages.filter((message) => isPrompt(message) || !isEmptyReply(message)).length
const isPrompt = ({ role }: AppMessage) => role === 'user'
const wordsAt = (messages: readonly AppMessage[], place: number) => storedPrompt(messages[place]?.text ?? '').trim()
const isAnswered = (messages: readonly AppMessage[], place: number) => {
  const reply = messages[place + 1]
  return reply?.role === 'assistant' && !reply.streaming
}
