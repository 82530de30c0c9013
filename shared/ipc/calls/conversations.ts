import type { ChatMessage } from '../../contracts/chat-session.ts'

/** A conversation of this computer in a person's list. */
export interface LocalConversation {
  readonly id: string
  readonly title: string
  readonly workspace: string
  readonly updatedMs: number
  readonly pinned?: true
  /** Only a search gives such ones. Opening one brings it back into the list. */
  readonly archived?: true
  /** The account that it has begun in. */
  readonly accountId?: string
  /** Of a search: what was said around the words, which stand in brackets. */
  readonly excerpt?: string
}

/** Where a page of the list ends. */
export type LocalConversationPlace = Pick<LocalConversation, 'id' | 'updatedMs'>

/** A conversation of another device. */
export interface CloudConversation {
  readonly id: string
  readonly title: string
  readonly workspace: string
  readonly updatedMs: number
  /** What was said in it; empty when only its title is known. */
  readonly text: string
}

/** All conversations of an account in which something was said since then. */
export interface ListedInCloud {
  readonly ids: readonly string[]
  readonly since: number
}

/** The conversations that this computer keeps. */
export interface ConversationCalls {
  /**
   * The newest and all pinned ones; with `after` those that follow on the list. `withCloud` adds what the account has on
   * other devices.
   */
  ideListLocalConversations(said: { after?: LocalConversationPlace; withCloud?: boolean }): {
    conversations: readonly LocalConversation[]
    hasMore: boolean
  }
  /** By all that was said in them, archived ones too. The best first. */
  ideSearchLocalConversations(said: { query: string }): { conversations: readonly LocalConversation[] }
  /**
   * The end of one, or what stands before `before`. `earlier` is there when there is more: it asks for that. With
   * `canPutBack` its last turn was taken back, and nothing has been said since; but for `unclearFiles`, which
   * `ideRevertUnclear` takes back, too.
   */
  ideLoadLocalConversation(said: { id: string; before?: string }): {
    messages: readonly ChatMessage[]
    earlier?: string
    canPutBack?: true
    unclearFiles?: readonly string[]
  }
  /** One that is archived works no more. */
  ideUpdateLocalConversation(said: { id: string; title?: string; pinned?: boolean; archived?: boolean }): void
  /**
   * Lets agents find what an account has on other devices, and with `listed` nothing else of it. When it isn't signed in
   * here, all such are forgotten. `withoutText` are those of the given ones of which more was said than is known here.
   */
  ideSyncCloudConversations(said: {
    accountId: string
    conversations: readonly CloudConversation[]
    listed?: ListedInCloud
  }): { withoutText: readonly string[] }
}
