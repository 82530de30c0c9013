/*
 * Runs the delegation orchestrator end to end against real git repositories in a temporary folder,
 * with a scripted peer in the place of Claude Code. One fixture builds the project, the manager,
 * the file locks and the orchestrator, and gives back the handles that the tests use. The
 * generator that a test passes in plays the other agent: it writes in options.cwd, the copy, and
 * may meanwhile change the project as a person would. The tests then compare the receipt with what
 * really lies in the project, in the copy and beside them. Handles and locks live as long as one
 * fixture, so the order of calls within a test counts.
 */
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, readFile, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { defaultDesktopPrefs } from '#shared/contracts/prefs.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { type ClaudeScript, startClaudePeer } from '#test/peers/claude-sdk.ts'
import { runGit } from '../../base/git/git.ts'
import { ClaudeDelegateManager } from '../../delegates/claude/claude-delegate.ts'
import { claudeSettings } from '../../delegates/claude/settings.ts'
import { delegateHostFixture } from '../../delegates/delegate-host.fixture.ts'
import { FileOperationLockManager } from '../../exec/workspace/file-locks.ts'
import { seedSymbolicLedger } from '../core/ledger.ts'
import { type DelegateRequest, TavikSovereignDelegateOrchestrator } from './delegation.ts'

/** A repository with two committed files, and a scripted Claude Code that works for Agent Tavik. */
async function startDelegation(script: ClaudeScript) {
  const peer = await startClaudePeer(script)
  // The temporary folder may itself be reached through a symlink, as on macOS. Resolving it first
  // keeps these paths equal to the ones that git reports.
  const home = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-delegation-')))
  const project = path.join(home, 'project')
  const git = (...args: string[]) => runGit(project, args)
  await runGit(home, ['init', '-q', project])
  for (const name of ['user.name', 'user.email']) await git('config', name, 'a@b.test')
  // From here on a plain commit in this repository asks for a signing key. The tests' own commits
  // switch that off by -c; a commit made on the way to a copy has to cope with it as well.
  await git('config', 'commit.gpgSign', 'true')
  const write = (file: string, text: string) => writeFile(path.join(project, file), text)
  const read = (file: string) => readFile(path.join(project, file), 'utf8')
  await write('a.txt', lines('a'))
  await write('größe.txt', lines('b'))
  await git('add', '.')
  await git('-c', 'commit.gpgSign=false', 'commit', '-qm', 'first')

  const claude = new ClaudeDelegateManager({
    host: delegateHostFixture(project).host,
    getSettings: () => ({
      ...claudeSettings(defaultDesktopPrefs),
      enabled: true,
      binaryPath: peer.program,
      model: 'opus',
    }),
    apiKey: { load: () => null, save: () => {}, clear: () => {} },
    appVersion: '1',
    // The manager is the real one and just its SDK is replaced, so options such as permissionMode
    // and env reach the peer as the manager passes them on.
    loadSdk: async () => peer.sdk,
  })
  const fileLocks = new FileOperationLockManager()
  const orchestrator = new TavikSovereignDelegateOrchestrator({
    agents: { claude },
    fileLocks,
    // GITHUB_TOKEN is bait: its name matches the TOKEN part of the pattern for secret names, while
    // PATH has to get through for programs to be found.
    resolveEnv: async () => ({ PATH: process.env.PATH ?? '', GITHUB_TOKEN: 'secret' }),
  })
  // Runs after a failed test, too. The folder goes last, when the manager and the peer that may
  // still use it are closed.
  onTestFinished(async () => {
    await claude.close()
    await peer.close()
    await rm(home, { recursive: true })
  })
  // Without a mode the work is done in a copy and landed as a patch. The session id stays the
  // same, so handles count on from call to call: sub-01, sub-02 and so forth.
  const delegate = (more: Partial<DelegateRequest> = {}) =>
    orchestrator.delegate({
      parentSessionId: 'ses_shown',
      target: 'claude',
      prompt: 'Mend it',
      repoRootCwd: project,
      ...more,
    })
  return { delegate, fileLocks, git, home, peer, project, read, write }
}

/**
 * For 'a' this gives a0 to a8. With git's usual three lines of context, a change of a5 spans a2 to
 * a8: a0 lies outside of it and a2 within, which decides below whether a patch fits as it is or
 * must be merged.
 */
