import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeEach, expect, test } from 'vitest'
import type { GitStatusSnapshot } from '#shared/contracts/git.ts'
import { runGit } from '../../base/git/git.ts'
import { discardGitFileChange, switchGitBranch } from './git-changes.ts'
import { readGitFileDiff } from './git-file-diff.ts'
import { gitInvokes } from './git-invokes.ts'
import { readGitStatus } from './git-status.ts'
import { createGitWorktree } from './git-worktrees.ts'

/**
 * Resolved, since the temporary folder can itself be a link, while `createGitWorktree` answers
 * with real paths that are compared with these.
 */
const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'vantrel-workspace-')))
afterAll(() => rmSync(root, { recursive: true }))

let repository = ''
/**
 * Paths start at the repository, and `..` leads out of it, which one test uses to put a file
 * beside it.
 */
const write = (file: string, text: string) => {
  mkdirSync(path.dirname(path.join(repository, file)), { recursive: true })
  writeFileSync(path.join(repository, file), text)
}
const git = (...args: string[]) => runGit(repository, args)

beforeEach(async () => {
  repository = mkdtempSync(path.join(root, 'shop-'))
  // The branch is named here because git's default depends on the settings of the machine.
  await git('init', '--initial-branch=main')
  await git('config', 'user.name', 'A')
  await git('config', 'user.email', 'a@b.example')
  // `app/a*.ts` is a real file name. Read as a pattern it would match `app/ab.ts` too, which shows
  // whether a command takes names literally.
  for (const file of ['same.ts', 'old.ts', 'gone.ts', 'app/größe.ts', 'app/a*.ts', 'app/ab.ts'])
    write(file, 'one\ntwo\n')
  await git('add', '-A')
  await git('commit', '-m', 'first')
})

const linesOf = ({ files }: GitStatusSnapshot) =>
  files.map(({ path, status, staged, unstaged, additions, deletions }) => {
    // An empty field leaves two blanks in a row, as in "deleted ../gone.ts  unstaged +0 -2".
    return [status, path, staged ? 'staged' : '', unstaged ? 'unstaged' : '', `+${additions} -${deletions}`].join(' ')
  })

test('lists what has changed, as it is called from the working folder', async () => {
  await git('mv', 'old.ts', 'new.ts')
  rmSync(path.join(repository, 'gone.ts'))
  write('app/größe.ts', 'one\nthree\n')
  await git('add', 'app')
  // Changed again after staging, so its counts come from two diffs: +1 -1 in the index and +1 -0
  // in the working tree make +2 -1.
  write('app/größe.ts', 'one\nthree\nfour\n')
  write('app/notes.md', 'a\nb\n')
  write('drafts/[a] b.md', 'a')
  // A repository within the repository. Git doesn't list its files but names the folder, with a
  // "/" at the end.
  await git('init', 'work/clone')
  write('work/clone/a', 'a')
  // The zero byte makes it binary, so no lines are counted for it.
  write('app/image.png', 'a\0b')

  const folder = path.join(repository, 'app')
  const status = await readGitStatus(folder)
  // The sums of the list below: 2 + 2 + 1 lines added, 1 + 2 deleted.
  expect(status).toMatchObject({ isGitRepo: true, cwd: folder, branch: 'main', totalAdditions: 5, totalDeletions: 3 })
  // Git puts tracked files before unknown ones, both sorted from the repository's root, hence
  // `../gone.ts` between files of `app` and of the folders above.
  expect(linesOf(status)).toEqual([
    'modified größe.ts staged unstaged +2 -1',
    'deleted ../gone.ts  unstaged +0 -2',
    'renamed ../new.ts staged  +0 -0',
    'untracked image.png  unstaged +0 -0',
    'untracked notes.md  unstaged +2 -0',
    'untracked ../drafts/[a] b.md  unstaged +1 -0',
    'untracked ../work/clone/  unstaged +0 -0',
  ])
  expect(status.files.at(-1)?.isDirectory).toBe(true)
  expect(await readGitStatus(root)).toMatchObject({ isGitRepo: false, branch: '', files: [] })
  const index = path.join(repository, '.git/index')
  renameSync(index, `${index}-2`)
  // `rev-parse` still answers with such an index but `status` fails, so git's complaint has to
  // come through instead of a list that merely looks empty.
  writeFileSync(index, 'broken')
  const refusal = expect.stringContaining('index file')
  expect(await readGitStatus(repository)).toMatchObject({ isGitRepo: false, refusal, files: [] })
  renameSync(`${index}-2`, index)
})

