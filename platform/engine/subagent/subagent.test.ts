/*
 * Runs subagents and background shells in a real engine with a scripted model, and checks what the
 * parent session learns of their end. The order of things is forced with promises that hold an
 * answer back, and with waits for the nth event of a type. These counts run over all sessions of
 * the engine, parent and children together, so an added run or tool call shifts them.
 */
import { mkdtemp, readdir, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import type { Answer } from '#test/peers/chat-model.ts'
import type { PluginHandle } from '../contract/plugin.ts'
import { openStore } from '../store/store.ts'
import { startTestEngine } from '../test-engine.ts'

/**
 * Set anew by each test and closed after it. A test that starts no engine would close the previous
 * one a second time.
 */
let engine: Awaited<ReturnType<typeof startTestEngine>>
afterEach(() => engine.close())

/**
 * Starts an engine with two scripts: `answers` for the test's own session, `ofChild` for its
 * subagents.
 */
const start = async (
  answers: readonly Answer[],
  ofChild: readonly Answer[],
  options: Pick<Parameters<typeof startTestEngine>[0], 'database' | 'model' | 'plugin'> = {},
) => {
  // One counter for all subagents, however deep: they take their answers in the order in which
  // they ask.
  let asked = 0
  engine = await startTestEngine({
    answers,
    ...options,
    aside: ({ body }) => {
      // A subagent is known by how its first message after the system prompt begins. If that
      // wording changes, its requests get the parent's answers.
      const isChild = body.messages[1].content.startsWith('You are a subagent spawned by another session.\n')
      return isChild ? ofChild[asked++] : undefined
    },
  })
}
const spawn = { call: 'subagent', input: { agent: 'general', description: 'Count files', prompt: 'How many?' } }
const { runPromise } = Effect

test('a subagent wakes its parent with its answer, and starts only after the call that started it has ended', async () => {
  const parentIsIdle = Promise.withResolvers<void>()
  // The child stops in the middle of its answer until the parent is idle, so its end has to wake
  // the parent and can't just join a running turn.
  const ofChild = [['Let me see. ', { until: parentIsIdle.promise }, '3 files.']]
  await start([[spawn], ['I wait.'], ['There are 3.']], ofChild)
  await engine.ask('How many files?')
  parentIsIdle.resolve()
  // The three runs are the parent's first, the child's, and the parent's second, which the result
  // has set off.
  await engine.event('session.execution.succeeded', 3)

  const { metadata } = await engine.event('session.tool.success')
  const childID = String(metadata.sessionID)
  const place = (type: string, sessionID: string) =>
    engine.events.findIndex(
      (event) => event.type === type && 'sessionID' in event.data && event.data.sessionID === sessionID,
    )
  // Events are compared by their place in the list, as both have happened by now.
  expect(place('session.execution.started', childID)).toBeGreaterThan(place('session.tool.success', engine.sessionID))
  expect(engine.model.requests[2]!.body.messages.at(-1).content).toBe(
    `<background-result kind="subagent" id="${childID}" status="completed" description="Count files">
Let me see. 3 files.
</background-result>`,
  )
  expect(await runPromise(engine.engine.experimental.job.list({ sessionID: engine.sessionID }))).toMatchObject([
    { id: childID, kind: 'subagent', status: 'completed', agent: 'general', description: 'Count files' },
  ])
})

test('a running parent reads of the end within the same run; it is told once, whatever happened on the way', async () => {
  const steered = Promise.withResolvers<void>()
  const ended = Promise.withResolvers<void>()
  // Breaks off the child's first answer with an error in the stream, once the child has been given
  // a second prompt. The child must go on with its next answer and not report a failure.
  const cutOff = { chunk: { error: { message: 'steer_preempted_idle_sample' } } }
  await start(
    [[spawn], [{ until: ended.promise }, 'I go on.'], ['There are 4.']],
    [['I count', { until: steered.promise }, cutOff], ['4 with the hidden one.']],
  )
  await engine.prompt('How many files?')
  const { sessionID } = await engine.event('session.created', 2)
  // The parent's second request is open and held by `ended`, so the parent is still running when
  // the child comes to its end.
  await engine.model.request(2)
  await expect.poll(() => engine.events.filter(({ type }) => type === 'session.text.delta')).toHaveLength(1)
  await runPromise(engine.engine.sessions.prompt({ sessionID, text: 'Also hidden ones.' }))
  steered.resolve()
  await runPromise(engine.engine.sessions.wait({ sessionID }))
  ended.resolve()
  await engine.wait()

  const results = (await engine.transcript()).filter(({ type }) => type === 'synthetic')
  expect(results).toMatchObject([{ text: expect.stringContaining('\n4 with the hidden one.\n') }])
  // A single idle message means a single run: the result was read within it and started no other.
  expect((await engine.transcript()).filter(({ type }) => type === 'idle')).toHaveLength(1)
})

test('a plugin moves a subagent to another folder before it begins', async () => {
  // The real path, because the temporary folder may lie behind a symbolic link and `pwd` is
  // compared with it literally.
  const worktree = await realpath(await mkdtemp(join(tmpdir(), 'worktree-')))
  const look = { call: 'shell', input: { command: 'pwd' } }
  // The hook runs when the parent's call is done but the child has not begun, which leaves time
  // for the move.
  const plugin = ({ session, tool }: PluginHandle) =>
    tool.hook('execute.after', ({ result, tool }) => {
      if (tool !== 'subagent') return
      return session.move({ sessionID: String(result?.metadata?.sessionID), location: { directory: worktree } })
    })
  await start([[spawn], ['I wait.'], ['Thanks.']], [[look], ['Done.']], { plugin })
  await engine.ask('Let it look')
  // The first success is the parent's call of the subagent, the second is `pwd` in the child.
  expect(await engine.event('session.tool.success', 2)).toMatchObject({ content: [{ text: worktree }] })
  await engine.event('session.execution.succeeded', 3)
  await rm(worktree, { recursive: true })
})

// `ends` is how many runs have succeeded once the child is done. At work, the parent's run is
// interrupted and only the child's counts, so 1. At rest, the parent's first run has succeeded
// before it, so 2.
test.each([
  { state: 'at work', answer: ['I look, ', { until: new Promise(() => {}) }], ends: 1 },
  { state: 'at rest', answer: ['I wait.'], ends: 2 },
])('an agent that was stopped $state reads of the end when it is spoken to again', async ({ answer, ends }) => {
  const parentRests = Promise.withResolvers<void>()
  await start([[spawn], answer, ['3, it says.']], [[{ until: parentRests.promise }, '3 files.']])
  await engine.prompt('How many files?')
  // The first text is the parent's, since the child is held until `parentRests`.
  await engine.event('session.text.delta')
  if (ends === 2) await engine.wait()
  await engine.interrupt()
  parentRests.resolve()
  await engine.event('session.execution.succeeded', ends)
  // Nothing runs although the child has just ended, so the parent was not woken.
  expect(await runPromise(engine.engine.sessions.active())).toEqual({})

  await engine.ask('And?')
  // The result comes right before the new prompt, in the same request.
  const told = engine.model.requests.at(-1)!.body.messages.slice(-2)
  expect(told).toMatchObject([{ content: expect.stringContaining('3 files.') }, { content: 'And?' }])
})

test('"Put back" sets no agent to work that was stopped: it reads of the end when it is spoken to again', async () => {
  // The shell runs until the test creates the file `go`, so the test decides when the job ends.
  const wait = 'until [ -e go ]; do sleep 0.05; done'
  const stopsHere = { until: new Promise(() => {}) }
  const answers = [['Hello.'], [{ call: 'shell', input: { command: wait, background: true } }], ['I w', stopsHere]]
  engine = await startTestEngine({ answers: [...answers, ['It has ended.']] })
  const { sessionID } = engine
  const { revert } = engine.engine.sessions
  await engine.ask('Hello')
  await engine.prompt('Begin')
  await engine.event('session.text.delta', 2)
  await engine.interrupt()
  const messageID = (await engine.transcript()).findLast(({ type }) => type === 'user')!.id
  // Takes back the turn that began with "Begin", the last message of the user. The shell is left
  // running and ends only while the turn is taken back.
  await runPromise(revert.stage({ sessionID, messageID, files: true }))
  await writeFile(join(engine.folder, 'go'), '')
  const hasEnded = () => engine.events.some(({ data }) => 'info' in data && data.info.status === 'completed')
  await expect.poll(hasEnded).toBe(true)
  await runPromise(revert.undo({ sessionID }))
  // The report shows up once the turn is put back. Had it woken the session, the session would be
  // active below or the last answer would be used up.
  await expect.poll(async () => JSON.stringify(await engine.transcript())).toContain('background-result')
  expect(await runPromise(engine.engine.sessions.active())).toEqual({})
  await engine.ask('And?')
})

test('a subagent comes to its end also with an answer that is too long for the database', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'subagent-test-'))
  // The context is made large enough for the parent to be sent the whole answer.
  const model = { limit: { context: 1_000_000, output: 8192 } }
  const answers = [[spawn], ['I wait.'], ['Thanks.']]
  // The database is a real file here, because a long answer is kept in a file of its own.
  await start(answers, [['x'.repeat(120_000)]], { database: join(folder, 'engine.db'), model })
  await engine.ask('List them')
  const { metadata } = await engine.event('session.tool.success')
  await runPromise(engine.engine.sessions.wait({ sessionID: String(metadata.sessionID) }))
  // More than the 120,000 characters of the answer, as the tags around it count too: nothing was
  // cut.
  expect((await engine.model.request(3)).body.messages.at(-1).content.length).toBeGreaterThan(120_000)
  await rm(folder, { recursive: true })
})

