import { Schema } from 'effect'
import type { EngineToolRegistry } from '#platform/engine/index.ts'

const text = (description: string) => Schema.String.annotate({ description })

const Input = Schema.Struct({
  agent: Schema.String,
  description: text('The task in three to five words.'),
  prompt: text('The task with all that the subagent must know: it sees nothing of this conversation.'),
  model: Schema.optional(text('Only if the user wants a certain one.')),
  sessionID: Schema.optional(text('A subagent of yours that is to go on with what it knows already.')),
  inheritParentModel: Schema.optional(Schema.Boolean),
  fork: Schema.optional(Schema.Boolean),
  forkTurns: Schema.optional(Schema.Finite),
  worktree: Schema.optional(Schema.Union([Schema.Boolean, Schema.String])),
})

const about = `
Optional Vantrel parameters:
- \`fork\` (boolean) or \`forkTurns\` (number) share the warm parent prefix with same-model parallel subtasks, or relay the parent conversation across models.
- \`worktree\` (boolean or string) isolates the file changes of parallel \`worker\` subagents in an independent working tree.`

/** The engine's tool with what the harness adds: the checks before and after a call see to the new arguments. */
export const extendSubagentTool = (registry: EngineToolRegistry): void =>
  registry.update('subagent', (tool) => {
    tool.description += about
    tool.input = Input
  })