const lines = (word: string) => Array.from({ length: 9 }, (_, index) => `${word}${index}\n`).join('')

/** Git writes such a name in quotation marks. */
const odd = 'say "\\hi"\t\x01.txt'

test('work lands among changes that are not committed, and leaves alone what is staged', async () => {
  const { delegate, git, home, peer, project, read, write } = await startDelegation(async function* ({ options, say }) {
    // Reads before it writes, so it throws when the file isn't in the copy. For new.txt and the
    // oddly named file this shows that work which was never committed got there.
    const change = async (file: string, from: string) => {
      const place = path.join(options.cwd, file)
      await writeFile(place, (await readFile(place, 'utf8')).replace(from, 'mended'))
    }
    await change('a.txt', 'a5')
    await change('new.txt', 'rough')
    await change('größe.txt', 'b5')
    await change(odd, 'rough')
    // A rename counts as two changed files, the old name and the new one, and both are expected in
    // the receipt.
    await rename(path.join(options.cwd, 'größe.txt'), path.join(options.cwd, 'size.txt'))
    yield* say('Mended.')
  })
  await write('a.txt', lines('a').replace('a0', 'mine'))
  await write('new.txt', 'rough\n')
  await write(odd, 'rough\n')
  await write('staged.txt', 'staged\n')
  await git('add', 'staged.txt')
  // The staged state before the run, compared as text at the end. Landing through the real index
  // would alter it.
  const before = (await git('diff', '--cached')).stdout

  const ledger = {
    ...seedSymbolicLedger('Mend it'),
    compactionImmuneConstraints: [{ scopePath: 'a', rule: 'No tabs' }],
  }
  const outcome = await delegate({ ledger, verifyCommand: 'grep -q mended a.txt' })
  expect(outcome).toMatchObject({ ok: true, summaryText: 'Mended.' })
  expect(outcome.receipt).toMatchObject({
    patchLandingStatus: 'applied_cleanly',
    localVerifyExitCode: 0,
    costUsd: 0.25,
    model: 'opus',
    handle: 'sub-01',
    changedFiles: ['a.txt', 'größe.txt', 'new.txt', odd, 'size.txt'],
  })
  expect(await read('a.txt')).toBe(lines('a').replace('a0', 'mine').replace('a5', 'mended'))
  expect([await read('new.txt'), await read('size.txt')]).toEqual(['mended\n', lines('b').replace('b5', 'mended')])
  expect((await git('diff', '--cached')).stdout).toBe(before)
  // Nothing is left beside the project: after a clean landing the copy is gone.
  expect([await readdir(home), existsSync(path.join(project, 'größe.txt'))]).toEqual([['project'], false])

  const { env, systemPrompt } = peer.asked[0]!.options
  expect(env).not.toHaveProperty('GITHUB_TOKEN')
  expect(systemPrompt.append).toContain('compaction_immune_constraints:\n  - (a) No tabs')
})

test('work in repositories within the project is in no patch, so the copy stays with it', async () => {
  // In the second run the agent just clones lib and changes nothing, which must not be enough to
  // keep a copy.
  let isAtWork = true
  const { delegate, git, home, project, read } = await startDelegation(async function* ({ options, say }) {
    const inner = path.join(options.cwd, 'lib')
    await runGit(home, ['clone', '-q', path.join(home, 'lib'), inner], {
      isTrusted: true,
      env: { GIT_ALLOW_PROTOCOL: 'file' },
    })
    if (isAtWork) {
      await runGit(options.cwd, ['init', '-q', 'made']) // without a commit
      for (const file of ['a.txt', 'lib/b.txt', 'made/c.txt']) await writeFile(path.join(options.cwd, file), 'mended')
    }
    yield* say('Mended.')
  })
  const identity = ['-c', 'user.name=a', '-c', 'user.email=a@b.test', '-c', 'commit.gpgSign=false']
  await runGit(home, ['init', '-q', 'lib'])
  await runGit(path.join(home, 'lib'), [...identity, 'commit', '-q', '--allow-empty', '-m', 'first'])
  const { stdout } = await runGit(path.join(home, 'lib'), ['rev-parse', 'HEAD'])
  // Records lib as a commit of another repository, the way git stores a submodule, but without a
  // .gitmodules file.
  await git('update-index', '--add', '--cacheinfo', `160000,${stdout.trim()},lib`)
  // An empty folder stands for a submodule that isn't checked out. Without it git would report lib
  // as deleted.
  await mkdir(path.join(project, 'lib'))
  await git(...identity, 'commit', '-qm', 'lib')

  const { receipt, summaryText } = await delegate()
  expect(summaryText).toContain('What was done in made, lib belongs to a repository of its own')
  expect(await readFile(path.join(receipt.worktreePath ?? '', 'lib/b.txt'), 'utf8')).toBe('mended')
  // The part of the work that belongs to the outer repository lands all the same; the repository
  // named made doesn't come along.
  expect([await read('a.txt'), existsSync(path.join(project, 'made'))]).toEqual(['mended', false])
  isAtWork = false
  expect((await delegate()).receipt.worktreePath).toBe(null)
})

