/*
 * Plays whole turns with scripted answers and checks what the calls leave behind: the notes below
 * their results, the state of the session, and worktrees or metadata. The commands really run in
 * the folder of the test, so the files they need are written after the harness has started and
 * before the first prompt. Results are compared by position, in the order in which the calls were
 * scripted.
 */
import { execFileSync } from 'node:child_process'
import { access, mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, test, vi } from 'vitest'
import { startTestHarness } from '../harness.fixture.ts'

const call = (name: string, input: object) => ({ call: name, input })

test('the agent learns what its edit has broken, and the session what was done', async () => {
  const { ask, folder, harness, results, sessionID } = await startTestHarness({
    answers: [
      [call('edit', { path: 'a.json', oldString: '1', newString: '' })],
      [call('edit', { path: 'a.json', oldString: 'nothing', newString: '' })],
      [call('shell', { command: 'false' })],
      ['Done.'],
    ],
  })
  await writeFile(path.join(folder, 'a.json'), '{"a": 1}')
  await ask('Edit.')
  const [edited, failed, command] = await results()
  // No read came before this edit.
  expect(edited).toContain('[ToolPulse: Blind Edit — you edited a.json without reading it first')
  // Taking the 1 out of `{"a": 1}` leaves `{"a": }`, which no longer parses.
  expect(edited).toContain('[Edit Integrity WARNING: a.json contains invalid JSON syntax after edit: ')
  // The text to replace isn't in the file, so the edit fails. It gets no note in brackets, but its
  // path is kept in the receipts below.
  expect(failed).not.toContain('[')
  expect(command).toBe('[exit code: 1]')
  // Only the first edit has raised the epoch. The failed edit and a command that changes no file
  // leave it at 1.
  expect(harness.sessionState(sessionID)).toMatchObject({
    receipts: { failedEditPath: 'a.json' },
    trackedCmds: [{ command: 'false', exitOk: false, editEpoch: 1 }],
  })
})

test('a command that was killed or still runs has not passed', async () => {
  const { ask, folder, harness, sessionID } = await startTestHarness({
    answers: [
      [call('shell', { command: 'sleep 60', background: true })],
      [call('shell', { command: 'sh test.sh', timeout: 300 })],
      ['Done.'],
    ],
  })
  // The trap answers the signal with exit code 0, so by its code alone the killed check would look
  // as if it had passed.
  await writeFile(path.join(folder, 'test.sh'), "trap 'exit 0' TERM; sleep 60")
  await ask('Run.')
  const { lastCheck, trackedCmds } = harness.sessionState(sessionID)
  expect(lastCheck?.outcome).toBe('failed')
  // The lists must be equally long, so this also shows that the command in the background is not
  // tracked.
  expect(trackedCmds).toMatchObject([{ command: 'sh test.sh', exitOk: false }])
})

test('the first change after a check says that the check came before it', async () => {
  // The content matters only for `test.sh`: once it is overwritten, the second run fails.
  const edit = (file: string) => [call('write', { path: file, content: 'exit 1' })]
  const run = [call('shell', { command: 'sh test.sh' })]
  const { ask, folder, results } = await startTestHarness({
    answers: [run, edit('notes.md'), edit('a'), edit('b'), edit('test.sh'), run, edit('c'), ['Done.']],
  })
  await writeFile(path.join(folder, 'test.sh'), 'exit 0')
  await ask('Go on.')
  // Keeps only the note about the check from each result, or undefined where there is none.
  const said = (await results()).map((text) => /\[The last check .*\]/.exec(text)?.[0])
  const [passed, failed] = ['passed', 'failed'].map((how) => `[The last check ${how}, but before this change.]`)
  // One entry per call. Notes in `notes.md` don't count as a change, so `a` is the first to be
  // told. `b` and `test.sh` hear nothing, as it has been said already. After the second run, now
  // failed, `c` is told again.
  expect(said).toEqual([undefined, undefined, passed, undefined, undefined, undefined, failed])
})

test('after a patch the model hears who else uses what it has changed', async () => {
  // Renames an export and adds a second file, so the patch has two targets.
  const patchText = `*** Begin Patch
*** Update File: src/a.ts
-export function parseHeader() {}
+export function parseHeaders() {}
*** Add File: src/c.ts
+export const c = 1
*** End Patch`
  const { ask, folder, results } = await startTestHarness({ answers: [[call('patch', { patchText })], ['Done.']] })
  await mkdir(path.join(folder, 'src'))
  await writeFile(path.join(folder, 'src/a.ts'), 'export function parseHeader() {}\n')
  // The only file that uses the old name and is not in the patch.
  await writeFile(path.join(folder, 'src/b.ts'), 'parseHeader // File\n')
  await ask('Rename it.')
  const [result = ''] = await results()
  // The match stops at the first dot, hence `src/b.` without its ending. A single match shows that
  // two changed files don't bring the note twice.
  expect(result.match(/untouched file\(s\): .*?\./g)).toEqual(['untouched file(s): src/b.'])
  expect(result).toContain('src/b.ts (parseHeader)')
})

