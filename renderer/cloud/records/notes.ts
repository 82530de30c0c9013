/*
 * Declares two schemas over the same shared fields: a summary adds a `snippet`, the full form adds
 * the `content`, and neither has the other's field. Only `url` may be missing.
 */
import { Schema } from 'effect'
import { ConnectorProvider } from './connectors.ts'

/** Notes in the apps that a person has connected. */

const note = {
  noteId: Schema.String,
  provider: ConnectorProvider,
  title: Schema.String,
  url: Schema.optional(Schema.String),
  updatedAtMs: Schema.Number,
}

export const NoteSummary = Schema.Struct({ ...note, snippet: Schema.String })
export interface NoteSummary extends Schema.Schema.Type<typeof NoteSummary> {}

export const NoteContent = Schema.Struct({ ...note, content: Schema.String })
export interface NoteContent extends Schema.Schema.Type<typeof NoteContent> {}
