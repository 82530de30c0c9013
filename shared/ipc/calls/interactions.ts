import type { JsonRecord } from '../../json/fields.ts'

interface SessionPlace {
  cwd?: string
  localSessionId?: string
}

/** Questions that agents have put to people through the cloud, and the sessions that go on with the answers. */
export interface InteractionCalls {
  proHydrateSession(said: SessionPlace & { projectId?: string }): JsonRecord
  proSyncResumeQueue(said: SessionPlace): JsonRecord
  proConfirmInteractionResume(said: {
    interactionId: string
    conversationId?: string
    choiceId?: string
    freeformText?: string
  }): JsonRecord
}
