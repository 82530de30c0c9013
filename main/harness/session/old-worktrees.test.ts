/*
 * Builds a real git project with a worktree beside it, changes that copy in some way, and runs the
 * packing over the root with the clock set ahead. What is on disk afterwards tells the outcome:
 * the copy itself, a patch next to it, or neither. Each case makes its own temporary folder, so
 * none depends on another.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, realpath, rename, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { baselineTitle, packOldWorktrees } from './old-worktrees.ts'

const day = 24 * 60 * 60 * 1000
/**
 * One day past the week of rest. The copy's `.git` file is as new as the test, so the clock moves
 * instead of the file.
 */
const inEightDays = () => Date.now() + 8 * day

const runGit = (folder: string, ...args: string[]) =>
  execFileSync('git', ['-C', folder, '-c', 'user.name=A', '-c', 'user.email=a@a', ...args], { encoding: 'utf8' })

/** A project with a copy of it in which a subagent has worked. */
async function copyProject() {
  const home = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-copies-')))
  onTestFinished(() => rm(home, { recursive: true }))
  const [project, root] = [path.join(home, 'project'), path.join(home, 'worktrees')]
  // Two levels below the root, session and copy, as the packing walks them.
  const copy = path.join(root, 'ses_1', 'worker-1')
  await Promise.all([mkdir(project), mkdir(path.dirname(copy), { recursive: true })])
  runGit(project, 'init', '-q', '-b', 'main')
  await writeFile(path.join(project, '.gitignore'), 'data/\ndist/\n')
  await writeFile(path.join(project, 'gate.txt'), 'shut\n')
  runGit(project, 'add', '.')
  runGit(project, 'commit', '-qm', 'Gate')
  // Detached, so a commit made in the copy is on no branch unless the case creates one.
  runGit(project, 'worktree', 'add', '-q', '--detach', copy)
  const write = async (name: string, text: string) => {
    await mkdir(path.dirname(path.join(copy, name)), { recursive: true })
    await writeFile(path.join(copy, name), text)
  }
  return { copy, project, root, write, git: (...args: string[]) => runGit(copy, ...args) }
}

test('an old copy becomes a patch with all that has changed in it', async () => {
  const { copy, project, root, write } = await copyProject()
  await write('gate.txt', 'open\n')
  // A name that git would normally quote, and a NUL byte, so the patch has to be a binary one.
  await write('ünder/new.bin', '\0\x01')
  await write('dist/made.js', '')
  await packOldWorktrees(root)
  expect(existsSync(copy)).toBe(true)

  await packOldWorktrees(root, inEightDays())
  expect(existsSync(copy)).toBe(false)
  expect(runGit(project, 'worktree', 'list').trim().split('\n')).toHaveLength(1)
  runGit(project, 'apply', `${copy}.patch`)
  // `dist/made.js` is missing here: git ignores it, and it neither entered the patch nor kept the
  // copy.
  expect(runGit(project, '-c', 'core.quotePath=false', 'status', '--short', '-uall')).toBe(
    ' M gate.txt\n?? ünder/new.bin\n',
  )
})

test('what was built in a copy goes after a day, unless somebody may need it', async () => {
  const { copy, root, write } = await copyProject()
  await write('.gitignore', 'target\nbuild\n')
  for (const name of ['app/target/a.o', 'build/a', 'venv/a']) await write(name, '')
  // With the clock at 1.5 days, `build/a` is half a day old and keeps its folder, while
  // `app/target` is 1.5 days old and goes. `venv` stays because this `.gitignore` doesn't name it.
  await utimes(path.join(copy, 'build/a'), new Date(), new Date(Date.now() + day))
  const left = () => ['app/target', 'build', 'venv'].filter((name) => existsSync(path.join(copy, name)))
  await packOldWorktrees(root)
  expect(left()).toEqual(['app/target', 'build', 'venv'])
  await packOldWorktrees(root, Date.now() + 1.5 * day)
  expect(left()).toEqual(['build', 'venv'])
})

type Copy = Awaited<ReturnType<typeof copyProject>>

test.each<[string, boolean, (copy: Copy) => unknown]>([
  ['nothing has changed', false, () => {}],
  ['its work is on a branch', false, ({ git }) => git('switch', '-qc', 'mended')],
  ['only our own commit is in it', false, ({ git }) => git('commit', '--allow-empty', '-qm', baselineTitle)],
  ['no branch has its commit', true, ({ git }) => git('commit', '--allow-empty', '-qm', 'Mend it')],
  ['git ignores its results', true, ({ write }) => write('data/result.csv', '1')],
  ['it holds a repository of its own', true, ({ git }) => git('init', '-q', 'inner')],
  ['the project has moved', true, ({ project }) => rename(project, `${project}-2`)],
  [
    'it is locked',
    true,
    async ({ git, write }) => {
      // The change makes the packing write a patch. Git then refuses to remove the locked copy,
      // and the patch is deleted again.
      await write('gate.txt', 'open')
      git('worktree', 'lock', '.')
    },
  ],
  [
    'somebody has worked in it this week',
    true,
    async ({ copy, write }) => {
      await write('gate.txt', 'open')
      // Eight days on, this change is five days old, which is less than a week.
      await utimes(path.join(copy, 'gate.txt'), new Date(), new Date(Date.now() + 3 * day))
    },
  ],
])('an old copy stays only where something would be lost: %s', async (_, stays, work) => {
  const made = await copyProject()
  await work(made)
  await packOldWorktrees(made.root, inEightDays())
  // No row ends with a patch: the copies that go had no changes to keep, and one that stays must
  // not have a patch beside it.
  expect([existsSync(made.copy), existsSync(`${made.copy}.patch`)]).toEqual([stays, false])
})
