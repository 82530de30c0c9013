/*
 * Runs Agent Tavik's plugins inside a test engine with scripted model answers, and checks what is
 * kept of a session through a loss of state and a revert of files. `start` builds both, puts the
 * engine into the variable that the tests and the cleanup share, and hands back the `AgentTavik`.
 * A test has to call it first, since taint can't be looked up before the engine has started.
 */
import path from 'node:path'
import { Effect } from 'effect'
import { afterEach, expect, test, vi } from 'vitest'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import type { Answer } from '#test/peers/chat-model.ts'
import { forgetSessionState } from '../../base/session-state.ts'
import { AgentTavik } from './agent-tavik.ts'
import { placeholderGoal, readSymbolicLedger, symbolicLedgerPath } from './ledger.ts'

let engine: Awaited<ReturnType<typeof startTestEngine>>
afterEach(() => engine.close())

async function start(answers: readonly Answer[], ofChild: readonly Answer[] = []) {
  const tavik = new AgentTavik()
  const plugins = tavik.plugins({ paths: {} })
  let asked = 0
  engine = await startTestEngine({
    answers,
    // Parent and child ask the same model. A request whose second message opens like a subagent's
    // prompt takes the next answer of `ofChild`; for others this gives undefined.
    aside: ({ body }) =>
      body.messages[1].content.startsWith('You are a subagent spawned') ? ofChild[asked++] : undefined,
    plugin: (handle) => Effect.all(plugins.map(({ effect }) => effect(handle))).pipe(Effect.asVoid),
  })
  return tavik
}

test('what a subagent reads from outside taints the whole conversation, also after a restart', async () => {
  const spawn = { call: 'subagent', input: { agent: 'general', description: 'Look', prompt: 'What is new?' } }
  const search = { call: 'websearch', input: { query: 'news' } }
  const tavik = await start([[spawn], ['I wait.'], ['Nothing is new.']], [[search], ['Nothing.']])
  const { sessionID } = engine
  const before = await tavik.taintOf(sessionID)
  expect(before.sessionTainted).toBe(false)

  await engine.ask('Is there anything new?')
  await engine.event('session.execution.succeeded', 3)
  const childID = String((await engine.event('session.tool.success')).metadata.sessionID)
  // `toBe` asks for the very same object: parent and child must share one taint, not hold equal
  // copies.
  expect(await tavik.taintOf(childID)).toBe(before)
  // Plays the restart: with the kept state gone, the taint must come from the history, even when
  // the child is asked about first.
  forgetSessionState(sessionID)
  expect(await tavik.taintOf(childID)).toEqual({ sessionTainted: true, taintSources: ['websearch'] })
  expect(await tavik.taintOf(sessionID)).toBe(await tavik.taintOf(childID))
})

test('taking back files takes back what they have proven', async () => {
  const tavik = await start([['Done.']])
  const { folder, sessionID } = engine
  // `plugins` got no sessions path and resolves the root only when files are reverted, so setting
  // this now is early enough.
  vi.stubEnv('VX_SESSIONS_DIR', path.join(folder, 'sessions'))
  const session = { sessionsRoot: path.join(folder, 'sessions'), sessionID, cwd: folder, userSecurityConstraints: [] }
  const runtime = await tavik.runtimes.of({ ...session, initialPromptText: 'Build it.' })
  runtime.landmarkGuard.registerSubgoal('s', 'It builds', 'make')
  runtime.landmarkGuard.recordStepCheck('s', 0, 1)
  await engine.ask('Build it.')
  const [prompt] = await engine.transcript()
  const { revert } = engine.engine.sessions
  await Effect.runPromise(revert.stage({ sessionID, messageID: prompt!.id, files: true }))
  const file = symbolicLedgerPath(session.sessionsRoot, sessionID)
  await vi.waitFor(async () => {
    expect((await readSymbolicLedger(file))?.goalContract.verbatimPrompt).toBe(placeholderGoal)
  })
  vi.unstubAllEnvs()
  expect(runtime.landmarkGuard.getLandmarkCounts().lockedSubgoals).toBe(0)
})
