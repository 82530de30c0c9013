import { hostCommand } from '#platform/page/index.ts'
import type { LocalConversationPlace } from '#shared/ipc/calls/conversations.ts'
import type { AppMsg } from '../messages.ts'
import type { Place } from '../place.ts'

/**
 * Stored conversations. With an account they are the cloud's; with an empty `accountId` they are those that this
 * machine keeps.
 */

/**
 * The list, and the newest conversation, or the one that was shown before the page was loaded again, or in which something was
 * written last and isn't sent. With a `folder` the newest there, or none.
 */
export const HydrateAppConvex = hostCommand<
  { accountId: string; awaitedAccountId?: string; before?: Place; folder?: string },
  AppMsg<'ConvexHydrated'>
>('vantrel/HydrateAppConvex')

/** What follows on the host's list of its conversations. */
export const ListMoreConversations = hostCommand<
  { accountId: string; after: LocalConversationPlace },
  AppMsg<'MoreConversationsListed'>
>('vantrel/ListMoreConversations', { mode: 'switch' })

/** The beginning of that list, where other windows have added to it. */
export const ListNewestConversations = hostCommand<{ accountId: string }, AppMsg<'MoreConversationsListed'>>(
  'vantrel/ListNewestConversations',
  { mode: 'switch' },
)

/** In all that was said, once nothing more is typed. */
export const SearchConversations = hostCommand<{ query: string }, AppMsg<'ConversationsFound'>>(
  'vantrel/SearchConversations',
  { mode: 'switch' },
)

/**
 * `gen` comes back with the answer. Of a conversation of this machine it has the end: so many messages as are shown already,
 * and a few at the least.
 */
export const LoadAppConversation = hostCommand<
  { accountId: string; conversationId: string; gen: number; shown?: number },
  AppMsg<'ConversationLoaded'>
>('vantrel/LoadAppConversation')

/** What stands in front of the messages of a conversation of this machine: about so many as are wanted, if there are. */
export const LoadEarlierMessages = hostCommand<
  { conversationId: string; before: string; wanted: number },
  AppMsg<'EarlierMessagesLoaded'>
>('vantrel/LoadEarlierMessages', { mode: 'switch' })

/**
 * Tells the host which conversation is shown, and the sessions of subagents that its transcript names. `cwd` is where a new one
 * is to work, if that isn't the folder that is open.
 */
export const SetAppConversation = hostCommand<{
  conversationId: string
  knownChildIds?: readonly string[]
  cwd?: string
}>('vantrel/SetAppConversation', { mode: 'queue' })

/** `ownerId` is the account that has to hear of it later, when it is done without the cloud. */
export const UpdateAppConversationMeta = hostCommand<
  { accountId: string; ownerId?: string; id: string; title?: string; pinned?: boolean; archived?: boolean },
  AppMsg<'SidebarMetaSettled'>
>('vantrel/UpdateAppConversationMeta', { mode: 'queue' })
