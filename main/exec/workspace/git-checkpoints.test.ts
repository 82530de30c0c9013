/*
 * Runs checkpoints against real git repositories in a temporary folder. Before each test a fresh
 * project with one commit is made, and `root` and `folder` point the small helpers at it. Most
 * tests save, damage the working tree, restore, and then compare files and git's status with what
 * they were.
 */
import { createHash } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { runGit } from '../../base/git/git.ts'
import { checkGitBusyState } from './checkpoint-git.ts'
import { deleteGitCheckpoint, listGitCheckpoints, restoreGitCheckpoint, saveGitCheckpoint } from './git-checkpoints.ts'

let root = ''
let folder = ''
const place = (file: string) => path.join(folder, file)
/**
 * Gives false for a file that doesn't exist, so one list can show contents and absences together.
 */
const read = (...files: string[]) => files.map((file) => existsSync(place(file)) && readFileSync(place(file), 'utf8'))
const remove = (...files: string[]) => {
  for (const file of files) rmSync(place(file), { recursive: true })
}
const write = (file: string, text: string) => {
  mkdirSync(path.dirname(place(file)), { recursive: true })
  writeFileSync(place(file), text)
}
/**
 * Name and address come along with the command, so commits work on a computer where git has none
 * set. Only the output is returned: a git command that fails doesn't stop the test.
 */
const gitIn = async (where: string, ...args: string[]) =>
  (await runGit(where, ['-c', 'user.name=A', '-c', 'user.email=a@b.example', ...args])).stdout
const git = (...args: string[]) => gitIn(folder, ...args)

beforeEach(async () => {
  root = realpathSync(mkdtempSync(path.join(tmpdir(), 'vantrel-checkpoint-')))
  // `root` is assigned anew for the next test, so the cleanup keeps its own reference to the
  // folder it has to delete.
  const made = root
  onTestFinished(() => rmSync(made, { recursive: true }))
  folder = path.join(root, 'project')
  for (const file of ['a.ts', 'src/b.ts', 'gone.ts']) write(file, 'one')
  write('.gitignore', '*.log')
  await git('init', '--initial-branch=main')
  await git('add', '-A')
  await git('commit', '-m', 'first')
})

test('makes all files what they were, and changes nothing else', async () => {
  write('a.ts', 'two')
  await git('add', 'a.ts')
  write('new/draft.md', 'mine')
  write('clone/x', 'its own')
  // A repository within the repository. The checkpoint records which commit it is at, not its
  // files, so `clone/x` stays "changed" after the restore.
  await gitIn(place('clone'), 'init')
  await gitIn(place('clone'), 'add', 'x')
  await gitIn(place('clone'), 'commit', '-m', 'x')
  const before = await git('status', '--porcelain')
  // The id is trimmed, then the space and the slash each become "_".
  expect(await saveGitCheckpoint(folder, ' a b/c ')).toMatchObject({ ok: true, code: 0, checkpointId: 'a_b_c' })
  expect(await git('status', '--porcelain')).toBe(before)

  write('a.ts', 'six')
  write('run.log', 'kept')
  write('extra/deep/c.ts', 'x')
  write('clone/x', 'changed')
  // Staged, so that the extra file is known to the person's index and not just untracked. The
  // restore deletes it from the disk but leaves that index entry, which is why the test resets it
  // below.
  await git('add', 'extra')
  // With `.gitignore` gone, `run.log` is no longer ignored. It survives only if the ignore rules
  // are back before extra files are deleted.
  remove('gone.ts', 'new', '.gitignore')
  const restored = await restoreGitCheckpoint(folder, 'a_b_c')
  // Six entries: `.gitignore`, `a.ts`, `clone`, `gone.ts`, `new/draft.md` and `src/b.ts`. The one
  // extra file is `extra/deep/c.ts`.
  expect(restored).toMatchObject({ ok: true, restoredFiles: 6, removedExtraFiles: 1 })
  const files = ['a.ts', 'gone.ts', 'new/draft.md', 'run.log', 'clone/x']
  expect(read(...files)).toEqual(['two', 'one', 'mine', 'kept', 'changed'])
  expect(existsSync(place('extra'))).toBe(false)
  await git('reset', '--', 'extra')
  expect(await git('status', '--porcelain')).toBe(before)
  // Two checks in one: the folder inside `.git` exists, and the branch still has its first commit
  // alone.
  expect(existsSync(place('.git/vantrel-checkpoint-tmp')) && (await git('log', '--format=%s'))).toBe('first\n')
})

test('a folder or a link in the place of a file hides nothing that would be lost', async () => {
  // The index knows `swap/inner.ts` while a plain file named `swap` lies on the disk, so saving
  // has to replace a folder by a file.
  write('swap/inner.ts', 'tracked')
  await git('add', 'swap')
  remove('swap')
  write('swap', 'a file by now')
  await saveGitCheckpoint(folder, 'x')
  remove('swap', 'src')
  write('swap/other.ts', 'x')
  mkdirSync(path.join(root, 'outside'))
  writeFileSync(path.join(root, 'outside/extra.ts'), 'not ours')
  // `src/b.ts` must come back as a file in a real folder. Written through this link, it would land
  // in `outside`.
  symlinkSync('../outside', place('src'))
  write('linked/extra.ts', '')
  await git('add', 'linked')
  remove('linked')
  // The index still names `linked/extra.ts`, which now leads to `outside/extra.ts`. Deleting it as
  // an extra file would destroy something outside the project.
  symlinkSync('../outside', place('linked'))

  expect(await restoreGitCheckpoint(folder, 'x')).toMatchObject({ ok: true })
  expect(read('swap', 'src/b.ts')).toEqual(['a file by now', 'one'])
  expect(read('../outside/extra.ts', '../outside/b.ts')).toEqual(['not ours', false])
})

