import type { EngineSessionMessage } from '#platform/engine/index.ts'
import type { BackgroundJobDetail } from '#shared/contracts/agent-work.ts'
import type { CloudConversation, ListedInCloud } from '#shared/ipc/calls/conversations.ts'

/** What the host keeps outside the engine. The assembly hands the stores in; without one, nothing is kept there. */
export interface HostStores {
  readonly archive?: ConversationArchive
  readonly terminals?: TerminalMirrors
}

/** Conversations as agents and people search them. */
export interface ConversationArchive {
  /** Brings what is kept of a conversation or subagent up to date. */
  readonly save: (conversation: ArchivedConversation) => Promise<void>
  /** True when what was kept before may be lost, until `noteComplete`. */
  readonly isIncomplete: (searchDbPath?: string) => boolean
  /** Whether it has the conversation. Who brings others back need not save it again. */
  readonly isListed: (conversationId: string, searchDbPath?: string) => boolean
  /** Where a conversation works that the engine doesn't know: one of another device, or one that was lost there. */
  readonly placeOf: (conversationId: string, searchDbPath?: string) => Place | undefined
  /** Has the tools of a copy run on the same computer as those of its original. */
  readonly copyHost: (original: string, copy: string) => Promise<void>
  /** All conversations have been saved again. */
  readonly noteComplete: (searchDbPath?: string) => void
  /** Takes in what other devices have, but for those that this computer has itself. */
  readonly saveCloud: (conversations: readonly CloudConversation[], searchDbPath?: string) => Promise<SavedCloud>
  readonly forgetCloud: (searchDbPath?: string, listed?: ListedInCloud) => Promise<void>
}

/** A folder in which a conversation works. */
export interface Place {
  /** As whoever chose it has named it, or "" for none. */
  readonly folder: string
  /** Another device has named it, and nobody has opened it here since. */
  readonly isForeign: boolean
}

/** Where the tools of a conversation run when that isn't this computer. */
export interface ConversationHost {
  /** As the person knows it. */
  readonly host: string
  readonly folder: string
}

/** What is kept of such computers over a restart. */
export interface ConversationHosts {
  readonly hostOf: (conversationId: string) => ConversationHost | undefined
  /** Null: they run on this one. */
  readonly keepHost: (conversationId: string, place: ConversationHost | null) => Promise<void>
  readonly forgetHost: (host: string) => Promise<void>
}

export interface SavedCloud {
  readonly total: number
  /** So many were new, or have changed. */
  readonly reindexedCount: number
}

export interface ArchivedConversation {
  readonly conversationId: string
  /** Whose transcript this is, if not the conversation's own. Those of subagents aren't searched. */
  readonly subagentId?: string
  readonly workspaceRoot: string
  /** Gives what was said by now, or what followed a message. Fails when there is no such message any more. */
  readonly read: (after?: string) => Promise<readonly EngineSessionMessage[]>
  /** The account that the conversation begins in, also for its subagents. */
  readonly accountId?: string
  /** Now, if not given. */
  readonly updatedAt?: number
  /** Folder and database; without them the usual ones. */
  readonly projectsRoot?: string
  readonly searchDbPath?: string
  /** Seals the texts of the transcript. */
  readonly localEncryptionKey?: Buffer
}

/** The output of background shells, in files that agents may read. Without a folder they lie in the usual one. */
export interface TerminalMirrors {
  readonly write: (shell: BackgroundJobDetail, sessionsRoot?: string) => Promise<void>
  readonly remove: (shell: BackgroundJobDetail, sessionsRoot?: string) => Promise<void>
}
