/*
 * Checks the sidecar functions through their results, mostly as tables of cases laid over a shared
 * base object. The supervisor, brief, routing and promotion tests work on plain values. The
 * findings test needs real files, and the last test runs the coordinator on a database in a
 * temporary folder, which it opens a second time to see what was kept.
 */
import { createHash } from 'node:crypto'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { SidecarCoordinator } from './coordinator.ts'
import { evaluateSemanticFaithCheck } from './faith-check.ts'
import { buildGroundedFindingsDigest } from './findings-digest.ts'
import { goalKeywords, goalMentionsTarget } from './goal-words.ts'
import { evaluateSidecarPromotionGates, type PromotionCandidate } from './promotion.ts'
import { buildFrontierRescueBrief } from './rescue-brief.ts'
import { routeSidecarTier } from './routing.ts'
import { superviseTrajectory } from './trajectory.ts'

/**
 * Has to be called while a test runs, because the removal is tied to the end of that test.
 */
async function makeFolder(): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-sidecars-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  return folder
}

test('a goal is known by its words and files', () => {
  // The and under are common words and Fix is also too short. The full stop at the end goes, but
  // the one inside src/main.ts stays.
  expect([...goalKeywords('Fix the parser under src/main.ts.')]).toEqual(['parser', 'src/main.ts'])
  expect(goalMentionsTarget('Paint Panel.tsx', 'cat src/panel.tsx')).toBe(true)
  expect(goalMentionsTarget('Paint Panel.tsx', 'src/other.ts')).toBe(false)
  // A blank target matches nothing, whatever the goal.
  expect(goalMentionsTarget('Paint it', ' ')).toBe(false)
})

/**
 * Reads that neither edit nor match the goal, unless more says otherwise.
 */
const steps = (targets: readonly string[], more = {}) =>
  targets.map((target, index) => ({
    step: index + 1,
    tool: 'read',
    target,
    isMutation: false,
    matchesGoal: false,
    ...more,
  }))
/**
 * Six steps fill the supervisor's window, and one target among them makes five repeats.
 */
const same = Array.from({ length: 6 }, () => 'src/parser.ts')
/**
 * The goal yields the word parser, so reads of src/parser.ts don't count as astray although
 * matchesGoal is false.
 */
const work = { immutableUserGoal: 'Mend the parser', stepNumber: 10, editEpoch: 0, distinctFilesViewed: 1 }

// The third case has an edit, which takes away the reward for ready_to_edit and lets the five
// repeats win. In the last, none of the six targets holds a word of the goal: -1.1 + 4.5 for
// straying + 0.7 for six files gives scope_creep 4.1.
test.each([
  ['ready_to_edit', { targetFoundAtStep: 7, recentSteps: steps(same) }],
  [
    'on_track',
    { targetFoundAtStep: null, recentSteps: steps(['src/parser.ts', 'b'], { isMutation: true }), editEpoch: 1 },
  ],
  ['semantic_loop', { targetFoundAtStep: null, recentSteps: steps(same), editEpoch: 1 }],
  [
    'scope_creep',
    { targetFoundAtStep: null, recentSteps: steps(['a', 'b', 'c', 'd', 'e', 'f']), distinctFilesViewed: 6 },
  ],
])('%s', (label, changes) => {
  const { probabilities, tailCueIfActive, topLabel } = superviseTrajectory({ ...work, ...changes })
  const sum = Object.values(probabilities).reduce((total, chance) => total + chance, 0)
  // Five chances rounded to four places can be off by 0.00025 in total, so the sum is compared
  // with some slack. Only on_track comes without a cue.
  expect([topLabel, tailCueIfActive === null, Math.abs(sum - 1) < 0.001]).toEqual([label, label === 'on_track', true])
})

test('a brief for a larger model keeps to its size', () => {
  // The goal is longer than its limit of 1800, and the blank diff has to turn into the
  // placeholder.
  const stalled = {
    immutableUserGoal: 'x'.repeat(3000),
    verifiedMemTraceCitations: [],
    gitDiffStat: ' ',
    blockerSummary: 'Stuck.',
  }
  const { brief, estimatedTokens } = buildFrontierRescueBrief(stalled)
  expect(brief).toContain('Verified MemTrace Files: (none)\n\nGit Diff Summary:\n(clean working tree)')
  // The text is plain ASCII, so characters and bytes are the same number.
  expect(estimatedTokens).toBe(Math.ceil(brief.length / 4))
  // A budget of 100 is raised to the least, 256 tokens or 1024 bytes, and the cut text must still
  // end with its tag.
  const short = buildFrontierRescueBrief({ ...stalled, maxTokens: 100 }).brief
  expect(short.length).toBeLessThanOrEqual(1024)
  expect(short).toMatch(/\n\.\.\.<\/frontier_rescue_brief>$/)
})

