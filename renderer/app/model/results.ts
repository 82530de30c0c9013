import type { LocalConversationPlace } from '#shared/ipc/calls/conversations.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'
import type { AppMessage } from './transcript.ts'

/** What sign-in and the loading of conversations answer. */

export interface LoginResult {
  ok: boolean
  /** The person closed the sign-in page. */
  cancelled?: boolean
  message?: string
  accountId?: string
  email?: string
  label?: string
}

/** The list of conversations and the newest of them. `accountId` is empty for those kept on this machine alone. */
export interface ConvexHydrateResult {
  accountId: string
  /** Empty when there is none. */
  conversationId: string
  lastEventSeq?: number
  /** Absent when it couldn't be loaded. */
  conversations?: readonly ConversationSummary[]
  messages: readonly AppMessage[]
  /** Asks for what stands in front of these messages, if there is more. */
  earlier?: string
  /** Its last turn was taken back, but for what it did to these files. */
  canPutBack?: boolean
  unclearFiles?: readonly string[]
  /** As in the sidebar. */
  listedUntil?: LocalConversationPlace
  /** The turn that this window began before it was loaded again. The last message is its reply, as the host has it. */
  resumedTurnId?: string
  /** The person was there before the page was loaded, or has written there last. */
  wasHere?: boolean
}

export interface ConversationLoadResult {
  accountId: string
  conversationId: string
  /** The generation of the request. */
  gen: number
  ok: boolean
  lastEventSeq?: number
  messages: readonly AppMessage[]
  earlier?: string
  canPutBack?: boolean
  unclearFiles?: readonly string[]
}

/** The shown conversation as it is in the cloud now. */
export interface LiveConversationSnapshot {
  accountId: string
  conversationId: string
  lastEventSeq: number
  updatedMs: number
  messages: readonly AppMessage[]
  /** Another device runs a turn in it. */
  remoteStreaming: boolean
}
