/*
 * Works out a session's next ledger from three sources: the runtime's last ledger, the stored file
 * and the work done so far. Everything happens inside the change callback of the ledger file, and
 * the result becomes both the runtime's ledger and the callback's answer. What the person changed
 * in the file is carried into the runtime first, because the snapshot of hypotheses is taken from
 * there. The remaining helpers only compute values.
 */
import type { TrackedCommand, TrackedFile } from '../../harness/core/harness-session.ts'
import { isKnown } from '../../harness/core/tracked-files.ts'
import { constraintKey, isDecision, renewConstraints, seedCompactionImmuneConstraints } from './constraints.ts'
import {
  changeSymbolicLedger,
  goalText,
  placeholderGoal,
  symbolicLedgerPath,
  type TavikInvariant,
  type TavikSymbolicStateLedger,
} from './ledger.ts'
import type { SymbolicLedgerRuntime, TavikSession } from './runtimes.ts'

/** What the agent has done so far. */
export interface TavikWork {
  readonly originalUserGoal: string
  readonly latestUserTurnText: string
  readonly trackedFiles: readonly TrackedFile[]
  readonly trackedCmds: readonly TrackedCommand[]
  readonly seq: number
}

/**
 * Limits invariants and dead ends alike. One step brings at most 8 + 4 = 12 invariants, which
 * fits.
 */
const mostEntries = 16
const newestFiles = 8
const newestCommands = 4

/**
 * Brings a session's ledger up to date and stores it. What its person has decided meanwhile stands in the file only, and
 * comes from there.
 */
export function updateSymbolicLedgerAfterStep(
  runtime: SymbolicLedgerRuntime,
  session: TavikSession & TavikWork,
): Promise<TavikSymbolicStateLedger> {
  const file = symbolicLedgerPath(session.sessionsRoot, session.sessionID)
  return changeSymbolicLedger(file, async (stored) => {
    const seeded = await seedCompactionImmuneConstraints(session.cwd, session.userSecurityConstraints)
    // Holds on to the previous ledger, since `runtime.ledger` is replaced below while its parts
    // are still needed.
    const { ledger: known } = runtime
    // Must come before the snapshot: a hypothesis that the person removed would otherwise be
    // exported again and return to the file.
    if (stored) heedPerson(runtime, stored)
    const { activeHypotheses, falsifiedDeadEnds } = runtime.hypothesisTracker.exportSnapshot()
    const subgoals = runtime.landmarkGuard.exportSubgoals()
    // Decisions come from the file if there is one, else from the previous ledger. New invariants
    // stand after the known ones, so that they win when ids are equal. An empty list of subgoals
    // from the guard keeps the previous ones.
    runtime.ledger = {
      goalContract: { ...known.goalContract, verbatimPrompt: goalOf(known, session) },
      compactionImmuneConstraints: renewConstraints(
        known.compactionImmuneConstraints,
        seeded,
        (stored ?? known).compactionImmuneConstraints.filter(isDecision),
      ),
      confirmedInvariants: newest([...known.confirmedInvariants, ...provenBy(session)], ({ id }) => id),
      activeHypotheses,
      falsifiedDeadEnds: falsifiedDeadEnds.slice(-mostEntries),
      subgoals: subgoals.length > 0 ? subgoals : known.subgoals,
    }
    return runtime.ledger
  })
}

/** A new decision begins a new epoch, and a hypothesis that the person has ruled out is gone. */
function heedPerson(runtime: SymbolicLedgerRuntime, stored: TavikSymbolicStateLedger): void {
  const { activeHypotheses, compactionImmuneConstraints } = runtime.ledger
  const known = new Set(compactionImmuneConstraints.map(constraintKey))
  const hasDecided = stored.compactionImmuneConstraints.some(
    (rule) => isDecision(rule) && !known.has(constraintKey(rule)),
  )
  // A reason that is already pending stays.
  if (hasDecided) runtime.pendingEpochBoundaryReason ??= 'subgoal_locked'

  const open = new Set(stored.activeHypotheses.map(({ id }) => id))
  // Compares the file with the runtime's last ledger, not with the tracker: a hypothesis that the
  // tracker gained since then is missing in the file too, but was not ruled out.
  for (const { id } of activeHypotheses) if (!open.has(id)) runtime.hypothesisTracker.removeHypothesis(id)
}

function goalOf(
  { goalContract }: TavikSymbolicStateLedger,
  { latestUserTurnText, originalUserGoal }: TavikWork,
): string {
  const { verbatimPrompt } = goalContract
  // Once a real goal is set, later turns don't change it. Until then the original goal is tried,
  // then the latest turn, and the placeholder or empty text stays if both are empty.
  if (verbatimPrompt && verbatimPrompt !== placeholderGoal) return goalText(verbatimPrompt)
  return goalText(originalUserGoal) || goalText(latestUserTurnText) || verbatimPrompt
}

function provenBy({ seq, trackedCmds, trackedFiles }: TavikWork): readonly TavikInvariant[] {
  const files = trackedFiles.filter(isKnown).slice(-newestFiles)
  // Filtered before it is cut, so failed commands take no place among the four.
  const commands = trackedCmds.filter(({ exitOk }) => exitOk).slice(-newestCommands)
  // A file has one id per path, so a newer state replaces the older. A command's id includes the
  // edit epoch: `npm test` in epochs 3 and 4 gives `cmd_ok:3:npm test` and `cmd_ok:4:npm test`,
  // two separate facts.
  return [
    ...files.map(({ diskHash, edited, recencySeq, relPath }) => ({
      id: `file:${relPath}`,
      fact: `${edited ? 'edited' : 'verified'} ${relPath} (sha256=${diskHash.slice(0, 12)})`,
      witnessSeq: recencySeq || seq,
    })),
    ...commands.map(({ command, editEpoch }) => ({
      id: `cmd_ok:${editEpoch}:${command.slice(0, 40)}`,
      fact: `exit=0 \`${command.slice(0, 96)}\` @ editEpoch=${editEpoch}`,
      witnessSeq: seq,
    })),
  ]
}

/** A later entry with the same key takes the place of the earlier one. */
const newest = <Entry>(entries: readonly Entry[], keyOf: (entry: Entry) => string): readonly Entry[] =>
  [...new Map(entries.map((entry) => [keyOf(entry), entry])).values()].slice(-mostEntries)
