/*
 * Exercises the symbolic ledger on a real temporary folder: what a step's update writes, what a
 * fresh runtime reads back, and what happens when the file is changed, damaged or blocked.
 * startSession gives each test a live runtime plus helpers that reach the same file by other ways:
 * open reads it through new runtimes, and decide edits it without the live runtime knowing. Most
 * expectations therefore compare three things that must agree: the runtime in memory, the file,
 * and a reopened session.
 */
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { renewConstraints } from './constraints.ts'
import {
  changeSymbolicLedger,
  placeholderGoal,
  readSymbolicLedger,
  symbolicLedgerPath,
  type TavikConstraint,
} from './ledger.ts'
import { renderConversationCheckpoint } from './render-ledger.ts'
import { forgetProofs } from './reverted-work.ts'
import { TavikRuntimes } from './runtimes.ts'
import { updateSymbolicLedgerAfterStep } from './update-ledger.ts'

/**
 * The least that an update can be given; tests override only the fields they are about. Facts
 * about commands carry its seq of 1 as their witness.
 */
const nothingDone = { originalUserGoal: '', latestUserTurnText: '', trackedFiles: [], trackedCmds: [], seq: 1 }

/**
 * The folder is removed when the test finishes. An empty prompt leaves the goal open, so that a
 * test can supply it through originalUserGoal.
 */
async function startSession(initialPromptText = 'Paint the fence.') {
  const cwd = await mkdtemp(path.join(tmpdir(), 'vantrel-ledger-'))
  onTestFinished(() => rm(cwd, { recursive: true }))
  const sessionsRoot = path.join(cwd, 'sessions')
  const session = { sessionsRoot, cwd, sessionID: 'a/b c', initialPromptText, userSecurityConstraints: [] as string[] }
  const file = symbolicLedgerPath(sessionsRoot, session.sessionID)
  /** As after a restart of the program. */
  const open = () =>
    new TavikRuntimes(async () => ({ sessionTainted: false, taintSources: [] })).of({
      ...session,
      initialPromptText: 'Go on.',
    })
  // Replaces the whole list of constraints and drops all hypotheses straight in the file, so the
  // live runtime can learn of it only by reading the file again.
  const decide = (...rules: TavikConstraint[]) =>
    changeSymbolicLedger(file, (ledger) => ({ ...ledger!, compactionImmuneConstraints: rules, activeHypotheses: [] }))
  const runtimes = new TavikRuntimes(async () => ({ sessionTainted: false, taintSources: [] }))
  const runtime = await runtimes.of(session)
  // Spreads the session at the time of the call, so a test can change the session's fields between
  // updates; the given work wins over both other sources.
  const update = (work = {}) => updateSymbolicLedgerAfterStep(runtime, { ...session, ...nothingDone, ...work })
  return { cwd, session, file, runtimes, runtime, open, decide, update }
}

test('goal, rules, hypotheses, dead ends and reached subgoals outlast a restart', async () => {
  const { cwd, file, open, runtime, session, update } = await startSession()
  // Only the two list items become rules. The heading and the plain line are left out, and the
  // double space in the first rule is reduced to one.
  await writeFile(path.join(cwd, 'INVARIANTS.md'), '# Rules\n- Never  touch `dist`.\ntext\n* Use tabs.\n')
  runtime.hypothesisTracker.addHypothesis('h1', 'The paint is dry.', 'cat paint.txt')
  runtime.hypothesisTracker.addHypothesis('h2', 'The brush is lost.')
  runtime.hypothesisTracker.seedFalsifiedDeadEnd('shell:paint', 'no paint', 3)
  runtime.landmarkGuard.registerSubgoal('s1', 'It is white', 'test -f white')
  runtime.landmarkGuard.registerSubgoal('s2', 'It is dry', 'test -f dry')
  runtime.landmarkGuard.recordStepCheck('s1', 0, 4)
  const userSecurityConstraints = ['Only the front.']
  const ledger = await update({ userSecurityConstraints })
  // The slash and the space in the session's id are replaced, so the id makes one folder name and
  // no nested path.
  expect(path.basename(path.dirname(file))).toBe('a_b_c')
  // Nothing but the ledger may be left in the folder after a write.
  expect(await readdir(path.dirname(file))).toEqual([path.basename(file)])

  const again = await open()
  expect(again.ledger).toEqual(ledger)
  // The reopened session was started with 'Go on.', yet the stored goal wins over the new prompt.
  expect(again.ledger.goalContract.verbatimPrompt).toBe(session.initialPromptText)
  expect(again.ranDistinguishingProbeSinceHypotheses).toBe(false)
  expect(again.landmarkGuard.exportSubgoals()).toMatchObject([{ status: 'verified_locked' }, { status: 'pending' }])
  // The reason names the open subgoal instead of a missing check, so the earlier pass was restored
  // along with the lock on s1.
  expect(again.landmarkGuard.canExecuteIrreversibleEffect()).toEqual({
    allowed: false,
    reason: 'subgoal_unlocked:It is dry',
  })
  // The summary is trimmed, and the person's rule comes before those of INVARIANTS.md.
  expect(renderConversationCheckpoint(again.ledger, ' Half is done. ', 'subgoal_locked', 2)).toBe(
    `<conversation-checkpoint>

[Agent Tavik Epoch 2 Recompile — trigger=subgoal_locked]

<tavik_symbolic_state_ledger>

[GOAL CONTRACT]
Paint the fence.

[COMPACTION-IMMUNE CONSTRAINTS]
- (user-prompt) Only the front.
- (INVARIANTS.md) Never touch \`dist\`.
- (INVARIANTS.md) Use tabs.

[ACTIVE HYPOTHESES]
- [h1] The paint is dry. (probe: cat paint.txt)
- [h2] The brush is lost.

[FALSIFIED DEAD ENDS — DO NOT REPEAT]
- sig="shell:paint" @ seq 3: no paint

[MONOTONIC SUBGOALS]
- [verified_locked] s1: It is white (verify: \`test -f white\`)
- [pending] s2: It is dry (verify: \`test -f dry\`)

</tavik_symbolic_state_ledger>

Half is done.
</conversation-checkpoint>`,
  )
})

