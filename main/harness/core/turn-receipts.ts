import path from 'node:path'
import { type CommandEnd, commandsIn, exitCodesIn } from './command-end.ts'

/** How a check has ended; `unknown` when something else has hidden its exit code. */
export type CheckOutcome = 'passed' | 'failed' | 'unknown'

/** What the last check has said. It holds until the next edit, over any number of turns. */
export interface CheckReceipt {
  readonly outcome: CheckOutcome
  readonly editEpoch: number
  /** The agent has been told that something has changed since. */
  readonly isToldOutdated?: true
}

/** What a turn has really done, to hold its last words against. */
export interface TurnReceipts {
  /** The session's `seq` when the turn began: files that were touched later belong to it. */
  readonly seq: number
  /** Of the last edit that failed and wasn't repaired, or "". */
  failedEditPath: string
  /** How the last command of each kind has ended; undefined when there was none, or nobody can tell. */
  gitCommit?: 'passed' | 'failed'
  gitPush?: 'passed' | 'failed'
}

export const freshReceipts = (seq = 0): TurnReceipts => ({ seq, failedEditPath: '' })

/** Takes down that a file was changed after all. */
export function noteMended(receipts: TurnReceipts, file: string): void {
  if (path.basename(receipts.failedEditPath) === path.basename(file)) receipts.failedEditPath = ''
}

/** Also behind options, as in `git -C app push`. */
const gitCommand = /^git(?:\s+-\S+(?:\s+[^-\s]\S*)??)*\s+(commit|push)(?:\s|$)/

/** Takes commits and pushes down, each with the exit code of its own part of the line. Gives whether a commit went well. */
export function noteGit(receipts: TurnReceipts, line: string, end: CommandEnd): boolean {
  const exitCodeOf = exitCodesIn(line, end)
  let hasCommitted = false
  for (const command of commandsIn(line)) {
    const [, action] = gitCommand.exec(command) ?? []
    if (!action) continue
    const exit = exitCodeOf(command)
    const outcome = exit === undefined ? undefined : exit === 0 ? 'passed' : 'failed'
    if (action === 'push') receipts.gitPush = outcome
    else receipts.gitCommit = outcome
    if (action !== 'commit' || outcome !== 'passed') continue
    hasCommitted = true
    receipts.gitPush = undefined // no earlier one has taken the new commit along
  }
  return hasCommitted
}
