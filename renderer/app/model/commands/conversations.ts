import { hostCommand } from '#platform/page/index.ts'
import type { AppMsg } from '../messages.ts'
import type { Place } from '../reload-memory.ts'

/**
 * Stored conversations. With an account they are the cloud's; with an empty `accountId` they are those that this
 * machine keeps.
 */

/** The list, and the newest conversation, or the one that was shown before the page was loaded again. */
export const HydrateAppConvex = hostCommand<{ accountId: string; before?: Place }, AppMsg<'ConvexHydrated'>>(
  'vantrel/HydrateAppConvex',
)

/** `gen` comes back with the answer. */
export const LoadAppConversation = hostCommand<
  { accountId: string; conversationId: string; gen: number },
  AppMsg<'ConversationLoaded'>
>('vantrel/LoadAppConversation')

/** Tells the host which conversation is shown, and the sessions of subagents that its transcript names. */
export const SetAppConversation = hostCommand<{ conversationId: string; knownChildIds?: readonly string[] }>(
  'vantrel/SetAppConversation',
  { mode: 'queue' },
)

export const UpdateAppConversationMeta = hostCommand<
  { accountId: string; id: string; title?: string; pinned?: boolean; archived?: boolean },
  AppMsg<'SidebarMetaSettled'>
>('vantrel/UpdateAppConversationMeta', { mode: 'queue' })
