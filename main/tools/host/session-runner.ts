import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { Harness, HostSession } from './sessions.ts'

/** Whoever answers the prompts of a session. */
export interface SessionRunner {
  /** Ends when the agent has answered. The signal stops it. */
  run(session: HostSession, prompt: string, signal: AbortSignal): Promise<RunEnd>
  /** Says something into the running answer; false when that isn't possible yet. */
  steer(session: HostSession, message: string): Promise<boolean>
}

export interface RunEnd {
  readonly status: 'completed' | 'stopped' | 'failed'
  /** What the agent said, or why it failed. */
  readonly text: string
}

/** Turns of this program's own agents, in a conversation with the id of the session. */
export interface AgentTurns {
  runTurn(turn: AgentTurn): Promise<AgentTurnEnd>
  steer(steering: {
    readonly conversationId: string
    readonly message: string
    readonly model?: string
    readonly syncUi: false
  }): Promise<{ readonly ok: boolean }>
  interrupt(conversationId: string): Promise<unknown>
}

export interface AgentTurn extends HostPlacement {
  readonly conversationId: string
  readonly prompt: string
  readonly cwd: string
  readonly title: string
  readonly model?: string
}

/** Where the model and the tools run, and whether the person's window shows it. */
export interface HostPlacement {
  readonly inferenceHost?: string
  readonly executionHost?: string
  readonly executionCwd?: string
  readonly syncUi?: boolean
}

export interface AgentTurnEnd {
  readonly ok: boolean
  /** `finished`, or why it ended otherwise. */
  readonly ending: string
  readonly reply: string
  readonly errorText?: string
}

/** Another coding agent on this computer. */
export interface DelegateRunner {
  runTask(task: {
    readonly description: string
    readonly prompt: string
    readonly cwd: string
    readonly model?: string
    /** Goes on with an earlier run. */
    readonly sessionId?: string
    readonly onStarted: (subagentId: string) => void
  }): Promise<{
    readonly status: RunEnd['status']
    readonly reply: string
    readonly errorText?: string
  }>
  sendMessage(subagentId: string, message: string): Promise<{ readonly ok: boolean }>
  stop(subagentId: string): Promise<unknown>
  /** Those that it has last told of. */
  listModels?(): readonly { readonly id: string; readonly label: string }[]
}

export type DelegateName = Extract<Harness, 'antigravity' | 'claude'>

export const agentRunner = (turns: AgentTurns): SessionRunner => ({
  async run({ id, model, placement, title, workspacePath }, prompt, signal) {
    const stop = () => void turns.interrupt(id).catch(reportStop)
    signal.addEventListener('abort', stop, { once: true })
    try {
      const { ok, ending, reply, errorText } = await turns.runTurn({
        conversationId: id,
        prompt,
        cwd: workspacePath,
        title,
        model,
        ...placement,
        syncUi: placement.syncUi ?? false,
      })
      const status = ok ? 'completed' : stoppedEndings.includes(ending) ? 'stopped' : 'failed'
      return { status, text: reply || errorText || '' }
    } finally {
      signal.removeEventListener('abort', stop)
    }
  },
  async steer({ id, model }, message) {
    return (await turns.steer({ conversationId: id, message, model, syncUi: false })).ok
  },
})

const stoppedEndings = ['interrupted', 'cancelled']

export function delegateRunner(delegate: DelegateRunner): SessionRunner {
  /** The delegate's own ids, by session. */
  const runs = new Map<string, string>()
  return {
    async run({ id, model, title, workspacePath }, prompt, signal) {
      const stop = () => {
        const subagentId = runs.get(id)
        if (subagentId) delegate.stop(subagentId).catch(reportStop)
      }
      signal.addEventListener('abort', stop, { once: true })
      try {
        const { status, reply, errorText } = await delegate.runTask({
          description: title,
          prompt,
          cwd: workspacePath,
          model,
          sessionId: runs.get(id),
          onStarted(subagentId) {
            runs.set(id, subagentId)
            if (signal.aborted) stop()
          },
        })
        return { status, text: reply || errorText || '' }
      } finally {
        signal.removeEventListener('abort', stop)
      }
    },
    async steer({ id }, message) {
      const subagentId = runs.get(id)
      return subagentId !== undefined && (await delegate.sendMessage(subagentId, message)).ok
    },
  }
}

/** For an agent that this computer doesn't have. */
export const missingRunner = (name: Harness): SessionRunner => ({
  run: async () => ({ status: 'failed', text: `There is no ${name} on this computer.` }),
  steer: async () => false,
})

const reportStop = (error: unknown) => logNonFatalError('desktop/host-control', error, 'stop-session')
