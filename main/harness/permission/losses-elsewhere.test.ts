/*
 * Runs a scripted agent against a real git repository that it reaches through a test peer, and
 * checks which of its calls lead to a question. `callElsewhere` builds the folder, has the agent
 * make the calls one turn after another, allows each question and returns what was asked about.
 * The calls of one test share the folder, so each finds what those before it have left there, and
 * their order matters.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, onTestFinished, test } from 'vitest'
import { startTailnetPeer } from '#test/peers/tailnet.ts'
import { createRemoteHostExecutionWorld } from '../../exec/remote/execution-world.ts'
import { RemoteHostTools } from '../../exec/remote/remote-tools.ts'
import { OwnComputers } from '../../exec/routing/own-computers.ts'
import { startTestHarness } from '../harness.fixture.ts'

/** Has an agent make these calls on another computer, and gives those about which the person is asked. Each is allowed. */
async function callElsewhere(calls: readonly (string | { readonly write: string })[]) {
  const cwd = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-elsewhere-')))
  const peer = await startTailnetPeer()
  const ownComputers = new OwnComputers(peer.tailnetStatus)
  const bundle = createRemoteHostExecutionWorld({ hostIp: '100.100.0.1', rootCwd: cwd, ownComputers })
  // Set before the repository is built, so that a git command failing there still leaves neither
  // peer nor folder behind.
  onTestFinished(async () => {
    bundle.close()
    await peer.close()
    await rm(cwd, { recursive: true })
  })
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.example', ...args], { cwd, stdio: 'pipe' })
  for (const name of ['saved/a', 'old/a', 'old/b', 'saved/pack/a', 'saved/pack/build/a', 'inner/a', 'draft']) {
    await mkdir(path.dirname(path.join(cwd, name)), { recursive: true })
    await writeFile(path.join(cwd, name), name)
  }
  git('init', '-q', 'inner')
  git('init', '-q')
  // Only these four are committed. `old/b`, `saved/pack/build/a` and `inner/a` stay unsaved, the
  // last in a repository of its own, which the outer one can't answer for.
  git('add', 'saved/a', 'saved/pack/a', 'old/a', 'draft')
  git('commit', '-qm', 'first')
  for (const name of ['notes.md', 'plan.md', 'more.md', 'draft']) await writeFile(path.join(cwd, name), 'mine')

  const place = { hostId: 'host-lab', hostLabel: 'lab', cwd, bundle }
  const said = calls.map((call) =>
    typeof call === 'string'
      ? { call: 'shell', input: { command: call } }
      : { call: 'write', input: { path: call.write, content: 'new' } },
  )
  const { ask, engine, event, harness, sessionID } = await startTestHarness({
    host: { getSessionRemoteExecution: () => place },
    answers: [...said.map((call) => [call]), ['Done.']],
  })
  await Effect.runPromise(Effect.scoped(RemoteHostTools(() => place, '/none').effect(harness.engine)))
  const asked: string[] = []
  const answer = async () => {
    for (let number = 1; ; number++) {
      const { id, reasons, resources } = await event('permission.asked', number)
      asked.push(`${resources}: ${reasons.join(' ')}`)
      await Effect.runPromise(engine.permission.reply({ sessionID, requestID: id, decision: 'once' }))
    }
  }
  // Not awaited, as the loop has no end of its own.
  void answer()
  await ask('Tidy up.')
  // Any other reason stays in the text and fails the comparison.
  return asked.map((question) => question.replace(': It throws away work or data for good.', ''))
}

test('on another computer an agent asks before it replaces or deletes what git there has not saved', async () => {
  // By the time of `rm m*.md`, `more.md` is already the agent's own. It asks all the same: a name
  // with a star isn't sent to git and counts as unknown.
  const asking = [
    'git checkout .',
    'rm notes.md',
    { write: 'plan.md' },
    'echo short > more.md',
    'rm -rf old',
    'rm m*.md',
    'rm inner/a',
  ]
  // These run first, while nothing has been allowed yet. For `new/b/a` the outermost missing
  // folder is `new`, which becomes the agent's own, so `rm -r new` needs no question later.
  const free = [
    'git checkout saved',
    'rm saved/a',
    'rm -r saved/pack',
    'git checkout saved/pack',
    'rm -rf nothing',
    'cat notes.md; echo more >> plan.md',
    'mkdir -p node_modules/a',
    'rm -r node_modules/a',
    'echo x > made.txt',
    'rm made.txt',
    { write: 'made.md' },
    'mkdir -p new/b && touch new/b/a',
    'rm -r new made.md',
  ]
  const names = asking.map((call) => (typeof call === 'string' ? call : call.write))
  expect(await callElsewhere([...free, ...asking])).toEqual(names)
})

test('there, git throws away unasked only where it has saved all', async () => {
  // The first reset brings `draft` back, so the second has nothing to lose and is the one taken
  // out below. After `git stash pop` in the same line a reset asks again, since the pop may bring
  // changes first.
  const calls = ['git reset --hard', 'git reset --hard HEAD', 'git stash pop; git reset --hard', 'git clean -fd']
  expect(await callElsewhere(calls)).toEqual(calls.toSpliced(1, 1))
})

test('there, what an agent has replaced with leave is its own, and what it has only moved is not', async () => {
  // Once `echo a` is allowed, `notes.md` is the agent's. A move hands nothing over: `kept.md`
  // still holds the person's text.
  const calls = ['echo a > notes.md', 'echo b > notes.md', 'rm notes.md', 'mv plan.md kept.md', 'rm kept.md']
  expect(await callElsewhere(calls)).toEqual(['echo a > notes.md', 'rm kept.md'])
})