test('work that fails its check stays in the copy, after one try to mend it', async () => {
  const { delegate, peer, read } = await startDelegation(async function* ({ options, say }) {
    await writeFile(path.join(options.cwd, 'a.txt'), 'wrong')
    yield* say('Done.')
  })
  const { ok, receipt, summaryText } = await delegate({ verifyCommand: 'echo Too short; false' })
  const worktreePath = receipt.worktreePath ?? ''
  expect([ok, receipt.patchLandingStatus, receipt.repairAttempted]).toEqual([
    false,
    'kept_worktree_verify_failed',
    true,
  ])
  expect(summaryText).toContain(`exited 1: Too short). Preserved worktree at ${worktreePath}`)
  expect(await readFile(path.join(worktreePath, 'a.txt'), 'utf8')).toBe('wrong')
  expect(await read('a.txt')).toBe(lines('a'))
  // The second request carries the output of the failed command, so the agent learns what to mend.
  // Here it writes the same text again, and the run ends after that.
  expect(peer.asked[1]?.prompt).toContain('Objective output:\n```\nToo short\n```')
})

test('the work of an agent that dies or is stopped stays, after a week as a patch, and its place is known before', async () => {
  const copies: string[] = []
  const stopping = new AbortController()
  // The prompt doubles as the path of the file to write. Two of the paths end in an error, and
  // data/a.csv stops the run from outside instead.
  const { delegate, write } = await startDelegation(async function* ({ options, prompt }) {
    const file = path.join(options.cwd, prompt)
    await mkdir(path.dirname(file), { recursive: true })
    await writeFile(file, 'work')
    if (prompt !== 'data/a.csv') throw new Error('No tokens left')
    stopping.abort()
    yield {}
  })
  await write('.gitignore', 'data\ndist\n')
  // A failed run rejects, and the catch turns that into its message. onCopy fills copies in the
  // order of the calls, so copies[0] belongs to b.txt and copies[2] to data/a.csv.
  const workOn = (prompt: string) =>
    delegate({ prompt, signal: stopping.signal, onCopy: (folder) => copies.push(folder) }).catch(messageOf)

  expect(await workOn('b.txt')).toBe(`No tokens left\nPreserved worktree at ${copies[0]}.`)
  expect(await workOn('dist/b.js')).toBe('No tokens left')
  expect(await workOn('data/a.csv')).toContain(`Preserved worktree at ${copies[2]}.`)
  const left = ['b.txt', 'dist/b.js', 'data/a.csv'].map((file, index) => existsSync(path.join(copies[index]!, file)))
  expect(left).toEqual([true, false, true])

  // Eight days on, one more than the week after which a copy becomes a patch. The clock stands
  // still there until the mock is restored.
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 8 * 24 * 60 * 60 * 1000)
  onTestFinished(() => later.mockRestore())
  // The signal is aborted by now, so the result doesn't matter. The call is made because a new
  // delegation sees to the old copies.
  await workOn('c.txt')
  // The copy with data/a.csv outlasts the week: a diff leaves out ignored files, so a patch would
  // lose that work.
  expect([copies[0]!, copies[2]!].map(existsSync)).toEqual([false, true])
  expect(await readFile(`${copies[0]}.patch`, 'utf8')).toContain('+work')
})

