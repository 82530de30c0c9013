/*
 * Runs the harness's tools end to end with scripted model answers, while the neighbours behind
 * them are mostly replaced by small fakes. Each test lists the turns of the model, sends a prompt,
 * and checks the tool results as well as what the fakes were given. Where a person has to decide,
 * the test waits for `permission.asked`, replies, and only then waits for the end. `startTavik`
 * supplies the shared fake for the ledger and delegate tests.
 */
import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { AgentTavik } from '../../tavik/core/agent-tavik.ts'
import type { SymbolicLedgerRuntime } from '../../tavik/core/runtimes.ts'
import { pdf as pdfOf } from '../../tools/pdf/pdf.fixture.ts'
import { pdfReader } from '../../tools/pdf/read-pdf.ts'
import { startLocalHarness, startTestHarness } from '../harness.fixture.ts'
import type { DelegateOrchestrator, WorkspaceIndex } from '../neighbours.ts'

/**
 * One turn of the model with a single tool call. A turn that is only text, such as `['Done.']`,
 * ends the script.
 */
const call = (tool: string, input: object) => [{ call: tool, input }]

test('a PDF outside the folder is read only with permission', async () => {
  // Collects what reaches the reader, so a path that got through in spite of the rejection would
  // show up here.
  const asked: object[] = []
  const pdf = {
    async read(input: object) {
      asked.push(input)
      return { content: 'Text.' }
    },
    summarize: async () => '',
  }
  // The first path lies outside the session's folder; the second is relative and so belongs to it.
  const answers = [call('read_pdf', { path: '/etc/a.pdf' }), call('read_pdf', { path: 'b.pdf' }), ['Done.']]
  const { engine, event, folder, prompt, results, sessionID, wait } = await startTestHarness({
    neighbours: { pdf },
    host: { asksBeforeActions: () => true },
    answers,
  })
  // `prompt` and not `ask`, because the run stops for the permission and the test has to reply in
  // between.
  await prompt('Read.')
  const { id, action } = await event('permission.asked')
  expect(action).toBe('external_directory')
  await Effect.runPromise(engine.permission.reply({ sessionID, requestID: id, decision: 'reject' }))
  await wait()
  // The rejection is the result of the first call only; the run goes on and the second call is
  // answered.
  expect(await results()).toEqual(['The user rejected this action.', 'Text.'])
  // The relative path arrives joined to the folder.
  expect(asked).toEqual([{ path: path.join(folder, 'b.pdf') }])
})

