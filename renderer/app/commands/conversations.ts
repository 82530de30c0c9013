import { Effect, Layer, Option, Schema } from 'effect'
import { ChatMessage } from '#shared/contracts/chat-session.ts'
import type { LocalConversationPlace } from '#shared/ipc/calls/conversations.ts'
import { listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { maybeFlag, maybeText, number, recordReader, text } from '#shared/json/readers.ts'
import { conversationToOpen } from '../../base/conversation-to-open.ts'
import { CloudSync, type CloudTranscript, type ReadHere } from '../../cloud/sync/cloud-sync.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'
import { promptIdOf, replyIdOf } from '../../cloud/sync/event-messages.ts'
import { whenAllTold } from '../../cloud/sync/searchable-chats.ts'
import { storedPrompt, TEXT_BYTES } from '../../cloud/sync/turn-events.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { postDesktopMessage } from '../../host-bridge/channel.ts'
import { conversationTitleFromText } from '../../session/conversation-title.ts'
import {
  HydrateAppConvex,
  ListMoreConversations,
  ListNewestConversations,
  LoadAppConversation,
  LoadEarlierMessages,
  SearchConversations,
  SetAppConversation,
  UpdateAppConversationMeta,
} from '../model/commands/conversations.ts'
import { type FoundConversation, isOnlyHere, mergeConversationSummaries } from '../model/conversations.ts'
import { joinTranscripts, withoutRetried } from '../model/join-transcripts.ts'
import { AppMsg } from '../model/messages.ts'
import type { Place } from '../model/place.ts'
import type { ConvexHydrateResult } from '../model/results.ts'
import { localToAppMessages, toAppMessages } from '../model/stored-messages.ts'
import type { AppMessage } from '../model/transcript.ts'
import { readPartlyHere } from './partly-here.ts'
import { withUnsent } from './unsent.ts'

/** Stored conversations: the cloud's with an account, else those of this machine. */
export const conversationCommands = Layer.mergeAll(
  HydrateAppConvex.layer(
    Effect.fnUntraced(function* ({ accountId, awaitedAccountId, before, folder }) {
      const lastChat = withUnsent([], (store) => store.lastChat(accountId || awaitedAccountId || ''))
      const asked = folder ? newestIn(folder) : lastChat
      const places = before ? Effect.succeed([before.conversationId]) : yield* Effect.cached(asked)
      const known = yield* accountId ? resumeInCloud(accountId, places, before) : latestHere(places)
      const latest = awaitedAccountId ? yield* joinRemembered(awaitedAccountId, known) : known
      const wasHere = !folder && (yield* places).includes(latest.conversationId)
      return AppMsg.ConvexHydrated({ result: { accountId, ...latest, wasHere } })
    }),
  ),
  LoadAppConversation.layer(({ accountId, conversationId, gen, shown = 0 }) =>
    Effect.map(accountId ? loadFromCloud(conversationId, accountId) : loadKnown(conversationId, shown), (loaded) =>
      AppMsg.ConversationLoaded({
        result: { accountId, conversationId, gen, ...(loaded ? { ok: true, ...loaded } : { ok: false, messages: [] }) },
      }),
    ),
  ),
  LoadEarlierMessages.layer(({ conversationId, before, wanted }) =>
    Effect.map(loadHere(conversationId, wanted, before), (loaded) =>
      AppMsg.EarlierMessagesLoaded({
        conversationId,
        before,
        // Without an answer the next try asks the same again.
        messages: loaded?.messages ?? [],
        earlier: loaded ? (loaded.earlier ?? '') : before,
      }),
    ),
  ),
  ListMoreConversations.layer(
    Effect.fnUntraced(function* ({ accountId, after }) {
      const withCloud = accountId !== ''
      const inCloud = withCloud ? yield* Effect.promise(whenAllTold) : null
      const page = yield* listHere({ after, withCloud })
      const known = (chat: ConversationSummary) => {
        const told = inCloud?.get(chat.id)
        return told ? { ...chat, accountId, projectId: told.projectId } : chat
      }
      return AppMsg.MoreConversationsListed({
        accountId,
        conversations: page?.conversations.map(known) ?? [],
        listedUntil: page ? (page.listedUntil ?? null) : after,
      })
    }),
  ),
  ListNewestConversations.layer(({ accountId }) =>
    Effect.map(listHere(), (page) =>
      AppMsg.MoreConversationsListed({
        accountId,
        conversations: page?.conversations ?? [],
        isBeginning: true,
        ...(accountId && { listedUntil: page?.listedUntil }),
      }),
    ),
  ),
  SearchConversations.layer(
    Effect.fnUntraced(function* ({ query }) {
      if (!query) return AppMsg.ConversationsFound({ query, found: [] })
      yield* Effect.sleep(TYPING_PAUSE_MS)
      const { conversations } = yield* askHost('ideSearchLocalConversations', { query })
      return AppMsg.ConversationsFound({ query, found: withAccounts(listOf(conversations, readFound)) })
    }),
  ),
  SetAppConversation.layer((conversation) =>
    Effect.sync(() => void postDesktopMessage({ method: 'setConversation', ...conversation })),
  ),
  UpdateAppConversationMeta.layer(
    Effect.fnUntraced(function* ({ accountId, ownerId, id, ...change }) {
      const cloud = yield* CloudSync
      // Of a conversation here the host sees to that itself.
      if (accountId && change.archived) postDesktopMessage({ method: 'interrupt', conversationId: id, isForGood: true })
      const { ok } = accountId ? { ok: true } : yield* askHost('ideUpdateLocalConversation', { id, ...change })
      const concerned = accountId || ownerId
      if (ok && concerned)
        cloud.changeEntry({ accountId: concerned, conversationId: id, isSent: accountId !== '' }, change)
      return AppMsg.SidebarMetaSettled({ accountId, ok })
    }),
  ),
)

const TYPING_PAUSE_MS = 120
/** The browser has no copy by then. What this machine knows is shown, and what is newer in the cloud comes by itself. */
const SLOW_MS = 500

interface Loaded {
  messages: readonly AppMessage[]
  /** Asks for what stands in front of them. */
  earlier?: string
  canPutBack?: boolean
  unclearFiles?: readonly string[]
  lastEventSeq?: number
}

type Latest = Omit<ConvexHydrateResult, 'accountId'> & { since?: number }

/** Without an account id, only what the cloud itself tells. */
export const latestInCloud = Effect.fnUntraced(function* (
  accountId = '',
  places?: readonly string[],
): Effect.fn.Return<Latest, never, CloudSync> {
  const cloud = yield* CloudSync
  const latest = yield* Effect.promise(() => cloud.loadLatestConversation(accountId, places))
  if (!latest) return { conversationId: '', messages: [] }
  return { ...latest, messages: yield* completeTranscript(latest) }
})

/** What is said from now on belongs into the account, as does what was said before and isn't there yet. */
export const takeUpWrites = (accountId: string, endedIn?: string) =>
  CloudSync.use((cloud) => Effect.promise(() => cloud.saveLeftWrites(accountId, lastSaidHere, endedIn)))

/** The cloud can't be reached: what the browser remembers of the account joins what this machine knows. */
const joinRemembered = Effect.fnUntraced(function* (accountId: string, { conversations = [], ...latest }: Latest) {
  yield* takeUpWrites(accountId)
  const cloud = yield* CloudSync
  const remembered = yield* Effect.promise(() => cloud.loadLatestConversation(accountId))
  return { ...latest, conversations: mergeConversationSummaries(conversations, remembered?.conversations ?? []) }
})

/** What was said on other devices only the browser may remember. */
export const loadKnown = Effect.fnUntraced(function* (conversationId: string, wanted: number) {
  const here = yield* loadHere(conversationId, wanted)
  return here?.messages.length === 0 && !here.canPutBack ? ((yield* loadFromCloud(conversationId)) ?? here) : here
})

/**
 * Of the reply that this window waited for, or one that is closed, the cloud may have no more than the beginning. The host has
 * it.
 */
const resumeInCloud = Effect.fnUntraced(function* (
  accountId: string,
  asked: Effect.Effect<readonly string[]>,
  own?: Place,
): Effect.fn.Return<Latest, never, CloudSync> {
  const [places, left] = yield* Effect.all([asked, takeUpWrites(accountId)], { concurrency: 'unbounded' })
  const told = yield* latestInCloud(accountId, places)
  const onlyHere = yield* lastOnlyHere(told, places)
  if (onlyHere) return { ...olderHere(told), ...onlyHere }
  const latest = told.conversations
    ? { ...olderHere(told), ...(yield* undoneHere(told.conversationId)) }
    : yield* latestHere(asked)
  const before = [own, ...left].find((turn) => turn?.turnId && turn.conversationId === latest.conversationId)
  if (!before) return latest
  const known = latest.messages.find(({ id }) => id === replyIdOf(before.turnId))
  if (known && !known.streaming) return latest
  // Another window has said something since, and the host's last reply answers that.
  const prompt = latest.messages.findIndex(({ id }) => id === promptIdOf(before.turnId))
  if (prompt >= 0 && latest.messages.slice(prompt + 1).some(({ role }) => role === 'user')) return latest
  const here = yield* loadHere(latest.conversationId)
  const reply = here?.messages.at(-1)
  if (reply?.role !== 'assistant') return latest
  const messages = [...latest.messages.filter((message) => message !== known && message.id !== reply.id), reply]
  return { ...latest, messages, resumedTurnId: before.turnId }
})

/** The person was last in a conversation that no cloud lists, as it was begun without an account. */
const lastOnlyHere = Effect.fnUntraced(function* ({ conversations }: Latest, [place]: readonly string[]) {
  if (!place || !conversations || conversations.some(({ id }) => id === place)) return null
  const page = yield* listHere()
  const isThere = page?.conversations.some((summary) => summary.id === place && isOnlyHere(summary))
  const loaded = isThere ? yield* loadHere(place, 0) : null
  return loaded && { ...loaded, conversationId: place, lastEventSeq: 0 }
})

export const loadFromCloud = Effect.fnUntraced(function* (
  conversationId: string,
  accountId = '',
): Effect.fn.Return<Loaded | null, never, CloudSync> {
  const cloud = yield* CloudSync
  const asked = cloud.loadConversationSnapshot(accountId, conversationId)
  const told = Effect.promise(() => asked)
  const isSlow = accountId !== '' && Option.isNone(yield* Effect.timeoutOption(told, SLOW_MS))
  const here = isSlow ? yield* loadHere(conversationId) : null
  if (here?.messages.length) return here
  const snapshot = yield* told
  // For what it doesn't know, the cloud has an empty transcript.
  const onlyHere = accountId && !snapshot?.messages.length ? yield* loadHere(conversationId) : null
  if (onlyHere || !snapshot) return onlyHere
  const messages = yield* completeTranscript(snapshot)
  return { lastEventSeq: snapshot.lastEventSeq, messages, ...(yield* undoneHere(conversationId)) }
})

/** The cloud has the words of a turn that was taken back, and only the host knows that its files can be put back. */
const undoneHere = Effect.fnUntraced(function* (conversationId: string) {
  const here = yield* loadHere(conversationId, 0)
  return here?.canPutBack ? { canPutBack: true, unclearFiles: here.unclearFiles } : {}
})

/** With what only the host has: it knows every turn that ran here, also those that were said without the account. */
export const completeTranscript = Effect.fnUntraced(function* ({
  conversationId,
  isFromHere,
  messages: told,
}: CloudTranscript) {
  const messages = toAppMessages(told, conversationId)
  const isPartlyHere = isFromHere || readPartlyHere().has(conversationId)
  if (!isPartlyHere && !messages.some(isCut)) return withoutRetried(messages)
  const here = (yield* loadHere(conversationId))?.messages ?? []
  return wholePrompts(withoutRetried(isPartlyHere ? joinTranscripts(messages, here) : messages), here)
})

/** The list, and the end of the newest conversation. */
export const latestHere = Effect.fnUntraced(function* (
  asked: Effect.Effect<readonly string[]> = Effect.succeed([]),
): Effect.fn.Return<Latest> {
  const [page, places] = yield* Effect.all([listHere(), asked], { concurrency: 'unbounded' })
  if (!page) return { conversationId: '', messages: [] }
  const conversationId = conversationToOpen(page.conversations, places)
  const loaded = conversationId ? yield* loadHere(conversationId, 0) : null
  return { ...page, conversationId, messages: [], ...loaded }
})

/** The newest conversation that works in a folder, else a new one. */
const newestIn = (folder: string) =>
  Effect.map(listHere(), (page) => {
    const newest = page?.conversations.find(({ workspace }) => workspace === folder)
    return newest ? [newest.id, ''] : ['']
  })

/** A page of the host's list, newest first. Null without an answer. */
const listHere = Effect.fnUntraced(function* (wanted: { after?: LocalConversationPlace; withCloud?: boolean } = {}) {
  const reply = yield* askHost('ideListLocalConversations', wanted)
  if (!reply.ok) return null
  const conversations = withAccounts(listOf(reply.conversations, readSummary)).toSorted(
    (a, b) => b.updatedMs - a.updatedMs,
  )
  return { conversations, ...(reply.hasMore && placeAtEnd(conversations)) }
})

/** What came from the cloud and went on in "Local" is nobody's to the host. */
function withAccounts<Summary extends ConversationSummary>(conversations: readonly Summary[]): readonly Summary[] {
  const accounts = readPartlyHere()
  return conversations.map((summary) => ({ ...summary, accountId: summary.accountId ?? accounts.get(summary.id) }))
}

/** Pinned ones stand on the first page, however old. */
function placeAtEnd(conversations: readonly ConversationSummary[]): { listedUntil?: LocalConversationPlace } {
  const last = conversations.findLast(({ pinned }) => !pinned)
  return last ? { listedUntil: { id: last.id, updatedMs: last.updatedMs } } : {}
}

/** The cloud tells the newest ones only. What was said here before them, this machine knows. */
const olderHere = ({ conversations = [], since = 0, ...latest }: Latest): Latest => ({
  ...latest,
  conversations,
  ...(since > 0 && placeAtEnd(conversations)),
})

/**
 * From its end to its beginning, or until there are as many messages as wanted: the host gives a long one piece by piece,
 * and answers others between.
 */
export const loadHere = Effect.fnUntraced(function* (
  id: string,
  wanted = Number.POSITIVE_INFINITY,
  end?: string,
): Effect.fn.Return<Loaded | null> {
  let messages: ChatMessage[] = []
  let before = end
  let undone: Pick<Loaded, 'canPutBack' | 'unclearFiles'> = { canPutBack: false }
  do {
    const reply = yield* askHost('ideLoadLocalConversation', { id, before })
    if (!reply.ok) return null
    messages = [...listOf(reply.messages, (message) => Option.getOrNull(decodeMessage(message))), ...messages]
    before = textOf(reply.earlier)
    if (reply.canPutBack) undone = { canPutBack: true, unclearFiles: listOf(reply.unclearFiles, textOf) }
  } while (before && messages.length < wanted)
  return { messages: localToAppMessages(messages, id), ...undone, ...(before && { earlier: before }) }
})

export const lastSaidHere: ReadHere = async (conversationId) => {
  const here = await Effect.runPromise(loadHere(conversationId))
  const messages = here?.messages ?? []
  const prompt = messages.findLast(({ role }) => role === 'user')
  const reply = messages.findLast(({ role, streaming }) => role === 'assistant' && !streaming)
  const said = reply && { text: reply.text, activity: reply.activity, errorText: reply.errorText }
  const isAnswer = reply && prompt && messages.indexOf(reply) > messages.indexOf(prompt)
  return {
    // Without an answer nobody knows that it has ended.
    isRunning: !here || messages.at(-1)?.streaming === true,
    ...(prompt && {
      prompt: {
        text: prompt.text,
        attachments: prompt.attachments,
        title: conversationTitleFromText(prompt.text),
        ...(said && isAnswer && { answer: { ...said, ending: reply.stopped ? 'interrupted' : 'finished' } }),
      },
    }),
    ...(said && { reply: said }),
  }
}

/** Of very long prompts the cloud has the beginning. Those that were sent from here, the host knows. */
function wholePrompts(messages: readonly AppMessage[], here: readonly AppMessage[]): readonly AppMessage[] {
  const known = here.filter(isCut)
  return messages.map((message) => {
    const whole = isCut(message) && known.find(({ text }) => storedPrompt(text) === message.text)
    return whole ? { ...message, text: whole.text, rawText: whole.rawText } : message
  })
}

const isCut = ({ role, text }: AppMessage) => role === 'user' && text.length * 3 > TEXT_BYTES

const decodeMessage = Schema.decodeUnknownOption(ChatMessage)

const readSummary = recordReader<ConversationSummary>({
  id: text(),
  title: text(),
  undoneTitle: () => undefined,
  workspace: text(),
  sourceDevice: () => '',
  updatedMs: number(),
  pinned: maybeFlag,
  projectId: () => undefined,
  accountId: maybeText,
})

function readFound(value: unknown): FoundConversation | null {
  const summary = readSummary(value)
  const { archived, excerpt } = recordOf(value) ?? {}
  return summary && { ...summary, archived: archived === true, excerpt: textOf(excerpt) ?? '' }
}