test('in the copy tests find the installed packages, and can change none of them', async () => {
  const { delegate, project, read, write } = await startDelegation(async function* ({ options, say }) {
    const inCopy = (file: string) => path.join(options.cwd, file)
    await writeFile(inCopy('ui/index.js'), 'module.exports = "new"')
    await writeFile(inCopy('test.js'), 'console.log(require("dep"), require("@own/ui"), require("@types/dep"))')
    // These are written in place. If the copy merely linked to them, the writes would go through
    // to the project's own files.
    for (const file of ['.package-lock.json', '.prisma/client/index.js']) {
      await writeFile(inCopy(`node_modules/${file}`), 'changed')
    }
    // Without the recursive option rm refuses a folder, so this works because dep is a link in the
    // copy. Replacing the link leaves the package behind it untouched.
    await rm(inCopy('node_modules/dep'))
    await mkdir(inCopy('node_modules/dep'))
    await writeFile(inCopy('node_modules/dep/index.js'), 'module.exports = "updated"')
    yield* say('Done.')
  })
  const packages = ['dep/index.js', '@types/dep/index.js', '.package-lock.json', '.prisma/client/index.js']
  for (const file of ['ui/index.js', ...packages.map((name) => `node_modules/${name}`)]) {
    await mkdir(path.dirname(path.join(project, file)), { recursive: true })
    await write(file, 'module.exports = "old"')
  }
  await mkdir(path.join(project, 'node_modules/@own'))
  await symlink('../../ui', path.join(project, 'node_modules/@own/ui'))
  // With the slash at its end the pattern matches a folder but not a symlink of that name. A
  // node_modules that was itself a link would turn up among the changed files.
  await write('.gitignore', 'node_modules/')

  const { receipt, verifyOutput } = await delegate({ verifyCommand: 'node test.js' })
  expect(verifyOutput).toBe('updated new old')
  expect(receipt).toMatchObject({ patchLandingStatus: 'applied_cleanly', changedFiles: ['test.js', 'ui/index.js'] })
  const after = await Promise.all(packages.map((name) => read(`node_modules/${name}`)))
  expect(after).toEqual(packages.map(() => 'module.exports = "old"'))
})

test('what has changed meanwhile is merged, or left alone', async () => {
  const { delegate, git, project, read, write } = await startDelegation(async function* ({ options, prompt, say }) {
    await writeFile(path.join(options.cwd, 'a.txt'), lines('a').replace('a5', 'mended'))
    // Somebody else goes on in the project.
    await writeFile(path.join(project, 'a.txt'), lines('a').replace(prompt, 'mine'))
    await git('-c', 'commit.gpgSign=false', 'commit', '-qam', 'meanwhile')
    yield* say('Done.')
  })
  expect((await delegate({ prompt: 'a5' })).receipt.patchLandingStatus).toBe('kept_worktree_apply_conflict')
  expect(await read('a.txt')).toBe(lines('a').replace('a5', 'mine'))
  // Back to the first text, but not committed: HEAD still has "mine" in the place of a5, so the
  // next copy must start from the files as they lie there.
  await write('a.txt', lines('a'))
  // a2 is within the context of the change to a5, so the lines around it no longer match, but the
  // two changes don't touch the same line and can be merged.
  expect((await delegate({ prompt: 'a2' })).receipt.patchLandingStatus).toBe('applied_cleanly')
  expect(await read('a.txt')).toBe(lines('a').replace('a2', 'mine').replace('a5', 'mended'))
})

test('a file that a person has deleted meanwhile stays deleted, and one that they write in is merged', async () => {
  const { delegate, git, project, read } = await startDelegation(async function* ({ options, prompt, say }) {
    await writeFile(
      path.join(options.cwd, prompt),
      (await readFile(path.join(options.cwd, prompt), 'utf8')).replace('5', 'five'),
    )
    if (prompt === 'a.txt') await rm(path.join(project, 'a.txt'))
    else {
      await writeFile(path.join(project, prompt), lines('b').replace('b2', 'mine'))
      // The patch doesn't touch a.txt, so its new content must neither hinder the landing nor be
      // taken into the repository.
      await writeFile(path.join(project, 'a.txt'), 'huge')
    }
    yield* say('Done.')
  })
  expect((await delegate({ prompt: 'a.txt' })).receipt.patchLandingStatus).toBe('kept_worktree_apply_conflict')
  // The merge works on a copy of the index, which is told of the deletion first. Otherwise git
  // would restore the file from there.
  expect(existsSync(path.join(project, 'a.txt'))).toBe(false)
  expect((await delegate({ prompt: 'größe.txt' })).receipt.patchLandingStatus).toBe('applied_cleanly')
  expect(await read('größe.txt')).toBe(lines('b').replace('b2', 'mine').replace('b5', 'bfive'))
  // Without -w this just computes the id that the content would have, and stores nothing itself.
  const others = (await git('hash-object', 'a.txt')).stdout.trim()
  expect((await git('cat-file', '-e', others)).ok).toBe(false) // the repository has no copy
})

