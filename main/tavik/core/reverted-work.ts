import { promptScope } from './constraints.ts'
import {
  changeSymbolicLedger,
  placeholderGoal,
  readSymbolicLedger,
  symbolicLedgerPath,
  type TavikSymbolicStateLedger,
} from './ledger.ts'
import type { TavikRuntimes } from './runtimes.ts'

/**
 * Forgets what a session's checks and files have proven: the work behind it was taken back. So were perhaps the prompts that
 * the goal and rules came from; what still holds comes again with the next request.
 */
export async function forgetProofs(runtimes: TavikRuntimes, sessionsRoot: string, sessionId: string): Promise<void> {
  const runtime = runtimes.peek(sessionId)
  if (runtime) {
    runtime.landmarkGuard.unlockSubgoals()
    runtime.ledger = withoutProofs(runtime.ledger)
  }
  const file = symbolicLedgerPath(sessionsRoot, sessionId)
  const stored = await readSymbolicLedger(file)
  if (stored) await changeSymbolicLedger(file, (current) => withoutProofs(current ?? stored))
}

const withoutProofs = (ledger: TavikSymbolicStateLedger): TavikSymbolicStateLedger => ({
  ...ledger,
  goalContract: { ...ledger.goalContract, verbatimPrompt: placeholderGoal },
  confirmedInvariants: [],
  compactionImmuneConstraints: ledger.compactionImmuneConstraints.filter(({ scopePath }) => scopePath !== promptScope),
  subgoals: ledger.subgoals.map(({ lockedAtSeq: _, ...subgoal }) => ({ ...subgoal, status: 'pending' })),
})