test('large files get the content that git-lfs has here, and the others are named', async () => {
  // Puts a text where git-lfs keeps its objects, under the first two pairs of digits of its hash,
  // and returns the pointer that git stores instead.
  const store = (text: string) => {
    const hash = createHash('sha256').update(text).digest('hex')
    write(`.git/lfs/objects/${hash.slice(0, 2)}/${hash.slice(2, 4)}/${hash}`, text)
    return `version https://git-lfs.github.com/spec/v1\noid sha256:${hash}\nsize ${text.length}\n`
  }
  await git('config', 'filter.lfs.smudge', 'cat') // a pointer is all that comes while nothing may be downloaded
  write('.gitattributes', '*.bin filter=lfs\n')
  write('here.bin', store('A large file.'))
  // The first digit of the hash is set to 0, so this pointer names an object that the store
  // doesn't have.
  write(
    'away.bin',
    store('Another.')
      .replace(/sha256:./, 'sha256:_')
      .replace('_', '0'),
  )
  await saveGitCheckpoint(folder, 'x')
  remove('here.bin', 'away.bin')
  expect(await restoreGitCheckpoint(folder, 'x')).toMatchObject({ ok: true, missingContent: ['away.bin'] })
  expect(read('here.bin')).toEqual(['A large file.'])

  // Leaves `away.bin` out of the working tree. A restore has to succeed as well when not every
  // file of the checkpoint belongs on the disk.
  await git('sparse-checkout', 'set', '--no-cone', '/here.bin')
  expect(await restoreGitCheckpoint(folder, 'x')).toMatchObject({ ok: true })
})

test('an encrypted file comes back readable', async () => {
  // Shifting letters by 13 undoes itself, so one command serves both directions: "secret" becomes
  // "frperg" and back.
  for (const way of ['clean', 'smudge']) await git('config', `filter.secret.${way}`, 'tr a-z n-za-m')
  write('.gitattributes', '*.key filter=secret\n')
  write('a.key', 'secret')
  await saveGitCheckpoint(folder, 'x')
  expect(await git('show', 'vantrel-checkpoints/x:a.key')).toBe('frperg')
  remove('a.key')
  expect(await restoreGitCheckpoint(folder, 'x')).toMatchObject({ ok: true })
  expect(read('a.key')).toEqual(['secret'])
})

test('lists checkpoints, the newest first, and forgets them', async () => {
  await saveGitCheckpoint(folder, 'old', 'Before\r\nthe work')
  // The same id again moves the ref to the new commit, so the list below has one entry and not
  // two.
  const { commitSha } = await saveGitCheckpoint(folder, 'old', 'Again')
  expect(await listGitCheckpoints(folder)).toEqual([
    {
      checkpointId: 'old',
      refName: 'refs/vantrel-checkpoints/old',
      commitSha,
      subject: 'Again',
      createdAtIso: expect.stringMatching(/^\d{4}-\d\d-\d\dT/),
    },
  ])
  expect(await deleteGitCheckpoint(folder, 'old')).toBe(true)
  expect(await deleteGitCheckpoint(folder, 'old')).toBe(false)
  // `root` is the folder above the project and has no repository.
  expect(await listGitCheckpoints(root)).toEqual([])
})

test('refuses what it could not undo, and says why', async () => {
  // Empty, ".." after trimming, and an ending that git doesn't allow in ref names. The answer
  // carries the id as it was given, spaces included.
  for (const id of ['', ' .. ', 'a.lock']) {
    expect(await saveGitCheckpoint(folder, id)).toEqual({
      ok: false,
      code: 1,
      checkpointId: id,
      error: `Invalid checkpoint identifier: ${JSON.stringify(id)}`,
    })
  }
  expect(await restoreGitCheckpoint(folder, 'none')).toMatchObject({ code: 1, error: 'Checkpoint not found: none' })
  expect(await checkGitBusyState(root)).toMatchObject({ busy: true, code: 1, reason: /not a git repository/ })

  await saveGitCheckpoint(folder, 'x')
  // HEAD now names a branch without a commit, so a checkpoint would have no parent.
  await git('checkout', '--orphan', 'other')
  expect(await saveGitCheckpoint(folder, 'y')).toMatchObject({ code: 103, error: expect.stringContaining('unborn') })
  // This commit has no ancestor in common with checkpoint x.
  await git('commit', '-m', 'other root')
  expect(await restoreGitCheckpoint(folder, 'x')).toMatchObject({
    code: 103,
    error: expect.stringContaining('history'),
  })

  await git('checkout', '-b', 'left')
  write('a.ts', 'left')
  await git('commit', '-am', 'left')
  await git('checkout', 'other')
  write('a.ts', 'right')
  await git('commit', '-am', 'right')
  // Both branches changed the same line of `a.ts`, so the merge stops with a conflict and leaves
  // `MERGE_HEAD` behind.
  await git('merge', 'left')
  expect(await saveGitCheckpoint(folder, 'y')).toMatchObject({ code: 101, error: 'Git merge in progress' })
  // Without this file no merge seems to be in progress, but the index still holds the conflicting
  // versions of `a.ts`, which give a code of their own.
  remove('.git/MERGE_HEAD')
  expect(await checkGitBusyState(folder)).toMatchObject({ code: 102 })
})
