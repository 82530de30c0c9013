import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { Option, Schema } from 'effect'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import { safePathSegment } from '../../base/files/path-segment.ts'
import { truncateMiddle } from '../../harness/core/truncate-middle.ts'

const Constraint = Schema.Struct({
  /** Where it comes from: `user-prompt`, `INVARIANTS.md` or `interaction:<id>` for what a person has decided. */
  scopePath: Schema.String,
  rule: Schema.String,
})
const Invariant = Schema.Struct({ id: Schema.String, fact: Schema.String, witnessSeq: Schema.Finite })
const Hypothesis = Schema.Struct({
  id: Schema.String,
  claim: Schema.String,
  /** Something harmless to look at that would tell it from the others. */
  distinguishingProbe: Schema.optional(Schema.String),
})
const DeadEnd = Schema.Struct({
  approachSignature: Schema.String,
  counterexampleSummary: Schema.String,
  witnessSeq: Schema.Finite,
})
const Subgoal = Schema.Struct({
  id: Schema.String,
  title: Schema.String,
  verifyCommand: Schema.String,
  status: Schema.Literals(['pending', 'in_progress', 'verified_locked']),
  lockedAtSeq: Schema.optional(Schema.Finite),
})
const Ledger = Schema.Struct({
  goalContract: Schema.Struct({ verbatimPrompt: Schema.String, acceptanceChecks: Schema.Array(Schema.String) }),
  compactionImmuneConstraints: Schema.Array(Constraint),
  confirmedInvariants: Schema.Array(Invariant),
  activeHypotheses: Schema.Array(Hypothesis),
  falsifiedDeadEnds: Schema.Array(DeadEnd),
  subgoals: Schema.Array(Subgoal),
})

/** What Agent Tavik knows of a task: it outlasts compactions and restarts. */
export type TavikSymbolicStateLedger = typeof Ledger.Type
export type TavikConstraint = typeof Constraint.Type
export type TavikInvariant = typeof Invariant.Type
export type TavikHypothesis = typeof Hypothesis.Type
export type TavikDeadEnd = typeof DeadEnd.Type
export type TavikSubgoal = typeof Subgoal.Type

/** The goal of a session whose person hasn't said anything yet. */
export const placeholderGoal = '(interactive coding session)'

/** Begins the scope of a rule that a person has decided when asked. */
export const interactionScope = 'interaction:'

/** People paste whole logs, and the goal stands in every checkpoint. */
const longestGoal = 6000

/** A prompt as the ledger keeps it: of a long one the beginning and the end. */
export const goalText = (prompt: string): string => truncateMiddle(prompt.trim(), longestGoal)

export const seedSymbolicLedger = (
  verbatimPrompt: string,
  acceptanceChecks: readonly string[] = [],
): TavikSymbolicStateLedger => ({
  goalContract: { verbatimPrompt, acceptanceChecks },
  compactionImmuneConstraints: [],
  confirmedInvariants: [],
  activeHypotheses: [],
  falsifiedDeadEnds: [],
  subgoals: [],
})

export const symbolicLedgerPath = (sessionsRoot: string, sessionId: string): string =>
  path.join(sessionsRoot, safePathSegment(sessionId, 'default'), 'tavik-symbolic-ledger.json')

const decodeLedger = Schema.decodeUnknownOption(Schema.fromJsonString(Ledger))

/** By their files: ledgers that the disk hasn't taken. They count until it does. */
const unsaved = new Map<string, TavikSymbolicStateLedger>()

/** Null when there is none that can be read. */
export async function readSymbolicLedger(file: string): Promise<TavikSymbolicStateLedger | null> {
  const pending = unsaved.get(file)
  if (pending) return pending
  const text = await readFile(file, 'utf8').catch(() => '')
  return Option.getOrNull(decodeLedger(text))
}

async function writeSymbolicLedger(file: string, ledger: TavikSymbolicStateLedger): Promise<void> {
  try {
    await writeFileAtomic(file, `${JSON.stringify(ledger, null, 2)}\n`)
    unsaved.delete(file)
  } catch (error) {
    logNonFatalError('tavik', error, 'store-ledger')
    unsaved.set(file, ledger)
  }
}

/** The last change of each file that is under way. */
const changes = new Map<string, Promise<unknown>>()

/**
 * Makes a new ledger of the stored one and stores it. Changes of one file wait for each other, so that a step of the agent
 * and a decision of its person never undo one another.
 */
export function changeSymbolicLedger(
  file: string,
  change: (stored: TavikSymbolicStateLedger | null) => TavikSymbolicStateLedger | Promise<TavikSymbolicStateLedger>,
): Promise<TavikSymbolicStateLedger> {
  const changing = (changes.get(file) ?? Promise.resolve()).then(async () => {
    const ledger = await change(await readSymbolicLedger(file))
    await writeSymbolicLedger(file, ledger)
    return ledger
  })
  const settled = changing.catch(() => {}).finally(() => changes.get(file) === settled && changes.delete(file))
  changes.set(file, settled)
  return changing
}