test('Agent Tavik reads a long PDF as text, and each of its pages to the end', async () => {
  const lines = `(${'A long line. '.repeat(6)}) Tj 0 -9 Td `.repeat(50)
  const pages = Array.from({ length: 50 }, () => `BT /F1 9 Tf 9 700 Td ${lines} (The end) Tj ET`)
  const { ask, folder, sent } = await startLocalHarness({
    neighbours: { pdf: pdfReader },
    host: { getActiveProviderAndContext: () => ({ providerID: 'agent-tavik', contextTokens: 32_768 }) },
    answers: [call('read', { path: 'a.pdf' }), call('read_pdf', { path: 'a.pdf', pages: '1-50' }), ['Read.']],
  })
  await writeFile(path.join(folder, 'a.pdf'), pdfOf(pages))
  await ask('Read a.pdf.')
  // The first request holds no tool result yet; in the later ones the last message is the newest
  // result.
  for (const request of sent().slice(1)) {
    const { content } = request.at(-1)
    // If the note about the pages is missing, `last` is undefined and `Number(last)` is NaN, so
    // the next check fails instead of passing unnoticed.
    const [, last] = /\(pages 1-(\d+) of 50/.exec(content) ?? []
    // The marker stands at the end of each page. With `pages 1-12 of 50` it must occur 12 times,
    // which shows that no page was cut, and the hint must go on with page 13.
    expect(content.match(/The end/g)).toHaveLength(Number(last))
    expect(content).toContain(`Pass \`pages: "${Number(last) + 1}-`)
    expect(content).not.toMatch(/Cannot read|left out/)
  }
})

test('a map has as many landmarks as were asked for, within bounds', async () => {
  const wishes: unknown[] = []
  const index = { workspaceRoot: '', fileCount: 0, dirCount: 0, elapsedMs: 0, merkleRoot: '', simhash256: '' }
  const workspaceIndex: WorkspaceIndex = {
    captureLandmarkSection: async () => '',
    // Gives 200 landmarks whatever is asked, so the numbers in the results can only come from the
    // tool's own limit.
    buildWorkspaceIndex: async (_folder, { maxLandmarks } = {}) => {
      wishes.push(maxLandmarks)
      return { ...index, mode: 'cold', landmarks: Array(200).fill('a') }
    },
  }
  const answers = [call('workspace_map', { maxLandmarks: 500 }), call('workspace_map', {}), ['Done.']]
  const { ask, results } = await startTestHarness({ neighbours: { workspaceIndex }, answers })
  await ask('Where?')
  // A wish for 500 is lowered to 100 before it reaches the index, while a missing one is passed on
  // as undefined.
  expect(wishes).toEqual([100, undefined])
  // The answer itself is cut as well: to 100 for the large wish and to 40 without one.
  expect((await results()).map((text) => JSON.parse(text).landmarks.length)).toEqual([100, 40])
})

/** As much of Agent Tavik's core as these tools ask. */
function startTavik() {
  const deadEnds: string[] = []
  const hypotheses: string[] = []
  // Starts tainted and with the probe flag set, so that a test can see a proposal turn the flag
  // off.
  const runtime = {
    sessionTainted: true,
    ranDistinguishingProbeSinceHypotheses: true,
    hypothesisTracker: {
      addHypothesis: (id: string) => hypotheses.push(id),
      getActiveHypothesisCount: () => hypotheses.length,
      exportSnapshot: () => ({ falsifiedDeadEnds: deadEnds }),
      getPredictionCalibrationPct: () => 100,
      getPredictionCounts: () => ({ total: 0, matched: 0 }),
      // Signature and summary are joined into one text, which the delegate test compares.
      seedFalsifiedDeadEnd: (signature: string, summary: string) => deadEnds.push(`${signature}: ${summary}`),
    },
  }
  // The casts below hide that this is only a part of the real type; a tool that uses more of it
  // needs the fake extended.
  const tavik = {
    runtimes: { of: async () => runtime as unknown as SymbolicLedgerRuntime, peek: () => undefined },
    classifyToolAuthority: () => ({ taintSource: null }),
    updateSymbolicLedgerAfterStep: async () => ({ subgoals: [] }),
    approachSignatureForToolCall: () => 'same way',
    taintOf: async () => ({ sessionTainted: true, taintSources: ['webfetch'] }),
  }
  return { runtime, deadEnds, tavik: tavik as unknown as AgentTavik }
}

test('an agent notes what it believes, and allows itself nothing', async () => {
  const { runtime, tavik } = startTavik()
  const ledger = (input: object) => call('tavik_ledger', input)
  const answers = [
    ledger({ action: 'propose_hypothesis', id: 'a' }),
    ledger({ action: 'propose_hypothesis', id: 'a', claim: 'A.' }),
    ledger({ action: 'propose_hypothesis', id: 'b', claim: 'B.' }),
    ledger({ action: 'approve_tainted_once' }),
    ['Done.'],
  ]
  const { ask, results } = await startTestHarness({ neighbours: { tavik }, answers })
  await ask('Go.')
  // The third result is the second proposal. It counts two hypotheses, `a` and `b`, so the call
  // without a claim added none.
  const [missing, , second, approval] = await results()
  expect(missing).toBe('Error: `claim` is required for `propose_hypothesis`.')
  expect(JSON.parse(second ?? '')).toMatchObject({ activeHypotheses: 2, sessionTainted: true })
  expect(runtime.ranDistinguishingProbeSinceHypotheses).toBe(false)
  // The model's own approval changes nothing: it is only told that the person decides when the
  // call is made.
  expect(approval).toBe('Make the call; the person is asked then.')
})

test('a delegate works once the person agrees, and what failed is not tried again', async () => {
  const { deadEnds, tavik } = startTavik()
  const receipt = {
    handle: 'sub-01',
    target: 'claude',
    subagentId: 'c1',
    costUsd: 0.5,
    changedFiles: ['a', 'b'],
    patchLandingStatus: 'kept_worktree_verify_failed',
    localVerifyExitCode: 1,
    worktreePath: '/copy',
    classEDiffReceiptSha256: null,
  }
  const requests: object[] = []
  const orchestrator: DelegateOrchestrator = {
    async delegate(request) {
      requests.push(request)
      // `file` is declared further down, which works because this runs only after the prompt. The
      // order matters: the files are announced before the write and noted after it, or the undo at
      // the end would have nothing to go back to.
      const noteChanges = await request.keepFiles([file])
      await writeFile(file, 'painted')
      await noteChanges()
      const texts = { summaryText: ' Done. ', unifiedDiffPreview: '+a', verifyOutput: '1 failed' }
      return { ok: false, ...texts, receipt }
    },
  }
  const neighbours = { tavik, delegates: () => orchestrator, enabledDelegates: () => ['claude'] }
  const task = { target: 'claude', description: 'Paint', prompt: 'Paint the fence.' }
  const { engine, event, folder, prompt, results, sessionID, transcript, wait } = await startTestHarness({
    neighbours,
    answers: [call('delegate_agent', task), ['Done.']],
  })
  const file = path.join(folder, 'fence')
  await writeFile(file, 'old')
  await prompt('Go.')
  const { id, reasons, resources } = await event('permission.asked')
  // The question shows the task's description as its resource, and as its reason the outside text
  // that the fake's `taintOf` reports.
  expect([...resources, ...reasons]).toEqual(['Paint', expect.stringContaining('read text from outside')])
  await Effect.runPromise(engine.permission.reply({ sessionID, requestID: id, decision: 'once' }))
  await wait()
  // The model gave no mode, so `worktree_patch` is the default of the tool.
  expect(requests).toMatchObject([{ ...task, mode: 'worktree_patch', taintState: 'tainted', userApprovedAsk: true }])
  // The receipt's hash is null and leaves no line, the exit code 1 has one, and the summary has
  // lost its blanks.
  expect(await results()).toEqual([
    `<delegation_result handle="sub-01" target="claude" status="failed" landing="kept_worktree_verify_failed">
subagent_id: c1
cost_usd: $0.50
changed_files: a, b
local_verify_exit_code: 1
preserved_worktree: /copy

Done.

[Verified Diff Preview]
+a
</delegation_result>`,
  ])
  // Made of the fake's fixed signature and the verification output, and recorded exactly once.
  expect(deadEnds).toEqual(['same way: 1 failed'])

  // "Undo" also takes back what has landed.
  const messageID = (await transcript()).find(({ type }) => type === 'user')!.id
  await Effect.runPromise(engine.sessions.revert.stage({ sessionID, messageID, files: true }))
  // The delegate had written `painted`, so the old text shows that its change was recorded as part
  // of the session.
  expect(await readFile(file, 'utf8')).toBe('old')
})
