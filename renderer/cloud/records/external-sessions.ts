import { Schema } from 'effect'
import { text } from '#shared/json/schemas.ts'

/** Sessions that an agent already holds, and what became of them when they were imported. */

export const ExternalSessionSummary = Schema.Struct({
  externalSessionId: text,
  title: text,
  updatedAtMs: Schema.optional(Schema.Number),
  /** Set once it is a conversation here. */
  importedConversationId: Schema.optional(text),
})
export interface ExternalSessionSummary extends Schema.Schema.Type<typeof ExternalSessionSummary> {}

export const ExternalSessionImportResult = Schema.Struct({
  status: Schema.Literals(['imported', 'ready', 'unsupported']),
  runtimeId: text,
  syncEndpoint: text,
  discoveredCount: Schema.Number,
  importedCount: Schema.Number,
  sessions: Schema.Array(ExternalSessionSummary),
  message: text,
})
export interface ExternalSessionImportResult extends Schema.Schema.Type<typeof ExternalSessionImportResult> {}
