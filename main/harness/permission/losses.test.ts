/*
 * Checks for which shell commands `withLosses` adds the effect `loses`. `project` writes files to
 * a temporary folder, and its `losing` judges commands there without running them, so one folder
 * serves several lists. The start of the chat decides whose a file unknown to git is: with `later`
 * the files are older than the chat, with 0 they are younger.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { effectsOfCommand } from '../../exec/effects/effects-of-command.ts'
import { placesHere } from '../../exec/effects/places.ts'
import { withLosses } from './losses.ts'

async function project(files: Record<string, string>) {
  const cwd = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-losses-')))
  onTestFinished(() => rm(cwd, { recursive: true }))
  for (const [name, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(cwd, name)), { recursive: true })
    await writeFile(path.join(cwd, name), text)
  }
  const places = placesHere([cwd], [])
  /** Of these commands, those by which something is lost, in a chat that began at the given time. */
  const losing = async (begun: number, commands: string[]) => {
    // Without `isOfAgents`, whatever came into being after `begun` counts as the agents'.
    const judged = commands.map((command) => withLosses(effectsOfCommand(command, cwd, places), { cwd, places, begun }))
    const effects = await Promise.all(judged)
    return commands.filter((_, index) => effects[index]!.some(({ effect }) => effect === 'loses'))
  }
  return { cwd, losing }
}
const later = Date.now() + 1_000_000_000

test("new files that the chat has found are the person's, also where git doesn't know them", async () => {
  const { cwd, losing } = await project({
    'known.txt': '',
    'src/a.ts': '',
    'src/b.ts': '',
    'new/a.md': '',
    '.env': '',
    'data/a.csv': '',
    'dist/a.js': '',
    '.gitignore': '.env\ndata',
  })
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.c', ...args], { cwd })
  git('init', '-q')
  git('add', 'known.txt', 'src', '.gitignore')
  git('commit', '-qm', 'first')
  const commands = [
    'rm known.txt',
    'rm new/a.md',
    'rm -r new',
    'rm .env',
    'rm -r data',
    'rm -rf dist',
    'rm *.md',
    'rm -rf ./*',
    'rm .env*',
  ]
  // Of the others, `known.txt` is committed, `dist` is a name that programs make anew, and `*.md`
  // stays in the top folder, where no such file lies.
  const ofPerson = ['rm new/a.md', 'rm -r new', 'rm .env', 'rm -r data', 'rm -rf ./*', 'rm .env*']
  expect(await losing(later, commands)).toEqual(ofPerson)
  expect(await losing(0, commands)).toEqual([])
  // Git knows this file, so its status is neither `??` nor `!!`, and it counts as lost without a
  // look at its birth time. That is why 0 as the start no longer helps. `rm src/{b,c}.ts` passes
  // it by.
  await writeFile(path.join(cwd, 'src/a.ts'), 'changed')
  const ofChanged = ["find . -name '*.ts' -delete", 'rm src/{a,b}.ts', 'rm src/*.ts']
  expect(await losing(0, [...ofChanged, 'rm *.ts', 'rm src/{b,c}.ts'])).toEqual(ofChanged)
  // Each of these reaches the changed `src/a.ts`. In the third, `-delete` belongs only to the test
  // after `-o`, so it takes the `.ts` files and not the `.md` ones.
  const ofOthers = [
    "find . ! -name '*.md' -delete",
    "find . -type f -not \\( -name '*.md' -o -name '*.js' \\) -delete",
    "find . -name '*.md' -o -name '*.ts' -delete",
  ]
  const sparing = "find . -name '*.md' ! -name '*.ts' -delete"
  expect(await losing(0, [...ofOthers, sparing])).toEqual(ofOthers)
})

test('where git gives no answer, all may be lost', async () => {
  const { cwd, losing } = await project({ 'a.txt': '' })
  execFileSync('git', ['init', '-q'], { cwd })
  // `rev-parse` still finds the repository, but `git status` fails on such an index. That alone
  // counts as a loss, even for a file younger than the chat.
  await writeFile(path.join(cwd, '.git/index'), 'broken')
  expect(await losing(0, ['rm a.txt'])).toEqual(['rm a.txt'])
})

test('without a repository nothing brings a file back', async () => {
  const { losing } = await project({ 'a.txt': '', 'build/a.js': '', 'a/b/c/d.rtf': '' })
  const ofPerson = ['rm a.txt', 'rm *.txt', "find . -name '*.rtf' -delete"]
  // `b.txt` doesn't exist and so has no birth time, and the search for `*.js` doesn't go into
  // `build`.
  const commands = [...ofPerson, 'rm -rf build', 'rm b.txt', 'touch a.txt', "find . -name '*.js' -delete"]
  expect(await losing(later, commands)).toEqual(ofPerson)
  expect(await losing(0, commands)).toEqual([])
})