test('findings about files that don’t exist are dropped', async () => {
  const cwd = await makeFolder()
  await writeFile(path.join(cwd, 'a.ts'), 'a')
  // Only a.ts exists inside the folder. The others lead out of it, are absolute or are missing,
  // and the next edit names a missing file as well.
  const draft = {
    verifiedFindings: ['a.ts', '../outside.txt', '/etc/hostname', 'gone.ts'].map((file) => ({
      path: file,
      note: ' seen ',
    })),
    discardedPaths: ['b.ts'],
    nextConcreteEdit: { path: 'new.ts', summary: 'Add it.' },
  }
  const digest = await buildGroundedFindingsDigest({ cwd, immutableUserGoal: 'Mend it.', draft })
  const sha256 = createHash('sha256').update('a').digest('hex')
  // The missing new.ts is listed as dropped and takes the whole next edit with it. The discarded
  // b.ts doesn't exist either, but isn't listed.
  expect(digest).toMatchObject({
    verifiedFindings: [{ path: 'a.ts', note: 'seen', sha256 }],
    droppedHallucinatedPaths: ['../outside.txt', '/etc/hostname', 'gone.ts', 'new.ts'],
    nextConcreteEdit: null,
  })
  expect(digest.formattedSection.split('\n').at(-1)).toBe(`- a.ts [${sha256.slice(0, 12)}]: seen`)
})

/**
 * An agent that says it is done after editing one file that isn't part of any UI.
 */
const claimed = { editedRelPaths: ['src/a.ts'], draftReply: 'Fixed the bug.', priorSemanticRetries: 0 }

// After one retry the status stays partial_goal_completion but no correction follows, so the agent
// isn't sent back again. A reply that asks a question counts as aligned although panel.tsx wasn't
// edited. A correction from the first layer is passed on with a status of its own.
test.each([
  ['Mend the bug', {}, 'aligned', null],
  ['Mend panel.tsx', {}, 'partial_goal_completion', 'explicit target file(s) not edited (panel.tsx)'],
  ['Mend panel.tsx', { priorSemanticRetries: 1 }, 'partial_goal_completion', null],
  ['Mend panel.tsx', { draftReply: 'Which one?' }, 'aligned', null],
  ['Add a button', {}, 'partial_goal_completion', 'only touched non-UI/schema files'],
  ['Add a button', { editedRelPaths: ['src/ui/a.ts'] }, 'aligned', null],
  ['Mend the bug', { layer1DeterministicCorrection: 'No test ran.' }, 'layer1_enforced', 'No test ran.'],
])('%s %j: %s', (immutableUserGoal, changes, status, correction) => {
  const checked = evaluateSemanticFaithCheck({
    ...claimed,
    immutableUserGoal,
    layer1DeterministicCorrection: null,
    ...changes,
  })
  expect(checked).toMatchObject({ status, shouldTriggerSelfCheck: correction !== null })
  expect(checked.correctionPrompt ?? '').toContain(correction ?? '')
})

test('a prompt goes where it is most likely to succeed for its price', () => {
  // The difficulty is 0.475, which gives cloud_neon a utility of 0.9057 against 0.7128 for
  // local_zuzurav. Offline, the first falls away.
  const prompt = {
    promptTokens: 400,
    estimatedFilesToTouch: 1,
    isAuxiliarySystemOneTask: false,
    requiresMultiRepoOrDeepRefactor: false,
    offlineLocalOnlyMode: false,
    localBrevletHealthy: false,
    localZuzuravHealthy: true,
  }
  expect(routeSidecarTier(prompt).reason).toMatch(/^max_expected_utility:cloud_neon\(0\.\d{4}\)$/)
  expect(routeSidecarTier({ ...prompt, offlineLocalOnlyMode: true }).reason).toBe(
    'offline_local_only_consent:local_zuzurav',
  )
  // As a small job without files the difficulty is only 0.025, and local_brevlet wins with 0.9141
  // against 0.7741.
  const small = { ...prompt, estimatedFilesToTouch: 0, isAuxiliarySystemOneTask: true, localBrevletHealthy: true }
  expect(routeSidecarTier({ ...small, offlineLocalOnlyMode: true }).chosenTier).toBe('local_brevlet')
})