test('a subagent that fails before its first answer says why', async () => {
  engine = await startTestEngine({
    answers: [[spawn], ['I wait.'], ['Too bad.']],
    plugin: ({ session }) =>
      session.hook('context', ({ agent }) => {
        if (agent === 'general') throw new Error('Nobody may read here.')
      }),
  })
  await engine.ask('How many files?')
  await expect
    .poll(engine.transcript)
    .toContainEqual(
      expect.objectContaining({ text: expect.stringMatching(/status="failed".*\nNobody may read here\./) }),
    )
})

test('a subagent that somebody stops wakes nobody, and can go on with what it knows', async () => {
  // Kept in a variable because more answers are added below, when the id of the child is known.
  const answers: Answer[] = [[spawn], ['I wait.']]
  const parentIsIdle = Promise.withResolvers<void>()
  await start(answers, [
    ['I count', { until: new Promise(() => {}) }],
    [{ until: parentIsIdle.promise }, '3.'],
  ])
  await engine.ask('How many files?')
  const sessionID = String((await engine.event('session.tool.success')).metadata.sessionID)
  await runPromise(engine.engine.experimental.job.cancel({ id: sessionID }))
  // The report is in the transcript at once, but it has not set the parent to work.
  expect((await engine.transcript()).at(-1)).toMatchObject({ text: expect.stringContaining('status="stopped"') })
  expect(await runPromise(engine.engine.sessions.active())).toEqual({})

  const input = { ...spawn.input, prompt: 'Go on.', sessionID }
  // The first call names the stopped child and goes on with it. The second names the parent
  // itself, which must be refused.
  answers.push([
    { call: 'subagent', input },
    { call: 'subagent', input: { ...input, sessionID: engine.sessionID } },
  ])
  answers.push(['I wait.'], ['3 files.'])
  await engine.ask('Let it go on')
  parentIsIdle.resolve()
  // Two runs of the parent, the child's second and the parent's third make four. The child's first
  // was stopped and doesn't count.
  await engine.event('session.execution.succeeded', 4)
  const child = await runPromise(engine.engine.sessions.context({ sessionID }))
  // Both prompts are in one session, so the child still knows what it was asked before.
  expect(child.filter(({ type }) => type === 'user')).toMatchObject([{}, { text: 'Go on.' }])
  expect(await engine.event('session.tool.failed')).toMatchObject({
    error: { message: `${engine.sessionID} is no subagent of yours.` },
  })
})

