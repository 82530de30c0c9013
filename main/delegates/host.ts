import type { EngineHostEvent } from '../host/ipc/host-event.ts'
import type { ChildServers } from '../tools/mcp/host/child-servers.ts'
import type { LooseResult } from './result-note.ts'
import type { DelegateRun } from './runs.ts'

/** What outside coding agents need of the program around them. */
export interface DelegateHost {
  readonly emit: (event: EngineHostEvent) => void
  /** Marks a new row of the transcript. */
  readonly nextTicket: () => number
  /** The conversation that a session works for, also as a subagent; "" for none. */
  readonly conversationOf: (sessionId: string) => string
  readonly isTurnActive: (conversationId: string) => boolean
  /** The folder that the person has open. */
  readonly defaultFolder: () => string
  /** A run has ended on which no call of a tool waits. */
  readonly onRunCompleted: (run: DelegateRun, result: LooseResult) => void
  /** For the program's log. */
  readonly warn: (agent: string, message: string) => void
  /** The tool servers that such an agent may use. Without this: none. */
  readonly mcpServers?: Pick<ChildServers, 'buildChildMcpServers' | 'getClaudeSdkMcpServersForWorkspace'>
}