test('what a person decides comes from the file, begins an epoch once and is never crowded out', async () => {
  const { decide, open, runtime, update } = await startSession()
  runtime.hypothesisTracker.addHypothesis('h1', 'It is the cache.')
  // Twelve rules leave room under the limit of sixteen; the five decisions below push one of them
  // out, giving 11 + 5.
  await update({ userSecurityConstraints: Array.from({ length: 12 }, (_, index) => `Rule ${index}.`) })
  const decisions = (rule: string) =>
    Array.from({ length: 5 }, (_, index) => ({ scopePath: `interaction:${index}`, rule: `${rule} ${index}` }))
  await decide(...decisions('Yes'))
  const first = await update()
  expect(first.compactionImmuneConstraints).toHaveLength(16)
  expect(first.compactionImmuneConstraints.slice(-5)).toEqual(decisions('Yes'))
  // The live tracker still held h1, so an empty list shows that the file's version was taken over.
  expect(first.activeHypotheses).toEqual([])
  expect(runtime.pendingEpochBoundaryReason).toBe('subgoal_locked')

  // Cleared by hand to show that decisions which were already seen don't start a second epoch.
  runtime.pendingEpochBoundaryReason = null
  await update()
  expect(runtime.pendingEpochBoundaryReason).toBeNull()
  // Both changes to the file start together, and neither may overwrite the other: the last rule
  // and the new decisions must both be there after reopening.
  await Promise.all([decide(...decisions('No')), update()])
  expect((await open()).ledger.compactionImmuneConstraints.slice(-6)).toEqual([
    { scopePath: 'user-prompt', rule: 'Rule 11.' },
    ...decisions('No'),
  ])
})

test('beside any number of decisions the person’s newest rule stays, and of the folder’s only what has room', () => {
  const rule = (scopePath: string, text: string): TavikConstraint => ({ scopePath, rule: text })
  const decisions = Array.from({ length: 20 }, (_, index) => rule(`interaction:${index}`, 'Yes.'))
  const seeded = [rule('user-prompt', 'Old.'), rule('user-prompt', 'New.'), rule('INVARIANTS.md', 'Tabs.')]
  // Twenty decisions already exceed sixteen, yet none is dropped and the newest of the person's
  // rules is still kept in front, 21 in all.
  expect(renewConstraints(decisions, seeded)).toEqual([seeded[1], ...decisions])
  // Fourteen decisions leave two places. The person's rules take both, and the folder's rule gets
  // none.
  expect(renewConstraints(decisions.slice(0, 14), seeded)).toEqual([...seeded.slice(0, 2), ...decisions.slice(0, 14)])
})