test('shows how a file has changed', async () => {
  const patchOf = async (file: string, mode?: 'staged') => (await readGitFileDiff(repository, file, mode)).patch
  write('same.ts', 'one\n2\n')
  await git('add', 'same.ts')
  // Nothing is left unstaged, so the default mode falls back to the staged change.
  expect(await patchOf('same.ts')).toContain('\n-two\n+2\n')
  write('same.ts', 'one\n3\n')
  // Now the comparison is with the index, which holds "2", and no longer with the commit, which
  // holds "two".
  expect(await patchOf('same.ts')).toContain('\n-2\n+3\n')
  expect(await patchOf('same.ts', 'staged')).toContain('\n-two\n+2\n')
  // Git knows the file and it hasn't changed; it must not be shown as a new one.
  expect(await patchOf('old.ts')).toBe('')

  write('new.ts', 'one\ntwo\n')
  const newFile = ['new file mode 100644', '--- /dev/null', '+++ b/new.ts', '@@ -0,0 +1,2 @@', '+one', '+two']
  expect(await patchOf('new.ts')).toBe(['diff --git a/new.ts b/new.ts', ...newFile].join('\n'))
  write('../secret.txt', 'secret')
  symlinkSync('../secret.txt', path.join(repository, 'link'))
  // The link leads out of the repository, so what its target says must not appear in the patch.
  expect(await patchOf('link')).toBe('')

  // The patch holds the old and the new line, over 260,000 characters against a limit of 180,000.
  // The cut falls within the new line, so a "y" stands before the note.
  write('long.ts', 'x'.repeat(130_000))
  await git('add', 'long.ts')
  write('long.ts', 'y'.repeat(130_000))
  const long = await readGitFileDiff(repository, 'long.ts')
  expect(long).toMatchObject({ ok: true, path: 'long.ts', truncated: true })
  expect(long.patch).toMatch(/y\n\.\.\. \(diff truncated\)$/)
  // Blanks around a name belong to it. Only a name of nothing but blanks counts as empty, as the
  // last check shows.
  write(' blank.ts ', 'one\n')
  expect(await patchOf(' blank.ts ')).toContain('\n+one')
  expect(await readGitFileDiff(repository, ' ')).toMatchObject({ ok: false, error: 'Empty file path.' })
})

test('shows changes of an old file as it is written, also once it was converted', async () => {
  const old = (text: string) => writeFileSync(path.join(repository, 'letter.txt'), Buffer.from(text, 'latin1'))
  const changes = async () => {
    const { patch } = await readGitFileDiff(repository, 'letter.txt')
    // Leaves out the five lines of the header, from `diff --git` to `@@`.
    return patch.split('\n').slice(5).join(' ').trim()
  }
  old('Die Größe für Müller\nzwölf\n')
  await git('add', 'letter.txt')
  old('Die Größe für Müller\nfünf\n')
  // Both versions are in the old encoding, so the patch can be decoded as a whole.
  expect(await changes()).toBe('Die Größe für Müller -zwölf +fünf')
  write('letter.txt', 'Die Größe für Müller\nzwölf\n')
  // Every line differs in its bytes though the text is the same. The removed lines are in Latin-1
  // and the added ones in UTF-8, so each side has to be decoded by itself.
  expect(await changes()).toBe('-Die Größe für Müller -zwölf +Die Größe für Müller +zwölf')
})

