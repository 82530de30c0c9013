import { Schema } from 'effect'

/** A remark on lines of a diff, which goes to the agent with the next prompt. */
export const DiffReviewComment = Schema.Struct({
  id: Schema.String,
  path: Schema.String,
  startLine: Schema.Number,
  endLine: Schema.Number,
  /** Whether the lines are counted before or after the change. */
  side: Schema.Literals(['old', 'new']),
  comment: Schema.String,
  codeSnippet: Schema.optional(Schema.String),
})
export interface DiffReviewComment extends Schema.Schema.Type<typeof DiffReviewComment> {}