/**
 * Passes every gate. The two optional fields are left out, so their defaults are tried too.
 */
const candidate: PromotionCandidate = {
  role: 'trajectory_supervisor',
  candidateDigest: 'c',
  ssmStateBits: 32,
  retainedTaskRegressions: 0,
  residentMemoryMiB: 500,
  budgetMemoryMiB: 600,
  taskMetricGainSigma: 3,
  candidateLogLoss: 0.1,
  baselineLogLoss: 0.2,
  confidentErrorRate: 0,
  maxConfidentErrorRate: 0.1,
  replayDeterminismRate: 1,
  stepLatencyMs: 20,
  wallClockSpeedup: 1.5,
  hasPostTrainedHead: true,
  fallbackPreserved: true,
}

// The case with two failures shows that the first gate gives the status while both are named. A
// gain of 2 and a speedup of 1 sit exactly on bounds that must be exceeded.
test.each([
  [{}, 'ok', []],
  [{ schemaValidityRate: 2 }, 'shape', ['shape']],
  [{ ssmStateBits: 16 }, 'narrow_ssm_state_refused', ['ssm_fp32_state']],
  [{ hasPostTrainedHead: false }, 'base_model_chat_refused', ['post_trained_head']],
  [{ taskMetricGainSigma: 2, candidateLogLoss: 0.3 }, 'decision_gate_failed', ['decision-v1', 'probability-v2']],
  [{ wallClockSpeedup: 1 }, 'latency_or_memory_exceeded', ['ch76-ch284-breakeven']],
])('a candidate with %j', (changes, status, failedGates) => {
  const result = evaluateSidecarPromotionGates({ ...candidate, ...changes })
  expect(result).toMatchObject({ promoted: status === 'ok', status, failedGates })
})

test('what was observed is kept, and only a promoted role acts', async () => {
  const file = path.join(await makeFolder(), 'engine.db')
  // Both coordinators open the same file, so what the later one finds must have come from disk.
  const open = () => new SidecarCoordinator({ maxObservations: 10, databasePath: () => file })
  const sidecars = open()
  const role = 'trajectory_supervisor'
  const seen = (sessionId: string, stepOrTurn: number) =>
    ({ sessionId, role, mode: 'shadow', stepOrTurn, summary: 'fine', prediction: { sure: true } }) as const
  // 34 observations go in, and steps 3 to 33 of the first session remain in memory. That fits the
  // last 32 being kept across sessions, although only 10 were asked for.
  for (let step = 1; step <= 33; step++) sidecars.recordObservation(seen('a', step))
  sidecars.recordObservation(seen('b', 1))
  expect(sidecars.listObservations('a').map(({ stepOrTurn }) => stepOrTurn)).toEqual(
    Array.from({ length: 31 }, (_, index) => index + 3),
  )
  // The count is that of the 31 still in memory, while the table holds 33.
  expect(sidecars.joinSessionOutcome('a', 'success')).toBe(31)
  expect(sidecars.getRoleEffectiveMode(role)).toBe('shadow')
  sidecars.tryPromoteRoleToActive(candidate)
  expect([sidecars.getPromotedRoles(), sidecars.getRoleEffectiveMode(role)]).toEqual([[role], 'active'])
  sidecars.close()

  const later = open()
  expect(later.listPersistedObservations('a')).toHaveLength(33)
  // The time isn't part of what was handed in; the coordinator adds it.
  expect(later.listPersistedObservations('b')).toEqual([{ ...seen('b', 1), recordedAtMs: expect.any(Number) }])
  // This coordinator has recorded nothing itself, so the 1 comes from the table.
  expect(later.joinSessionOutcome('b', 'partial')).toBe(1)
  expect(later.listPersistedObservations('b')[0]?.joinedOutcome).toBe('partial')
  later.close()

  // When off, nothing is recorded, and even a candidate that passes doesn't switch the role on.
  const off = new SidecarCoordinator({ initialMode: 'off', databasePath: () => file })
  off.recordObservation(seen('c', 1))
  off.tryPromoteRoleToActive(candidate)
  expect([off.listObservations(), off.getRoleEffectiveMode(role)]).toEqual([[], 'off'])
  // A folder can't be opened as a database. The observation must still be listed, so a broken
  // store doesn't stop the recording.
  const broken = new SidecarCoordinator({ databasePath: () => path.dirname(file) })
  broken.recordObservation(seen('d', 1))
  expect(broken.listPersistedObservations()).toHaveLength(1)
})
