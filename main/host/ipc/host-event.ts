import type { PendingPermission, PermissionReply } from '#shared/contracts/questions.ts'
import type { SessionUsage } from '#shared/contracts/turn-stats.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'

/** What the engine host tells the rest of the program. Most of it goes on to the pages as it is. */
export type EngineHostEvent =
  /** The engine runs. In these conversations the program was cut off at work when it last ended. */
  | { kind: 'ready'; cutOff?: readonly string[] }
  | PageEvent<
      | 'turn_started'
      | 'turn_status'
      | 'steered'
      | 'answer_started'
      | 'thought'
      | 'reply'
      | 'ask'
      | 'command'
      | 'command_output'
      | 'view'
      | 'question_asked'
      | 'reverted'
      | 'subagent_spawned'
      | 'subagent_update'
      | 'subagent_activity'
      | 'subagents_sync'
      | 'job_update'
      | 'jobs_sync'
      | 'session_wakeups_sync'
    >
  | EndedEvent
  | ({ kind: 'usage'; conversationId?: string } & SessionUsage)
  /** The cloud account no longer answers for this turn. */
  | { kind: 'auth_lost'; status: number; reason: string; sessionId?: string; conversationId?: string }
  | ({ kind: 'permission_asked' } & PendingPermission)
  | { kind: 'permission_replied'; id: string; sessionId: string; reply: PermissionReply; conversationId?: string }
  | {
      kind: 'question_resolved'
      id: string
      sessionId: string
      status: 'replied' | 'cancelled'
      conversationId?: string
    }

/** The end of a turn. Exactly one comes for each. */
export type EndedEvent = PageEvent<'ended'> & { ending: TurnEnding }

/**
 * `acknowledged`: the agent woke up by itself, took note and had nothing to say. With a `CutOff` the turn has ended well,
 * but for the end of its answer.
 */
export type TurnEnding = 'finished' | CutOff | 'acknowledged' | 'interrupted' | 'auth_required' | 'error'

/** The answer has reached its token limit, or the provider has stepped in. */
export type CutOff = 'length' | 'content_filter'

type PageEvent<Kind extends AgentWorkerEvent['kind']> = Extract<AgentWorkerEvent, { kind: Kind }>