test('a folder without git gets a copy, too', async () => {
  const { delegate, home, project, read, write } = await startDelegation(async function* ({ options, prompt, say }) {
    await writeFile(path.join(options.cwd, 'a.txt'), lines('a').replace('a5', 'mended'))
    await write('a.txt', lines('a').replace(prompt, 'mine')) // somebody else goes on in the project
    yield* say('Done.')
  })
  await rm(path.join(project, '.git'), { recursive: true })
  expect((await delegate({ prompt: 'a0' })).receipt.patchLandingStatus).toBe('applied_cleanly')
  expect(await read('a.txt')).toBe(lines('a').replace('a0', 'mine').replace('a5', 'mended'))
  // Looked at before the second run, whose conflict leaves a copy behind.
  expect(await readdir(home)).toEqual(['project'])
  await write('a.txt', lines('a'))
  // There is no index to merge with, so the refusal of the first plain check is what gets
  // reported.
  expect((await delegate({ prompt: 'a5' })).receipt.patchLandingStatus).toBe('kept_worktree_apply_conflict')
  expect(await read('a.txt')).toBe(lines('a').replace('a5', 'mine'))
})

test('a write that waits for an answer keeps the work from landing, but not others from writing', async () => {
  const { delegate, fileLocks } = await startDelegation(async function* ({ options, say }) {
    await writeFile(path.join(options.cwd, 'a.txt'), 'mended')
    yield* say('Done.')
  })
  // Taken before the spy is set, or the mock would call itself without end.
  const timeout = AbortSignal.timeout.bind(AbortSignal)
  // Shortens just the 30 seconds that landing waits for its lock, to 300 ms. Other time limits
  // stay as they are.
  const limits = vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(ms === 30_000 ? 300 : ms))
  onTestFinished(() => limits.mockRestore())
  // Never released, like a write whose question nobody answers.
  await fileLocks.acquireFileLock('/asks')
  const landing = delegate()
  await vi.waitFor(() => expect(fileLocks.contentionWaits).toBe(1), 10_000)
  // Asked for once the landing is known to wait. If a waiting landing blocked newcomers for good,
  // the test would hang here.
  await fileLocks.acquireFileLock('/other')
  const { receipt, summaryText } = await landing
  expect(receipt.patchLandingStatus).toBe('kept_worktree_apply_conflict')
  expect(summaryText).toContain(`waits for an answer before it does. Preserved worktree at ${receipt.worktreePath}`)
})

test('a gate stands before other agents, and a handle leads back to them', async () => {
  const { delegate, home, peer } = await startDelegation(async function* ({ say }) {
    yield* say('Looked.')
  })
  const tainted = await delegate({ taintState: 'tainted' })
  expect(tainted).toMatchObject({
    ok: false,
    receipt: { policyDecision: 'ask', subagentId: 'denied_sub-01', patchLandingStatus: 'denied' },
    summaryText: '[Tavik Authority Delegate Gate: ASK] tainted_session_narrowed_always_allow_to_ask',
  })
  // The fixture mounts no such agent. The refused request still uses up a handle, sub-02, which is
  // why the next one is sub-03.
  expect((await delegate({ target: 'antigravity' })).summaryText).toContain('DENY] delegate_not_connected')
  expect(peer.asked).toEqual([])

  const first = await delegate({ mode: 'read_only', prompt: 'Look with sk-aaaaaaaaaaaaaaaaaaaa' })
  expect(first.receipt).toMatchObject({ patchLandingStatus: 'read_only', secretsRedactedCount: 1, handle: 'sub-03' })
  // The handle is found by its name and target within the same session, and the run goes on under
  // the same subagentId.
  const second = await delegate({ sessionHandleOrId: 'sub-03' })
  expect(second.receipt).toMatchObject({ patchLandingStatus: 'no_changes', subagentId: first.receipt.subagentId })
  expect(peer.asked.map(({ options }) => options.permissionMode)).toEqual(['plan', 'acceptEdits'])
  expect(await readdir(home)).toEqual(['project'])
})
