import type { ConversationLoadResult, ConvexHydrateResult, LiveConversationSnapshot } from '../results.ts'
import type { AppMessage } from '../transcript.ts'

/** Which conversation is shown, and its transcript. */
export interface ConversationMessages {
  ConvexHydrated: { result: ConvexHydrateResult }
  ConversationSynced: { snapshot: LiveConversationSnapshot }
  SelectedConversation: { id: string }
  ConversationLoaded: { result: ConversationLoadResult }
  /** The person comes near to the first message that is shown. */
  ReachedBeginning: {}
  EarlierMessagesLoaded: { conversationId: string; before: string; messages: readonly AppMessage[]; earlier: string }
  /** `prompt` stands in its field, to be sent by hand. */
  StartedNewConversation: { prompt?: string }
  StartedNewProjectConversation: { projectId: string }
}
