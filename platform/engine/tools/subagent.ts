/*
 * Hands a task to a child session that works as a background job, and gives the calling model the
 * child's id. A call passes the checks first: a known agent, the depth, the permission and the
 * model. Then a child is created, or an earlier one taken up again by its `sessionID`, and the
 * prompt is left with `sessions` to start after the call. What the model can put right comes back
 * as a refusal that says how.
 */
import { Effect, Schema } from 'effect'
import type { EngineModelRef, EngineToolError } from '../contract/common.ts'
import type { AgentRecord, ToolContext, ToolDefinition } from '../contract/plugin.ts'
import type { EngineParts } from '../parts.ts'
import { chosenModel } from '../turn/chosen-model.ts'
import { refusal } from './refusal.ts'

/** Readers of transcripts know a subagent's task by this line. */
const preamble = 'You are a subagent spawned by another session.'

/** How many subagents may stand below each other. Some models hand on whatever they are given, without end. */
const deepest = 5

const Input = Schema.Struct({
  agent: Schema.String,
  description: Schema.String.annotate({ description: 'The task in three to five words.' }),
  prompt: Schema.String.annotate({
    description: 'The task with all that the subagent must know: it sees nothing of this conversation.',
  }),
  model: Schema.optional(Schema.String.annotate({ description: 'Only if the user wants a certain one.' })),
  sessionID: Schema.optional(
    Schema.String.annotate({ description: 'A subagent of yours that is to go on with what it knows already.' }),
  ),
})

type Needs = Pick<EngineParts, 'agents' | 'catalogue' | 'config' | 'jobs' | 'permission' | 'sessions'>

export const subagentTool = (needs: Needs): ToolDefinition => {
  const { agents, jobs, permission, sessions } = needs
  // Asked anew by each call, whereas the description below keeps the agents that were listed when
  // the tool was made.
  const available = () => agents.list().filter(({ mode }) => mode !== 'primary')
  const listed = available().map(({ id, description }) => `- ${id}: ${description}`)

  return {
    name: 'subagent',
    description: [
      'Gives a part of the work to a subagent. It works in the background: go on with something else or end your turn; its answer will reach you in a message. Agents:',
      ...listed,
    ].join('\n'),
    input: Input,
    execute: Effect.fnUntraced(function* (input: typeof Input.Type, context: ToolContext) {
      const parentID = context.sessionID
      const agent = available().find(({ id }) => id === input.agent)
      if (!agent) {
        const ids = available().map(({ id }) => id)
        return yield* refusal(`There is no subagent "${input.agent}". Choose from: ${ids.join(', ')}.`)
      }
      // A session without a parent has depth 0, so one at depth 4 may still start a child at depth
      // 5, and that child is refused. Going on with an earlier child adds no level and skips the
      // count.
      if (!input.sessionID && (yield* depthOf(needs, parentID)) >= deepest) {
        return yield* refusal('There are too many subagents above you already. Do this yourself.')
      }
      const resources = [agent.id]
      const metadata = { model: input.model }
      // Stands before the model is switched or a child is created, so a call that isn't permitted
      // leaves nothing behind.
      yield* permission.assert({ sessionID: parentID, action: 'subagent', resources, save: resources, metadata })

      // Looked up before the child is created: an unknown name ends the call without leaving an
      // empty session.
      const named = input.model ? yield* modelNamed(needs, input.model) : undefined
      const childID = yield* (
        input.sessionID
          ? ownChild(needs, parentID, input.sessionID, named)
          : newChild(needs, parentID, agent, input.description, named)
      ).pipe(Effect.mapError(({ message }) => refusal(message)))
      yield* context.progress({ sessionID: childID })
      // A child that goes on has read the preamble with its first task.
      const prompt = input.sessionID ? input.prompt : `${preamble}\n${input.prompt}`
      // A quick subagent must not have ended before the call that started it.
      sessions.afterCall(context.id, jobs.start(childID, prompt))
      return { content: `Subagent started. sessionID: ${childID}`, metadata: { sessionID: childID } }
    }),
  }
}

/** 0 for a session that is no subagent. */
const depthOf = ({ sessions }: Pick<Needs, 'sessions'>, sessionID: string): Effect.Effect<number, EngineToolError> =>
  sessions.get({ sessionID }).pipe(
    Effect.mapError(({ message }) => refusal(message)),
    Effect.flatMap(({ parentID }) =>
      parentID === undefined ? Effect.succeed(0) : Effect.map(depthOf({ sessions }, parentID), (depth) => depth + 1),
    ),
  )

const newChild = Effect.fnUntraced(function* (
  needs: Needs,
  parentID: string,
  agent: AgentRecord,
  title: string,
  named: EngineModelRef | undefined,
) {
  const { sessions } = needs
  // The model named in the call goes before the agent's own. Only when both are missing is the
  // parent session fetched, to choose by it.
  const model = named ?? agent.model ?? chosenModel(needs, yield* sessions.get({ sessionID: parentID }))
  return (yield* sessions.createChild({ parentID, title, agent: agent.id, model })).id
})

const ownChild = Effect.fnUntraced(function* (
  { sessions }: Needs,
  parentID: string,
  sessionID: string,
  named: EngineModelRef | undefined,
) {
  const child = yield* sessions.get({ sessionID })
  // Only the direct parent may go on with a session. One that was started by a subagent of the
  // caller is refused too, and so is any session without a parent.
  if (child.parentID !== parentID) return yield* refusal(`${sessionID} is no subagent of yours.`)
  // Comes after the check of the parent, so nobody switches the model of a session that isn't
  // theirs. Without a name the child keeps the model it has.
  if (named) yield* sessions.switchModel({ sessionID, model: named })
  return sessionID
})

/** Models leave out the provider as often as not. */
const modelNamed = ({ catalogue }: Needs, name: string) =>
  Effect.suspend(() => {
    // Either form fits: "some-model" or "some-provider/some-model". If several providers have the
    // same id, the bare one takes the first in the catalogue.
    const model = catalogue.list().find(({ providerID, id }) => name === id || name === `${providerID}/${id}`)
    if (model) return Effect.succeed<EngineModelRef>({ providerID: model.providerID, id: model.id })
    return Effect.fail(refusal(`Unknown model ${name}. Leave it out to use your own.`))
  })
