/*
 * Plays turns of a harness against scripted model answers and checks what each tool call gave: its
 * result, or the refusal in its place. An element of `answers` is one reply of the model, so calls
 * within it belong together and the next element follows their results. Counters in
 * `harness.diag`, files and hooks show what a guard did besides answering. Two tests play no turn
 * and hand a made-up event straight to a guard.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DynamicToolRegistry } from '../../tools/dynamic-tools.ts'
import { startLocalHarness, startTestHarness } from '../harness.fixture.ts'
import { callScene } from './call-scene.ts'
import { roleRefusal } from './role-guard.ts'
import { moveIntoWorktree } from './worktree-paths.ts'

const call = (name: string, input: object) => ({ call: name, input })

// The second read still runs and carries a warning; the third is blocked and gets the stored text.
// The edit starts the count anew, so the last read reaches the disk and shows `two`.
test('the same look for the third time is answered by what was seen, until something changes', async () => {
  const read = [call('read', { path: 'a.txt' })]
  const edit = [call('edit', { path: 'a.txt', oldString: 'one', newString: 'two' })]
  const answers = [read, read, read, edit, read, ['Done.']]
  const { ask, folder, harness, results } = await startTestHarness({ answers })
  await writeFile(path.join(folder, 'a.txt'), 'one')
  await ask('Look.')
  // The gap skips the result of the edit.
  const [first, second, third, , fifth] = await results()
  expect(first).toBe('1| one')
  expect(second).toMatch(/^1\| one\n\[ToolPulse: Calling Repetition — duplicate tool call detected since last edit\./)
  // The end anchor shows that the bare result is repeated, without the warning that the second
  // answer carried.
  expect(third).toMatch(/^Duplicate read\/command blocked .*from this exact call:\n1\| one$/s)
  expect(fifth).toBe('1| two')
  expect(harness.diag.loopHardBlocks).toBe(1)
})

// `make` gets the limit of 600,000 ms, a timeout that the model names stays at 5000, and `sleep 0`
// stays without one because it doesn't count as a command that ends by itself.
test('a build may take its time, if the model names none', async () => {
  const calls = [{ command: 'make' }, { command: 'make', timeout: 5000 }, { command: 'sleep 0' }]
  const { ask, harness, sent } = await startLocalHarness({
    answers: [calls.map((input) => call('shell', input)), ['Done.']],
  })
  const limits: unknown[] = []
  harness.engine.tool.hook('execute.after', ({ input }) => void limits.push(input.timeout))
  await ask('Build it.')
  // Calls side by side may end in any order, hence the sorting. It compares as text, so 5000 comes
  // before 600000, and undefined goes last.
  expect(limits.toSorted()).toEqual([5000, 600_000, undefined])
  expect(JSON.stringify(sent().at(-1))).not.toContain('600000') // a local model would read on from there anew
})

test('an agent replaces no file that somebody else has changed since it was read', async () => {
  const [read, write] = [[call('read', { path: 'a.txt' })], [call('write', { path: 'a.txt', content: 'three' })]]
  const { ask, folder, harness, results } = await startTestHarness({
    answers: [read, write, read, [...write, call('write', { path: 'a.txt', content: 'seven' })], ['Done.']],
  })
  const file = path.join(folder, 'a.txt')
  await writeFile(file, 'one')
  // Plays the other person who changes the file right after it was read. The comparison with `one`
  // lets this happen only once: the second read finds `two` and leaves it.
  harness.engine.tool.hook('execute.after', ({ tool }) => {
    if (tool === 'read' && readFileSync(file, 'utf8') === 'one') writeFileSync(file, 'two')
  })
  await ask('Replace it.')
  // The first read is cut off. Both writes of the last answer pass, since an agent's own write
  // doesn't count as a change by somebody else; `three` and `seven` have five bytes each.
  expect((await results()).slice(1)).toEqual([
    'a.txt has changed on disk since you last saw it. Read it again before you replace it.',
    '1| two',
    expect.stringContaining('Wrote 5 bytes'),
    expect.stringContaining('Wrote 5 bytes'),
  ])
})

// With a cap of 2, `a` and `b` share the first step, `c` is the second, and `d` would be the third
// and is refused.
test('a turn ends after so many steps; calls side by side are one step', async () => {
  const echo = (word: string) => call('bash', { cmd: `echo ${word}` })
  const { ask, results } = await startTestHarness({
    config: { maxTurnSteps: 2 },
    answers: [[echo('a'), echo('b')], [echo('c')], [echo('d')], ['Done.']],
  })
  await ask('Go on.')
  expect(await results()).toEqual(['a', 'b', 'c', expect.stringContaining('Per-turn step cap reached (2 steps')])
})

test('a scout has its own few tools, and reads old conversations only where they lie', async () => {
  const { harness, sessionID } = await startTestHarness()
  const { projectsRoot } = harness.folders
  await mkdir(projectsRoot)
  await writeFile(path.join(projectsRoot, 'a.jsonl'), '{}')
  // Gives back the refusal together with the input, because the guard may rewrite the path in the
  // event. The input is copied first, so the caller's object stays as it was.
  const refusalOf = async (agent: string, tool: string, input: object) => {
    const event = { id: 'c1', messageID: 'm1', codemode: false, sessionID, agent, tool, input: { ...input } }
    // The order matters: `event.input` is read only after the guard has finished with the event.
    return [await roleRefusal(callScene(harness, event, harness.calls.of('c1')), event), event.input]
  }
  // The role is compared in lower case, so `Explore` meets the limits of `explore`.
  expect(await refusalOf('Explore', 'shell', {})).toEqual([
    'Tool "shell" is prohibited for specialist agent "explore". Allowed tools: [read, read_pdf, glob, grep].',
    {},
  ])
  const file = path.join(projectsRoot, 'a.jsonl')
  // A relative path is taken from the folder of old conversations and comes back absolute; `../b`
  // would lead out of it and is refused.
  expect(await refusalOf('past_chat', 'read', { path: 'a.jsonl' })).toEqual([undefined, { path: file }])
  expect((await refusalOf('past_chat', 'grep', { path: '../b' }))[0]).toContain('may only read/grep sanitized')
  expect((await refusalOf('build', 'shell', {}))[0]).toBeUndefined()
})

test('questions that are none don’t reach the person', async () => {
  const question = { question: 'Should I continue?', options: ['Yes', 'No'] }
  const answers = [[call('question', { questions: [question] })], ['Done.']]
  const { ask, harness, results } = await startTestHarness({ answers })
  await ask('Go.')
  expect(await results()).toEqual([expect.stringContaining('This question was not shown to the user because')])
  expect(harness.diag.degenerateQuestionBlocks).toBe(1)
})

test('who is stopped while waiting for a file leaves nothing locked', async () => {
  const patchText = '*** Begin Patch\n*** Add File: b\n+B\n*** End Patch'
  const { folder, harness, interrupt, prompt, results, sessionID, wait } = await startTestHarness({
    answers: [[call('patch', { patchText })]],
  })
  const file = path.join(folder, 'b')
  // The test holds the lock itself, so the patch has to queue for it.
  const release = await harness.fileLocks.acquireFileLock(file)
  await prompt('Write.')
  // Stopping the turn before the call is in the queue would leave the waiting untested.
  await vi.waitFor(() => expect(harness.diag.fileLockContentionWaits).toBe(1))
  await interrupt()
  await wait()
  // The lock comes free only after the turn is over. Were the stopped call still in the queue, it
  // would take the lock now, and the next acquire would never return.
  release()
  const releaseAgain = await harness.fileLocks.acquireFileLock(file)
  releaseAgain()
  expect(harness.fileLocks.activeFileCount).toBe(0)
  expect(await results()).toEqual(['Interrupted.'])
  // A call that was stopped isn't remembered as a failed edit.
  expect(harness.sessionState(sessionID).receipts.failedEditPath).toBe('')
})

test('what lies outside the folder stays closed, and a PDF becomes text', async () => {
  vi.stubEnv('VX_AGENT_CONFINE_CWD', '1')
  onTestFinished(() => void vi.unstubAllEnvs())
  // Answers with the arguments it was given, so the result of the call shows what reached the PDF
  // reader.
  const pdf = { read: async (input: object) => ({ content: JSON.stringify(input) }), summarize: async () => '' }
  const { ask, folder, harness, results } = await startTestHarness({
    answers: [[call('read', { filePath: '/etc/hosts' }), call('read', { path: 'a.PDF' })], ['Done.']],
    neighbours: { pdf },
    host: { getActiveProviderAndContext: () => ({ providerID: 'quorlix', contextTokens: 8192 }) },
  })
  const file = path.join(folder, 'a.PDF')
  await writeFile(file, '%PDF-')
  await ask('Read.')
  expect(await results()).toEqual([
    expect.stringMatching(/^Refused: .*\/etc\/hosts/),
    JSON.stringify({ path: file, mode: 'text', maxChars: 12_000 }),
  ])
  expect(harness.diag.tccBlocks).toBe(1)
})

test('files of the project that a worker is told of are those of its worktree', async () => {
  const worktree = { parentCwd: '/project', worktreeCwd: '/project/work/one' }
  const moved = async (tool: string, input: Record<string, unknown>) => {
    const event = { id: '', sessionID: '', messageID: '', agent: 'worker', codemode: false, tool, input }
    await moveIntoWorktree(event, worktree)
    return event.input
  }
  expect(await moved('edit', { path: '/project/src/a.ts' })).toEqual({ path: '/project/work/one/src/a.ts' })
  expect(await moved('shell', { command: 'ls', workdir: '/project' })).toMatchObject({ workdir: '/project/work/one' })
  // None of these may change: the first is in the worktree already and would be moved twice, the
  // second shares only its first letters with the project, and the third is relative.
  for (const path of ['/project/work/one/a', '/projects/a', 'src/a'])
    expect(await moved('read', { path })).toEqual({ path })
  // Only the header lines of a patch name files. The added line `+/project/c` is content and must
  // stay, even though it looks like a path of the project.
  const patch = (folder: string) => `*** Update File: ${folder}/a\n*** Move to: ${folder}/b\n+/project/c`
  const patched = await moved('patch', { patchText: patch('/project') })
  expect(patched).toEqual({ patchText: patch('/project/work/one') })
})

test('who works on another computer hands nothing to agents on this one', async () => {
  const handedOn: object[] = []
  const task = { description: 'Paint', prompt: 'Paint it.' }
  const dynamicTools = new DynamicToolRegistry()
  // Records the input and returns the new length as text, so an empty `handedOn` proves that the
  // tool never ran.
  const execute = async (input: object) => `${handedOn.push(input)}`
  const tools = [{ name: 'delegate_claude', description: '', inputSchema: { type: 'object' }, execute } as const]
  await dynamicTools.connectNamespace({ namespace: 'external_agents', requireApprovalByDefault: false, tools })
  const tool = call('external_agents_delegate_claude', task)
  const behindGateway = { namespace: 'external_agents', toolName: 'delegate_claude', arguments: task }
  const worker = (worktree: boolean) => call('subagent', { ...task, agent: 'worker', worktree })
  // The host function reads this variable anew at every call, so setting it to null later brings
  // the same session back to this computer.
  let remote: { cwd: string } | null = { cwd: '/srv' }
  const { ask, engine, event, prompt, results, sessionID, wait } = await startTestHarness({
    neighbours: { dynamicTools },
    host: { getSessionRemoteExecution: () => remote },
    answers: [[tool], [call('call_dynamic_tool', behindGateway)], [worker(true)], ['Done.'], [tool], ['Done.']],
  })
  await ask('Paint.')
  const [first, second, third] = await results()
  // The way through the gateway is closed with the same words as the direct call.
  expect([first, second]).toEqual(Array(2).fill(expect.stringContaining("can't reach the computer where this")))
  expect(third).toContain('no worktrees on the computer')
  expect(handedOn).toEqual([])
  remote = null
  await prompt('Paint here.')
  // The turn stands still until the permission is answered, so the reply has to come before
  // `wait`.
  const { id: requestID } = await event('permission.asked')
  await Effect.runPromise(engine.permission.reply({ sessionID, requestID, decision: 'once' }))
  await wait()
  expect(handedOn).toEqual([task])
})

test('in a container nothing touches the file of the same name here', async () => {
  const container = {
    containerName: 'box',
    dockerBin: 'none',
    containerWorkdir: '',
    hostMirrorDir: '/mirror',
    launcherDir: tmpdir(),
  }
  const patchText = '*** Begin Patch\n*** Add File: b\n+B\n*** End Patch'
  const { ask, folder, results } = await startTestHarness({
    answers: [[call('patch', { patchText }), call('read', { path: 'a' })], ['Done.']],
    host: { getSessionContainer: () => container },
  })
  await writeFile(path.join(folder, 'a'), 'of this computer')
  await ask('Read.')
  const [patched, read] = await results()
  expect(patched).toContain("`patch` can't reach the container")
  // Whatever the read gives instead is left open; only the text of the local file must not appear.
  expect(read).not.toContain('of this computer')
})