test('takes back changes of one file, and never touches another', async () => {
  const folder = path.join(repository, 'app')
  const text = (file: string) => readFileSync(path.join(folder, file), 'utf8')
  write('app/a*.ts', 'changed')
  write('app/ab.ts', 'changed')
  expect(await discardGitFileChange(folder, 'a*.ts')).toMatchObject({ ok: true })
  expect([text('a*.ts'), text('ab.ts')]).toEqual(['one\ntwo\n', 'changed'])

  symlinkSync('ab.ts', path.join(folder, 'link.ts'))
  expect(await discardGitFileChange(folder, 'link.ts', 'untracked')).toEqual({ ok: true })
  // Only the link is gone; the file that it points to keeps its text.
  expect(text('ab.ts')).toBe('changed')
  // The file belongs to the repository but lies above the working folder, and that folder is the
  // limit.
  const outside = await discardGitFileChange(folder, '../same.ts', 'untracked')
  expect(outside).toEqual({ ok: false, error: 'File outside workspace.' })
  expect(await discardGitFileChange(repository, 'app', 'untracked')).toMatchObject({ ok: false })
})

test('what git can only change elsewhere is refused', async () => {
  write('library/a.ts', 'one')
  const inLibrary = (...args: string[]) => runGit(path.join(repository, 'library'), args)
  for (const args of [
    ['init'],
    ['add', '-A'],
    ['-c', 'user.name=A', '-c', 'user.email=a@b.example', 'commit', '-m', 'x'],
  ])
    await inLibrary(...args)
  // Git records the folder as a submodule because it is a repository with a commit. The identity
  // is passed to that commit with `-c`, since the one from `beforeEach` is set only in the outer
  // repository.
  await git('add', 'library')
  write('library/a.ts', 'two')
  const error = 'library is a submodule. Discard its changes there.'
  expect(await discardGitFileChange(repository, 'library')).toEqual({ ok: false, error })
})

test('a branch of a partial clone can be opened, though its files have to be fetched', async () => {
  await git('switch', '-c', 'next')
  write('same.ts', 'three')
  await git('commit', '-am', 'next')
  await git('switch', 'main')
  // Without this the serving side ignores the filter and sends all files, and the test would prove
  // nothing.
  await git('config', 'uploadpack.allowFilter', 'true')
  const clone = `${repository}-clone`
  const env = { GIT_ALLOW_PROTOCOL: 'file' }
  const cloned = await runGit(root, ['clone', '--filter=blob:none', `file://${repository}`, clone], { env })
  // Git only warns when the filter isn't supported, so the exit code wouldn't show it.
  expect(cloned.stderr).not.toMatch(/fatal|not recognized/)
  expect(await switchGitBranch(clone, 'next')).toMatchObject({ ok: true })
  // This text is only in the commit on `next`, so the clone, which checked out `main`, had to
  // fetch it for the switch.
  expect(readFileSync(path.join(clone, 'same.ts'), 'utf8')).toBe('three')
})

test("a person's folder for a branch is made with hooks and filters, one that is made by itself without", async () => {
  const ran = path.join(root, 'ran')
  write('.git/hooks/post-checkout', `#!/bin/sh\necho hook >> '${ran}'`)
  chmodSync(path.join(repository, '.git/hooks/post-checkout'), 0o755)
  // `cat` passes the content on; without it the file would be checked out empty.
  await git('config', 'filter.x.smudge', `echo filter >> '${ran}'; cat`)
  write('.gitattributes', 'same.ts filter=x')
  await git('add', '.gitattributes')
  await git('commit', '-m', 'filter')
  // Has to come before the other worktree, because `ran` stays once something has written to it.
  expect(await createGitWorktree(repository, 'strange', { isTrusted: false })).toMatchObject({ ok: true })
  expect(existsSync(ran)).toBe(false)
  expect(await createGitWorktree(repository, 'own')).toMatchObject({ ok: true })
  // One file has the filter, and the hook runs once after the files are written.
  expect(readFileSync(ran, 'utf8')).toBe('filter\nhook\n')
})

