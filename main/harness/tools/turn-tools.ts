/*
 * Builds two tools for the agent. The first lets the model end a turn without an answer, which it
 * grants only if the turn began by itself and the text that woke it reports no failure. It judges
 * by session state that noteRequest fills as a request goes out, so it needs no input. The second
 * keeps nothing itself: it hands the checklist back as metadata and tells the model a count.
 */
import { Effect, Schema } from 'effect'
import type { ToolContext, ToolDefinition } from '#platform/engine/index.ts'
import type { HarnessPluginContext } from '../context.ts'

const Nothing = Schema.Struct({})

/**
 * Matches status: "failed" or exit_code=137, but not exitCode: 0. A g flag would make test
 * remember its position between calls and miss matches.
 */
const failures = [/\b(?:state|status)"?\s*[:=]\s*["'](?:failed|error)["']/i, /\bexit(?:_?code)?"?\s*[:=]\s*"?[1-9]/i]

/** Ends a turn that began by itself without an answer, unless it brought bad news. */
export function acknowledgeTool({ cfg, diag, host, sessionState }: HarnessPluginContext): readonly ToolDefinition[] {
  if (!cfg.ackNotification) return []
  return [
    {
      name: 'ack_notification',
      description:
        'Ends a turn quietly that began because background work has ended, when there is nothing to do and nothing to tell.',
      options: { codemode: false },
      input: Nothing,
      execute: (_input: unknown, { sessionID }) =>
        Effect.sync(() => {
          const state = sessionState(sessionID)
          const isAutonomous = host.isAutonomousTurn(sessionID) || state.isAutonomousWakeupTurn
          // Set on refusal too, so an earlier acknowledgement doesn't outlast a refused one. An
          // autonomous turn without a background result has an empty text here, which matches no
          // failure and is accepted.
          state.turnAcknowledgedQuietly =
            isAutonomous && !failures.some((failure) => failure.test(state.latestWakeupText))
          if (!state.turnAcknowledgedQuietly) {
            diag.ackNotificationsRefused += 1
            return {
              content:
                'Not acknowledged: this turn was initiated by a user message or requires action; respond normally.',
            }
          }
          diag.ackNotificationsAccepted += 1
          host.onTurnAcknowledged(sessionID)
          return { content: 'Acknowledged.' }
        }),
    },
  ]
}

const Todos = Schema.Struct({
  todos: Schema.Array(
    Schema.Struct({
      content: Schema.String,
      status: Schema.Literals(['pending', 'in_progress', 'completed', 'cancelled']),
    }),
  ),
})

export const todoTool = (): readonly ToolDefinition[] => [
  {
    name: 'todowrite',
    description:
      'Create or update the session checklist. Invoke ONLY on >= 4-deliverable projects, Coordinator runs, or `/goal` sessions.',
    options: { codemode: false },
    input: Todos,
    execute: ({ todos }: typeof Todos.Type, _context: ToolContext) => {
      // Cancelled entries count in the total but not as done: one completed, one cancelled and one
      // pending give 1/3.
      const done = todos.filter(({ status }) => status === 'completed').length
      const content = todos.length > 0 ? `Todos updated: ${done}/${todos.length} completed` : 'Todos cleared'
      return Effect.succeed({ content, metadata: { todos } })
    },
  },
]