test('the newest sixteen facts are kept, each at its first place', async () => {
  const { runtime, update } = await startSession('')
  const file = { relPath: 'a.ts', absPath: '/a.ts', edited: false, editCount: 0, existsAtLastTouch: true }
  const seen = { ...file, recencySeq: 2, diskHash: '0123456789abcdef', leftHash: '' }
  // Part 18 fails, so it can't become a fact. Of the nineteen that pass, an update keeps the last
  // four: 15, 16, 17 and 19.
  const commands = (epoch: number) =>
    Array.from({ length: 20 }, (_, index) => ({
      command: `make part-${index}`,
      exitOk: index !== 18,
      editEpoch: epoch,
      repoHash: '',
    }))
  await update({ originalUserGoal: ' Build it. ', trackedFiles: [seen], trackedCmds: commands(0) })
  expect(runtime.ledger.goalContract.verbatimPrompt).toBe('Build it.')
  // The same file comes again, now edited. Its fact is renewed with the new seq but stays ahead of
  // the commands, and the commands stay although this update names none. The hash is cut to twelve
  // characters.
  const { confirmedInvariants } = await update({ trackedFiles: [{ ...seen, edited: true, recencySeq: 5 }] })
  expect(confirmedInvariants.map(({ fact, witnessSeq }) => [fact, witnessSeq])).toEqual([
    ['edited a.ts (sha256=0123456789ab)', 5],
    ...[15, 16, 17, 19].map((part) => [`exit=0 \`make part-${part}\` @ editEpoch=0`, 1]),
  ])
  // Each epoch adds four facts: 1 + 4 × 4 makes 17, one too many. The oldest, about a.ts, falls
  // out, so the list now begins with part 15 of epoch 0.
  for (const epoch of [1, 2, 3]) await update({ trackedCmds: commands(epoch) })
  expect(runtime.ledger.confirmedInvariants).toHaveLength(16)
  expect(runtime.ledger.confirmedInvariants[0]?.id).toBe('cmd_ok:0:make part-15')
})

test('of a pasted log the ledger keeps what the person says of it', async () => {
  const { file, update } = await startSession('')
  // The log alone has 1.2 million characters, between one sentence at the start and one at the end
  // that must both survive.
  await update({ originalUserGoal: `Why does it stop?\n${'GET /\n'.repeat(200_000)}Mend it.` })
  const { goalContract } = (await readSymbolicLedger(file))!
  expect(goalContract.verbatimPrompt).toMatch(/^Why does it stop\?.*Mend it\.$/s)
  expect(goalContract.verbatimPrompt.length).toBeLessThan(10_000)
})

test('work that was taken back proves nothing any more', async () => {
  const { file, runtime, runtimes, session, update } = await startSession()
  runtime.landmarkGuard.registerSubgoal('s1', 'It builds', 'make')
  runtime.landmarkGuard.recordStepCheck('s1', 0, 4)
  session.userSecurityConstraints = ['Never change prices.txt.']
  await update({ trackedCmds: [{ command: 'make', exitOk: true, editEpoch: 1, repoHash: '' }] })
  expect(runtime.ledger.compactionImmuneConstraints).toHaveLength(1)
  // Must reach both the file and the runtime that is already open, or the next update could write
  // the old proofs back; the two expectations below look at each.
  await forgetProofs(runtimes, session.sessionsRoot, session.sessionID)
  expect(await readSymbolicLedger(file)).toMatchObject({
    goalContract: { verbatimPrompt: placeholderGoal },
    confirmedInvariants: [],
    compactionImmuneConstraints: [],
    subgoals: [{ status: 'pending' }],
  })
  expect(runtime.landmarkGuard.getLandmarkCounts()).toMatchObject({ hasReversiblePass: false, lockedSubgoals: 0 })
})

test('a damaged file counts as none, and one that can’t be written loses nothing', async () => {
  const { file, runtime, update } = await startSession()
  // This is valid JSON, but its subgoal doesn't have the shape of one; parsing alone wouldn't
  // catch that.
  await writeFile(file, '{"subgoals": [{ "status": "done" }]}')
  expect(await readSymbolicLedger(file)).toBeNull()

  const folder = path.dirname(file)
  await rm(folder, { recursive: true })
  // A plain file now stands where the folder belongs, so the ledger can be neither written nor
  // read there.
  await writeFile(folder, 'in the way')
  runtime.hypothesisTracker.addHypothesis('h1', 'The disk is full.')
  await update()
  // The second update finds no file to read. It must not take that for an empty ledger and drop
  // the hypothesis.
  expect((await update()).activeHypotheses).toHaveLength(1)
  await rm(folder)
  // With the way clear, the next update makes the folder again and writes what had been held in
  // memory.
  await update()
  expect((await readSymbolicLedger(file))?.activeHypotheses).toHaveLength(1)
})
