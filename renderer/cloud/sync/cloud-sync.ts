import { Context, Layer } from 'effect'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import type { ImageAttachment } from '#shared/contracts/composer-payload.ts'
import type { ConversationSummary } from './conversation-summaries.ts'
import type { EntryChange } from './left-changes.ts'

/** The account's copy of conversations in the cloud. Null where neither the cloud nor this browser knows anything. */
export interface CloudSync {
  /** The list, which tells all that was said `since` then; with the first of `places` that is still there, or else the newest. */
  loadLatestConversation(
    accountId: string,
    places?: readonly string[],
  ): Promise<(CloudTranscript & { conversations: readonly ConversationSummary[]; since: number }) | null>
  loadConversationSnapshot(accountId: string, conversationId: string): Promise<CloudTranscript | null>
  /** Whether the cloud has taken it. That may be long after, and on another page. */
  saveUserMessage(message: {
    conversationId: string
    turnId: string
    text: string
    attachments?: readonly ImageAttachment[]
    cwd: string
    /** Of a conversation that the cloud doesn't have yet. */
    title?: string
    model?: string
    /** Puts the conversation into a project. */
    projectId?: string
  }): Promise<boolean>
  /** `readWhole` gives what the turn may lack, or null. */
  saveAssistantTurn(
    turn: SaidInTurn & { conversationId: string; turnId: string; ending: string; cwd: string; model?: string },
    readWhole?: () => Promise<SaidInTurn | null>,
  ): Promise<boolean>
  /** For the account whose conversation it is. Unless it `isSent`, it waits for the next sign-in. */
  changeEntry(entry: { accountId: string; conversationId: string; isSent: boolean }, change: EntryChange): void
  /**
   * Stores what earlier pages had no time for when they were left; with `endedIn`, only their turn that has just ended there.
   * Gives those of their turns that still run.
   */
  saveLeftWrites(accountId: string, readHere: ReadHere, endedIn?: string): Promise<readonly LeftTurn[]>
  /** Text of a reply that still grows; sent in batches. */
  bufferStreamDelta(conversationId: string, turnId: string, kind: 'thinking_delta' | 'text_delta', text: string): void
  /** Drops what has not been sent yet, without an id of all conversations. */
  discardStreamDeltas(conversationId?: string): void
  /** Reads now what is new. */
  refresh(): void
  /** Drops the access to the account. */
  forget(): void
}

/** A turn that goes on here, though its window is gone. */
export interface LeftTurn {
  readonly conversationId: string
  readonly turnId: string
}

export interface SaidInTurn {
  text: string
  activity: readonly ActivityItem[]
  errorText: string
}

/** What was said last in a conversation, as the host has it. */
export type ReadHere = (conversationId: string) => Promise<{
  readonly prompt?: {
    readonly text: string
    readonly attachments?: readonly ImageAttachment[]
    /** Of a conversation that begins with it. */
    readonly title: string
    readonly answer?: SaidInTurn & { readonly ending: string }
  }
  /** The last one that is complete. */
  readonly reply?: SaidInTurn
  /** The agent is still at it. */
  readonly isRunning: boolean
}>

export interface CloudTranscript {
  /** Empty when there is none. */
  conversationId: string
  lastEventSeq: number
  messages: readonly SyncedChatMessage[]
  /** The cloud hasn't told it: this is what the browser knows. */
  isFromHere?: boolean
}

/** A message as the cloud keeps it. */
export interface SyncedChatMessage {
  id: string
  role: 'user' | 'assistant'
  text: string
  attachments?: readonly ImageAttachment[]
  activity: readonly ActivityItem[]
  errorText: string
  createdMs: number
  /** The person has ended it. */
  stopped?: boolean
  /** It still grows, on another device. */
  streaming?: boolean
}

export const CloudSync = Context.Service<CloudSync>('vantrel/CloudSync')

/** For a page that keeps nothing in the cloud. */
export const withoutCloudSync = Layer.succeed(CloudSync)({
  loadLatestConversation: async () => null,
  loadConversationSnapshot: async () => null,
  saveUserMessage: async () => false,
  saveAssistantTurn: async () => false,
  changeEntry() {},
  saveLeftWrites: async () => [],
  bufferStreamDelta() {},
  discardStreamDeltas() {},
  refresh() {},
  forget() {},
})
