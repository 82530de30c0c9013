/*
 * Starts the harness through a fixture, with scripted answers and replaced host functions, and
 * checks session state, context windows and what shell calls return. In the shell tests `ask` sets
 * off the turn, the scripted answers make the calls, and `results` is read afterwards. The last
 * test needs no harness and calls the provider scope directly.
 */
import { execFileSync } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startTestHarness } from './harness.fixture.ts'
import type { HarnessNeighbours } from './neighbours.ts'
import { harnessProviderScope } from './provider-scope.ts'

/**
 * An answer that consists of a single shell call. Tests put a plain text answer behind their
 * calls.
 */
const command = (command: string) => [{ call: 'shell', input: { command } }]

test('switched off, the harness brings nothing', async () => {
  const { harness } = await startTestHarness({ config: { enabled: false } })
  expect(harness).toBeUndefined()
})

test('a session keeps what was done, and forgets its old folder', async () => {
  let cwd = '/one'
  // The folder is read through a function, so the later assignment to `cwd` reaches the running
  // harness.
  const { harness, sessionID } = await startTestHarness({ host: { getCwd: () => cwd } })
  const state = harness.sessionState(sessionID)
  Object.assign(state, { turnStepCount: 3, staticGitSnapshotSection: 'On main.' })
  cwd = '/two'
  // This call also brings the state up to date, so it has to come before the next check. The
  // object must stay the same one, while the git section goes because it described the old folder.
  expect(harness.sessionState(sessionID)).toBe(state)
  expect(state).toMatchObject({ cwd: '/two', turnStepCount: 3, staticGitSnapshotSection: null })
})

test('the window is that of the last request, else that of the conversation', async () => {
  const { harness, sessionID } = await startTestHarness({ config: { contextWindowTokens: 9000 } })
  // No request is noted in the state yet. The configured 9000 does not count for this provider,
  // but does as soon as `vantrel` is named.
  expect(harness.providerAndContext(sessionID)).toEqual({ providerID: 'test', contextTokens: 32_768 })
  expect(harness.providerAndContext(sessionID, 'vantrel').contextTokens).toBe(9000)
  // Noting a last request by hand is enough to make its 8192 win over the 32,768 from above.
  Object.assign(harness.sessionState(sessionID), { lastProviderID: 'test', lastContextTokens: 8192 })
  expect(harness.providerAndContext(sessionID).contextTokens).toBe(8192)
})

test('a command runs in the sandbox, or not at all', async () => {
  // The sandbox is demanded but no function to prepare it is given, so the call must end in a
  // refusal and not run unwrapped.
  const without = await startTestHarness({ config: { hostShellSandbox: true }, answers: [command('pwd'), ['No.']] })
  await without.ask('Where?')
  expect(await without.results()).toEqual(['The sandbox for commands is not available.'])

  const asked: object[] = []
  const prepareHostShellSandbox: HarnessNeighbours['prepareHostShellSandbox'] = async (shell, options) => {
    asked.push(options)
    // The replacement wraps nothing and only sets a variable. If the command prints "inside", it
    // ran with the environment that was prepared here.
    shell.env.BOX = 'inside'
    return { wrapped: true }
  }
  const answers = [command('echo $BOX'), ['There.']]
  const boxed = await startTestHarness({
    config: { hostShellSandbox: true },
    neighbours: { prepareHostShellSandbox },
    answers,
  })
  await boxed.ask('Where?')
  expect(await boxed.results()).toEqual([expect.stringContaining('inside')])
  // The array must match in length too, so this also proves that the sandbox was prepared just
  // once.
  expect(asked).toMatchObject([{ sessionId: boxed.sessionID, workspaceRoot: boxed.folder }])
  expect(boxed.harness.diag.shellSandboxWraps).toBe(1)
})

test('what a script pushes goes nowhere, and a dry run tells what a push would do', async () => {
  const { ask, folder, results } = await startTestHarness({
    answers: [command('sh ./send'), command('git push --dry-run origin HEAD'), ['Done.']],
  })
  // The push is hidden in a file, so the text of the command `sh ./send` does not show it.
  await writeFile(path.join(folder, 'send'), 'git push origin HEAD')
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder })
  git('init', '-q')
  // The remote points back to this computer, so even a push that got through would not leave it.
  git('remote', 'add', 'origin', 'https://127.0.0.1:1/x')
  await ask('Look')
  // The script's push is answered with a hint to run it on its own, the dry run with git's own
  // failure message.
  expect(await results()).toEqual([
    expect.stringContaining('run-git-push-as-a-command-of-its-own'),
    expect.stringContaining("failed to push some refs to 'https://127.0.0.1:1/x'"),
  ])
})

test('a command for a container never runs on this computer', async () => {
  const container = {
    containerName: 'box',
    dockerBin: 'none',
    containerWorkdir: '',
    hostMirrorDir: '',
    launcherDir: tmpdir(),
  }
  const host = { getSessionContainer: () => container }
  const { ask, folder, results } = await startTestHarness({ host, answers: [command('pwd'), ['No.']] })
  await ask('Where?')
  // Run on this computer, `pwd` would print the test's folder, so its absence is the proof.
  expect((await results()).join()).not.toContain(folder)
})

test('which providers are served', () => {
  // Names are trimmed and blank ones dropped, which leaves "a". The list wins over the single
  // `providerID`.
  const { isAllowed, filter } = harnessProviderScope({ providerIDs: [' a ', ''], providerID: 'b' })
  expect([isAllowed('a'), isAllowed('b'), filter]).toEqual([true, false, { providerID: 'a' }])
  // A list that is null allows other providers as well, even though a single one is named.
  expect(harnessProviderScope({ providerIDs: null, providerID: 'b' }).isAllowed('c')).toBe(true)
  expect(harnessProviderScope({ providerID: ' ' }).isAllowed(' ')).toBe(false)
})