test('a subagent that waits for its own reports only when they are done; stopping it stops them', async () => {
  const server = { call: 'shell', input: { command: 'sleep 60', background: true } }
  await start([[spawn], ['I wait.']], [[spawn, server], [{ until: new Promise(() => {}) }], ['I wait, too.']])
  await engine.ask('How many files?')
  await engine.event('session.execution.succeeded', 2)
  const results = async () => (await engine.transcript()).filter(({ type }) => type === 'synthetic')
  // The child has finished its run, but its own subagent is at work, so the parent hears nothing
  // yet.
  expect(await results()).toEqual([])

  const { job } = engine.engine.experimental
  const [child] = await runPromise(job.list({ sessionID: engine.sessionID }))
  await runPromise(job.cancel({ id: child!.id }))
  expect(await runPromise(job.list({ sessionID: child!.id }))).toMatchObject([
    { kind: 'shell', status: 'cancelled' },
    { kind: 'subagent', status: 'cancelled' },
  ])
  // The child's own run had succeeded. It is still reported as stopped, because what it was
  // waiting for was stopped, and only one report reaches the parent.
  expect(await results()).toMatchObject([{ text: expect.stringMatching(/status="stopped".*\nI wait, too\./) }])
  expect(await runPromise(engine.engine.sessions.active())).toEqual({})
})