test('pages work with the repository of the active folder', async () => {
  let activeCwd = mkdtempSync(path.join(root, 'new-'))
  // `activeCwd` is a getter, so a handler that reads it after `applyWorkingDirectory` gets the new
  // folder.
  const context = {
    get activeCwd() {
      return activeCwd
    },
    pickWorkingDirectory: async () => false,
    applyWorkingDirectory(folder: string) {
      activeCwd = folder
      return true
    },
    windowBus: { lastGitSnapshot: null, refreshGitStatusAndPush: () => readGitStatus(activeCwd) },
  }
  const invokes = gitInvokes(() => context)
  const invoke = (method: string, params = {}) => invokes[method]!(params)

  expect(await invoke('ideGitInit')).toMatchObject({ ok: true, git: { isGitRepo: true } })
  writeFileSync(path.join(activeCwd, 'a.ts'), 'a')
  const files = (staged: boolean) => ({ ok: true, git: { files: [{ path: 'a.ts', staged }] } })
  expect(await invoke('ideGitStage', { path: 'a.ts' })).toMatchObject(files(true))
  // There is no commit yet, so unstaging has to work without a `HEAD` to go back to.
  expect(await invoke('ideGitUnstage', { path: 'a.ts' })).toMatchObject(files(false))
  expect(await invoke('ideGitStageAll')).toMatchObject(files(true))
  expect(await invoke('ideGitUnstageAll')).toMatchObject(files(false))

  activeCwd = repository
  expect(await invoke('ideGitCommit', { message: ' ' })).toMatchObject({
    ok: false,
    error: 'Commit message is required.',
  })
  expect(await invoke('ideGitCommit', { message: 'x' })).toMatchObject({
    ok: false,
    error: expect.stringMatching(/nothing to commit/),
  })
  renameSync(path.join(repository, 'old.ts'), path.join(repository, 'new.ts'))
  await invoke('ideGitStageAll')
  expect(await invoke('ideGitCommit', { message: 'move' })).toMatchObject({
    ok: true,
    output: expect.stringMatching(/move/),
    git: { files: [] },
  })

  // The name is trimmed and its inner blank becomes "-", giving the branch `feature/x-y`; for the
  // folder the slash becomes "-" as well.
  const worktree = `${repository}-wt-feature-x-y`
  const created = await invoke('ideGitCreateWorktree', { branch: ' feature/x y ' })
  // `currentBranch` is that of the new worktree, as the listing is made after the active folder
  // has moved there.
  expect(created).toMatchObject({ ok: true, path: worktree, branch: 'feature/x-y', currentBranch: 'feature/x-y' })
  expect(created.worktrees).toMatchObject([
    { path: repository, branch: 'main', isCurrent: false },
    { path: worktree, branch: 'feature/x-y', head: expect.stringMatching(/^[0-9a-f]{8}$/), isCurrent: true },
  ])
  // Making the worktree has moved the active folder, so it is set back by hand.
  activeCwd = repository
  const again = await invoke('ideGitCreateWorktree', { branch: 'feature/x-y' })
  expect(again).toMatchObject({
    ok: false,
    error: `Worktree directory already exists: ${worktree}`,
    currentBranch: 'main',
  })

  await git('branch', 'next')
  const switched = await invoke('ideGitSwitchBranch', { branch: 'next' })
  expect(switched).toMatchObject({ ok: true, git: { branch: 'next' }, currentBranch: 'next' })
  expect(switched.branches).toEqual(['feature/x-y', 'main', 'next'])
  // Passed on as it is, git would take this name for an option.
  expect(await invoke('ideGitSwitchBranch', { branch: '-f' })).toMatchObject({
    ok: false,
    error: expect.stringMatching(/cannot start with/),
  })
  await git('checkout', '--detach')
  // With no branch checked out the list still holds only real branches, as it is read from
  // `refs/heads`.
  expect((await invoke('ideGitWorktrees')).branches).toEqual(['feature/x-y', 'main', 'next'])
})
