/*
 * Asks for worker copies of a project and looks at what lands on disk: worktrees where the project
 * has a git repository, plain file copies where it has none. Most tests call the preparation
 * directly on a test harness; others go through a scripted model, to see what people and the
 * subagent are told and what happens when a copy is refused. Git runs for real in the harness's
 * own folder, so a test that needs a repository has to make one with a commit first.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { chmod, chown, mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startTestRuntime } from '../../program/runtime.fixture.ts'
import { startTestHarness } from '../harness.fixture.ts'
import { bindSubagent } from './subagents.ts'
import { prepareIsolatedWorkerWorktree } from './worktrees.ts'

test('each worker gets a worktree of its own, and its session works there', async () => {
  const { folder, harness, sessionID } = await startTestHarness()
  const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args], { encoding: 'utf8' })
  await writeFile(path.join(folder, 'a'), 'A')
  await writeFile(path.join(folder, '.gitignore'), 'node_modules')
  // Ignored by git, so a checkout alone would lack it; its presence in the copies shows that it
  // was added afterwards.
  await mkdir(path.join(folder, 'node_modules/dep'), { recursive: true })
  git('init', '-q')
  git('add', '.')
  git('-c', 'user.name=A', '-c', 'user.email=a@a', 'commit', '-qm', 'A')

  const wishes = [true, '', true, true]
  // All at once, so that two calls choosing the same free name would collide.
  const made = await Promise.all(
    wishes.map((wish) => Effect.runPromise(prepareIsolatedWorkerWorktree(harness, sessionID, wish))),
  )
  const places = made.map(({ worktreeCwd }) => worktreeCwd)
  const names = wishes.map((_, index) => path.join(harness.folders.worktreesOf(sessionID), `worker-${index + 1}`))
  // Sorted, because it isn't fixed which of the simultaneous calls gets which number.
  expect(places.toSorted()).toEqual(names)
  for (const place of places) expect(await readdir(place)).toEqual(['.git', '.gitignore', 'a', 'node_modules'])
  expect(await readdir(path.join(places[0]!, 'node_modules'))).toEqual(['dep']) // so that tests run there
  expect(git('worktree', 'list')).toContain('worker-2')

  const spawn = { parentSessionID: sessionID, agent: 'worker', explicitModelOverride: false, forkRequested: false }
  bindSubagent(harness, 'ses_child', { ...spawn, worktree: made[0] })
  expect(harness.sessionState('ses_child').cwd).toBe(places[0])
})

test('people read the task of such a worker, and not how it is to work there', async () => {
  const task = { agent: 'worker', description: 'Count files', prompt: 'How many?' }
  let read = ''
  const { page, runtime, say } = await startTestRuntime({
    answers: [[{ call: 'subagent', input: { ...task, worktree: true } }], ['I wait.'], ['There are 3.']],
    // Answers the subagent's requests only. For others it returns nothing, and the scripted
    // answers above are used in their order.
    aside({ body }) {
      const told = JSON.stringify(body.messages)
      if (!told.includes('You are a subagent')) return
      read = told
      return ['3 files.']
    },
  })
  say({ method: 'submit', conversationId: 'one', text: 'How many files?' })
  // Nobody submits a second message: this turn starts by itself once the subagent has reported, so
  // by then its request has been read.
  await page.hears({ kind: 'turn_started', autonomous: true })
  expect(page.told).not.toContainEqual(expect.objectContaining({ delta: expect.objectContaining({ kind: 'told' }) }))
  const [subagent] = await runtime.engine.hydrateSubagentsForConversation('one')
  // The prompt is exactly the one from the call, although the model was sent more, as the next
  // check shows.
  expect(await runtime.engine.getSubagentDetail(subagent!.id)).toMatchObject({ activity: [], prompt: 'How many?' })
  expect(read).toContain('Isolated worker worktree root')
})

test.each([
  [true, ['a', 'filtered']],
  [false, ['a', 'filtered', 'ran']],
])('where every action is asked about (%s), a copy runs no filter of the project', async (asks, left) => {
  const { folder, harness, home, sessionID } = await startTestHarness({ host: { asksBeforeActions: () => asks } })
  const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args])
  // Outside the project, so that the mark left by the filter can't be mistaken for a copied file.
  const place = path.join(home, 'filter')
  await mkdir(place)
  for (const name of ['a', 'filtered']) await writeFile(path.join(folder, name), 'A')
  await writeFile(path.join(folder, '.gitattributes'), 'filtered filter=own')
  git('init', '-q')
  git('add', '.')
  git('-c', 'user.name=A', '-c', 'user.email=a@a', 'commit', '-qm', 'A')
  // Git runs a smudge filter when it writes a file into a checkout. This one leaves the file `ran`
  // as a trace and passes the content on through `cat`. It is set after the commit, so only the
  // making of the copy can trigger it.
  git('config', 'filter.own.smudge', `touch ${place}/ran; cat`)
  const { worktreeCwd } = await Effect.runPromise(prepareIsolatedWorkerWorktree(harness, sessionID, true))
  const found = [...(await readdir(worktreeCwd)), ...(await readdir(place))]
  // Names with a leading dot, such as `.git` and `.gitattributes`, are left out. `filtered` is
  // expected in both cases: without the filter the file is still checked out.
  expect(found.filter((name) => !name.startsWith('.'))).toEqual(left)
})

test('without git the files are copied, also into a folder inside', async () => {
  const { folder, harness, sessionID } = await startTestHarness()
  for (const name of ['src', 'node_modules', '.vantrel-engine']) {
    await mkdir(path.join(folder, name))
    await writeFile(path.join(folder, name, 'a'), 'A')
  }
  // A relative path is taken from the project folder, so the target lies inside what is being
  // copied.
  const { worktreeCwd } = await Effect.runPromise(prepareIsolatedWorkerWorktree(harness, sessionID, 'work/one'))
  expect(worktreeCwd).toBe(path.join(folder, 'work/one'))
  // `work` is there but empty: the copy doesn't descend into itself. `node_modules` and
  // `.vantrel-engine` are left out.
  expect(await readdir(worktreeCwd, { recursive: true })).toEqual(['src', 'work', 'src/a'])
})

// Only root can give files to another account, and `getuid` doesn't exist on Windows.
test.runIf(process.getuid?.() === 0)('what an ordinary account may not read is left out', async () => {
  const { folder } = await startTestHarness()
  const at = (name: string) => path.join(folder, name)
  for (const name of ['from/pgdata', 'from/src', 'to']) await mkdir(at(name), { recursive: true })
  for (const name of ['pgdata/a', 'src/a', 'key']) await writeFile(at(`from/${name}`), 'A')
  // One folder and one file, both closed to everybody but their owner.
  for (const name of ['pgdata', 'key']) {
    await chmod(at(`from/${name}`), 0o600)
    await chown(at(`from/${name}`), 1234, 1234)
  }
  const module = new URL('./worktrees.ts', import.meta.url)
  // With `-e` there is no script path in `argv`, so the two folders begin at index 1.
  const code = `await (await import(${JSON.stringify(module)})).copyFiles(...process.argv.slice(1))`
  // Root without its rights is as any other account, but reaches the folders of this test.
  const withoutRights = ['--inh-caps=-all', '--bounding-set=-all', process.execPath]
  // Throws if the child exits with an error, so the copying has to pass over what it can't read
  // instead of failing.
  execFileSync('setpriv', [...withoutRights, '--input-type=module', '-e', code, at('from'), at('to')])
  expect(await readdir(at('to'), { recursive: true })).toEqual(['src', 'src/a'])
})

test('after the copies were deleted by hand, the next one is a worktree again', async () => {
  const { folder, harness, sessionID } = await startTestHarness()
  const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args])
  git('init', '-q')
  git('-c', 'user.name=A', '-c', 'user.email=a@a', 'commit', '--allow-empty', '-qm', 'A')
  // The first round leaves a worktree in git's records. The second deletes its folder behind git's
  // back, and the stale record must not prevent a new one.
  for (const _ of ['first', 'second']) {
    await rm(harness.folders.worktreesRoot, { recursive: true, force: true })
    const { worktreeCwd } = await Effect.runPromise(prepareIsolatedWorkerWorktree(harness, sessionID, true))
    // The commit is empty, so a worktree of it holds nothing but its `.git`.
    expect(await readdir(worktreeCwd)).toEqual(['.git'])
  }
})

test('nobody copies a home folder, and the work goes on without', async () => {
  const input = { agent: 'worker', description: 'Sort', prompt: 'Sort the pictures.', worktree: true }
  const { ask, folder, harness, results, sessionID } = await startTestHarness({
    answers: [[{ call: 'subagent', input }], [{ call: 'write', input: { path: 'sorted', content: '' } }], ['Done.']],
  })
  onTestFinished(() => void vi.unstubAllEnvs())
  // The home folder now lies inside the project, so copying the project would take it along.
  vi.stubEnv('HOME', path.join(folder, 'ann'))
  await mkdir(path.join(folder, 'ann'))
  await ask('Sort the pictures.')
  expect((await results())[0]).toContain('This folder is too large to be copied.')
  expect(await readdir(harness.folders.worktreesOf(sessionID))).toEqual([])
  // The file written after the refusal is in the project folder itself.
  expect(await readdir(folder)).toContain('sorted')
})

test('a worktree elsewhere is asked for', async () => {
  const { engine, event, harness, sessionID } = await startTestHarness()
  const place = path.resolve('/elsewhere')
  // Not awaited yet, since it can't finish before the question is answered. `Effect.result` turns
  // the refusal into a value to compare.
  const preparing = Effect.runPromise(Effect.result(prepareIsolatedWorkerWorktree(harness, sessionID, place)))
  const { id } = await event('permission.asked')
  await Effect.runPromise(engine.permission.reply({ sessionID, requestID: id, decision: 'reject' }))
  expect(await preparing).toMatchObject({ failure: { message: 'The user rejected this action.' } })
  // Nothing may be created there before somebody has agreed.
  expect(existsSync(place)).toBe(false)
})