test('a task that is only handed on ends somewhere', async () => {
  engine = await startTestEngine({
    // Two messages mean the first request of a session, which hands the task on. Any later request
    // just waits.
    aside: ({ body }) => (body.messages.length === 2 ? [spawn] : ['I wait.']),
  })
  await engine.ask('How many files?')
  expect((await engine.event('session.tool.failed')).error.message).toMatch('Do this yourself.')
  // The test's own session and five subagents, one below the other. The call of the fifth is the
  // one that fails.
  expect(engine.events.filter(({ type }) => type === 'session.created')).toHaveLength(6)
})

test('after a crash the parent of a subagent that was running knows that it has stopped', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'subagent-test-'))
  const database = join(folder, 'engine.db')
  const session = {
    title: 'Count files',
    agent: 'general',
    location: { directory: folder },
    metadata: {},
    time: { created: 1, updated: 1 },
  }
  // Leaves behind what a crash would: a child marked as running with no engine at work on it.
  const store = openStore(database)
  store.sessions.add({ ...session, id: 'ses_parent' })
  store.sessions.add({ ...session, id: 'ses_child', parentID: 'ses_parent' })
  store.sessions.setRunning('ses_child', true)
  store.close()

  engine = await startTestEngine({ database })
  // The child has no recorded outcome and so counts as stopped. The report is the parent's only
  // message, so it was told without being set to work.
  expect(await runPromise(engine.engine.sessions.context({ sessionID: 'ses_parent' }))).toMatchObject([
    { type: 'synthetic', text: expect.stringContaining('id="ses_child" status="stopped"') },
  ])
  await rm(folder, { recursive: true })
})

test('what subagents did to files is reverted with the turn, once they have ended', async () => {
  const goOn = Promise.withResolvers<void>()
  const write = { call: 'write', input: { path: 'a.txt', content: 'child' } }
  await start([[spawn], ['I wait.'], ['Thanks.']], [[write], [{ until: goOn.promise }, 'Done.']])
  const { sessionID } = engine
  const { revert } = engine.engine.sessions
  await engine.ask('Let it write')
  // The first success is the parent's call and the second is the child's `write`, so the file is
  // there while the child is still held.
  await engine.event('session.tool.success', 2)
  const messageID = (await engine.transcript())[0]!.id
  const undo = () => runPromise(revert.stage({ sessionID, messageID, files: true }))
  await expect(undo()).rejects.toThrow('A subagent is running.')

  goOn.resolve()
  // Parent, child, and the parent again after the report. Only then is nothing left running that
  // could bar the revert.
  await engine.event('session.execution.succeeded', 3)
  await engine.wait()
  expect(await undo()).toEqual({ skippedFiles: [], unclearFiles: [] })
  expect(await readdir(engine.folder)).not.toContain('a.txt')
})
