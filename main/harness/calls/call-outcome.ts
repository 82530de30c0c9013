import type { ToolHooks } from '#platform/engine/index.ts'
import { listOf, numberOf } from '#shared/json/fields.ts'
import type { CommandEnd } from '../core/command-end.ts'

export type EndedCall = ToolHooks['execute.after']

/** `open`: a command goes on in the background, and nobody knows yet. */
export type Outcome = 'passed' | 'failed' | 'open'

/** A command that was killed may have ended with 0. */
export function outcomeOf(event: EndedCall): Outcome {
  const { status } = event.result?.metadata ?? {}
  if (event.status === 'completed' && status === 'running') return 'open'
  // Commands exit, and what was handed to another agent is completed.
  const hasEnded = status === undefined || status === 'exited' || status === 'completed'
  return event.status === 'completed' && hasEnded && callExitCode(event) === 0 ? 'passed' : 'failed'
}

/** Of a command; 0 for tools that have none, and 1 for calls that failed. */
export function callExitCode({ error, result, status }: EndedCall): number {
  const { exit, exitCode } = result?.metadata ?? error?.metadata ?? {}
  const code = numberOf(exit) ?? numberOf(exitCode) ?? 0
  return status === 'completed' ? code : code || 1
}

/** Of a command that has ended. */
export function commandEndOf(event: EndedCall): CommandEnd {
  const exit = callExitCode(event)
  const pipe = listOf(event.result?.metadata?.pipe, numberOf)
  return { exit: exit === 0 && outcomeOf(event) === 'failed' ? 1 : exit, ...(pipe.length > 0 && { pipe }) }
}