test('a write that was cut off in the middle is to come in pieces', async () => {
  // The arguments break off inside the JSON and the stream ends for its length, so the call never
  // becomes complete.
  const begun = { index: 0, id: 'c1', type: 'function', function: { name: 'write', arguments: '{"path": "a", "cont' } }
  const { ask, results } = await startTestHarness({
    answers: [[{ chunk: { choices: [{ index: 0, delta: { tool_calls: [begun] } }] } }, { end: 'length' }], ['Done.']],
  })
  await ask('Write.')
  expect(await results()).toEqual([expect.stringContaining('\n[Stream Truncation Recovery] ')])
})

test('of a long output the model reads the ends, and finds the middle in a file', async () => {
  const { ask, harness, results, sessionID } = await startTestHarness({
    answers: [
      [call('shell', { command: 'seq 1000000' })],
      [call('grep', { pattern: '^500000$', path: 'PLACE' })],
      ['Done.'],
    ],
  })
  // The folder of the outputs depends on the session, which exists only after the answers were
  // given to the harness. The path is therefore put in just before the call runs.
  harness.engine.tool.hook('execute.before', (event) => {
    if (event.input.path === 'PLACE') event.input.path = harness.folders.ofSession(sessionID).toolOutputs
  })
  await ask('Count.')
  const [counted, found] = await results()
  // The `s` flag lets the dot cross lines, so one pattern covers the beginning, the notice with
  // the file and the last number.
  expect(counted).toMatch(/^1\n2\n.*\[full output saved to .*\/tool-outputs\/out-0001-shell\.txt\].*\n1000000$/s)
  // The command prints about 6.9 million characters.
  expect(counted?.length).toBeLessThan(12_100)
  // The number lies in the middle that was cut out, so it can come only from the saved file.
  expect(found).toContain('500000')
})

test('a worker gets a worktree, and its parent learns where the changes are', async () => {
  const subagent = { agent: 'worker', description: 'Write', prompt: 'Write a.', worktree: true }
  const { ask, event, folder, harness, results, sessionID } = await startTestHarness({
    answers: [[call('subagent', subagent)], ['It works.'], ['Written.'], ['Good.']],
  })
  // A worktree belongs to a repository, so the folder has to be one before the worker starts.
  execFileSync('git', ['init', '-q', folder])
  await ask('Go.')
  // The event names the session of the worker, whose folder is looked up below.
  const { info } = await event('experimental.job.updated')
  const worktree = path.join(harness.folders.worktreesOf(sessionID), 'worker-1')
  expect((await results())[0]).toContain(`It works in a worktree of its own: ${worktree}.`)
  const child = await Effect.runPromise(harness.engine.session.get({ sessionID: info.childSessionID ?? '' }))
  expect(child.location.directory).toBe(worktree)
})

test('what a script changes is an edit, whatever the command names and however it ends', async () => {
  const run = (script: string) => [call('shell', { command: `sh ${script}\n` })]
  const { ask, folder, harness, sessionID } = await startTestHarness({
    answers: [run('test.sh'), run('tidy.sh'), ['Done.']],
  })
  await writeFile(path.join(folder, 'test.sh'), 'exit 0')
  // Nothing in the command tells that it writes, and it ends with 3. The change to `a.ts` has to
  // be noticed all the same.
  await writeFile(path.join(folder, 'tidy.sh'), 'echo b > a.ts; ln -s /etc/hostname link; exit 3')
  await writeFile(path.join(folder, 'a.ts'), 'a')
  await ask('Go on.')
  const { editEpoch, trackedCmds, trackedFiles } = harness.sessionState(sessionID)
  // A single entry: neither the new link nor the scripts that were only run are tracked.
  expect([...trackedFiles.values()]).toMatchObject([{ relPath: 'a.ts', edited: true }])
  // The check ran before the change and keeps the epoch of its time, one below the current one.
  expect(trackedCmds[0]).toMatchObject({ exitOk: true, editEpoch: editEpoch - 1 })
})

test('a commit stands in the call that has made it, also when that was stopped', async () => {
  // The file `made` appears once the commit is done, and the sleep keeps the call open so that it
  // can be stopped. The repository has no files, hence `--allow-empty`.
  const commit = 'git -c user.name=A -c user.email=a@a commit -q --allow-empty -m A; touch made; sleep 60'
  const { folder, interrupt, prompt, transcript, wait } = await startTestHarness({
    answers: [[call('shell', { command: commit })]],
  })
  execFileSync('git', ['init', '-q', folder])
  await prompt('Commit.')
  // An interrupt before this point could come ahead of the commit, and then there would be nothing
  // to mark.
  await vi.waitFor(() => access(path.join(folder, 'made')))
  await interrupt()
  // The transcript is read only after the turn has ended, when the stopped call has its final
  // state.
  await wait()
  const calls = (await transcript()).flatMap((message) => (message.type === 'assistant' ? message.content : []))
  // The mark is on the error, since a stopped call has no result to carry it. `afterCall` sets it
  // before the part that an interrupt may skip.
  expect(calls[0]).toMatchObject({ state: { status: 'error', metadata: { hasMovedGit: true } } })
})
