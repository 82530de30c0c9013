/*
 * Runs real git repositories and shell commands in temporary folders to check how quarantine
 * copies, patches and verify commands behave. Programs that a repository could start are set to
 * leave a file behind, so a test proves that none ran by looking for such files afterwards.
 */
import { chmod, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { runGit } from '../../base/git/git.ts'
import { addNewFiles, countTextLines, plainDiff, runDelegateVerifyCommand, runQuarantineGit } from './quarantine.ts'

/**
 * Has to be called from within a running test, since the removal is tied to that test's end.
 */
async function makeFolder(): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-quarantine-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  return folder
}

test('a copy can be made whatever filters and hooks a repository asks for, and runs none', async () => {
  const folder = await makeFolder()
  const repository = path.join(folder, 'project')
  await runGit(folder, ['init', '-q', repository])
  await writeFile(path.join(repository, '.gitattributes'), '*.bin filter=lfs\n*.key filter=crypt\n')
  await writeFile(path.join(repository, 'a.bin'), 'pointer')
  await writeFile(path.join(repository, 'a.key'), 'sealed')
  // Lets the commit succeed on a machine where git has no user set up.
  const identity = ['-c', 'user.name=a', '-c', 'user.email=a@b.test']
  await runGit(repository, ['add', '.'])
  await runGit(repository, [...identity, 'commit', '-qm', 'first'])
  // Set after the first commit, so that preparing the repository does not start these commands
  // itself. Being marked as required, a filter that is merely missing or failing would make git
  // give up, which the checks for ok would show.
  for (const [name, value] of [
    ['filter.lfs.smudge', 'touch ../smudged'],
    ['filter.lfs.required', 'true'],
    ['filter.crypt.smudge', 'touch ../opened'],
    ['filter.crypt.clean', 'touch ../sealed'],
    ['filter.crypt.required', 'true'],
    ['core.fsmonitor', 'touch ../watched'],
  ] as const) {
    await runGit(repository, ['config', name, value])
  }
  const hook = path.join(repository, '.git/hooks/post-checkout')
  await writeFile(hook, '#!/bin/sh\ntouch ../hooked\n')
  // Git skips a hook that is not executable, and the test would then prove nothing.
  await chmod(hook, 0o755)
  const made = await runQuarantineGit(repository, ['worktree', 'add', '-q', '--detach', path.join(folder, 'copy')])
  expect(made).toMatchObject({ ok: true, stderr: '' })
  expect(await readFile(path.join(folder, 'copy/a.key'), 'utf8')).toBe('sealed')
  // The changed content forces git to read the file again when adding, which is where the clean
  // filter would run.
  await writeFile(path.join(folder, 'copy/a.key'), 'changed')
  expect(await runQuarantineGit(path.join(folder, 'copy'), ['add', '-A'])).toMatchObject({ ok: true })
  expect(await readdir(folder)).toEqual(['copy', 'project'])
})

test('new files get into patches without a look into submodules, whose filters would run', async () => {
  const folder = await makeFolder()
  const inner = path.join(folder, 'lib')
  const identity = ['-c', 'user.name=a', '-c', 'user.email=a@b.test']
  // The inner repository comes first: it needs a commit before the outer one can record it as an
  // entry of its own.
  for (const place of [inner, folder]) {
    await runGit(folder, ['init', '-q', place])
    await writeFile(path.join(place, 'a.txt'), 'one')
    await runGit(place, ['add', '.'])
    await runGit(place, [...identity, 'commit', '-qm', 'first'])
  }
  // The trace goes into the outer .git folder, where it cannot turn up as a new file itself.
  await runGit(inner, ['config', 'filter.x.clean', `touch '${folder}/.git/ran'; cat`])
  await writeFile(path.join(inner, '.gitattributes'), '* filter=x')
  await writeFile(path.join(inner, 'a.txt'), 'two')
  // Brackets and the star are wildcards in git's path patterns, so this name is found only if it
  // is taken literally.
  await writeFile(path.join(folder, '[größe] *.txt'), 'new')
  expect(await addNewFiles(folder)).toMatchObject({ ok: true })
  expect((await runQuarantineGit(folder, [...plainDiff, '--name-only'])).stdout).toBe('[größe] *.txt\n')
  expect(await readdir(path.join(folder, '.git'))).not.toContain('ran')
  expect(await addNewFiles(folder)).toMatchObject({ ok: true })
})

test('a check gives its exit code and the beginning of what it says', async () => {
  const folder = await makeFolder()
  const run = (command: string, limits = {}) => runDelegateVerifyCommand(command, folder, limits)
  expect(await run('echo $CI$SSH_CONNECTION; echo no >&2; exit 3')).toEqual({ exitCode: 3, output: '11\nno' })
  // The command prints 588895 bytes, so staying below 200000 shows that the output was cut.
  expect((await run('seq 100000')).output.length).toBeLessThan(200_000)
  // The background sleep inherits the output streams. The check must still end at its time limit
  // and keep what was said before.
  const late = await run('echo begun; sleep 30 & wait', { timeoutMs: 500 })
  expect(late).toEqual({ exitCode: 1, output: 'begun' })
  expect(await runDelegateVerifyCommand('true', '/nowhere')).toMatchObject({
    exitCode: 1,
    output: expect.stringContaining('ENOENT'),
  })
})

test('a check finds what only the program’s own PATH leads to', async () => {
  const folder = await makeFolder()
  await writeFile(path.join(folder, 'only-here'), '#!/bin/sh\necho found', { mode: 0o755 })
  // The folder goes in front of the old PATH, so the usual tools are still found.
  vi.stubEnv('PATH', [folder, process.env.PATH].join(path.delimiter))
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await runDelegateVerifyCommand('only-here', folder)).toEqual({ exitCode: 0, output: 'found' })
})

test.each([
  ['', 0],
  ['a', 1],
  ['a\n', 1],
  ['a\r\n\n', 2],
])('%j has %i lines', (text, lines) => {
  expect(countTextLines(text)).toBe(lines)
})
