import type { DelegateResult } from './manager.ts'
import type { DelegateRun } from './runs.ts'

/** What has come of a run that nobody waits for. Only some agents tell what it has cost. */
export interface LooseResult extends DelegateResult {
  readonly costUsd?: number
  readonly turns?: number
}

const tag = 'delegated_agent_result'
/** By this a transcript tells that it holds words of another agent. */
export const resultNoteMark = `<${tag} `

const longestReply = 4000
const longestError = 1000

/** Tells the model that handed on a task what its helper has done since. */
export function formatDelegateResult({ record }: DelegateRun, result: LooseResult): string {
  const { costUsd, cwd, error, reply, status, subagentId, turns, worktreePath } = result
  const lines = [
    `Task: ${record.description || record.prompt.slice(0, 120)}`,
    `Working directory: ${cwd}`,
    ...(worktreePath ? [`Git worktree: ${worktreePath}`] : []),
    ...(turns === undefined ? [] : [`Turns: ${turns}`]),
    ...(costUsd === undefined ? [] : [`Cost USD: $${costUsd.toFixed(4)}`]),
    summaryOf(reply, error),
  ]
  const told = lines.join('\n').replaceAll(`</${tag}`, `<\\/${tag}`) // the other agent doesn't end the note
  return `${resultNoteMark}runtime="${record.runtime}" subagent_id="${subagentId}" status="${status}">\n${told}\n</${tag}>`
}

function summaryOf(reply: string, error = ''): string {
  if (reply) return `Summary:\n${reply.slice(0, longestReply)}`
  return error ? `Error:\n${error.slice(0, longestError)}` : 'No text summary returned.'
}
