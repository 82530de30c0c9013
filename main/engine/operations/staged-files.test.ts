/*
 * Runs `noteStaged` on a real git repository in a temporary folder, and lets git's own status tell
 * what is left in the index.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { noteStaged } from './staged-files.ts'

test('what was taken back is no longer staged, and what the person has staged is', async () => {
  const root = mkdtempSync(path.join(tmpdir(), 'staged-'))
  onTestFinished(() => rmSync(root, { recursive: true }))
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.example', ...args], { cwd: root, encoding: 'utf8' })
  const write = (name: string, text: string) => writeFileSync(path.join(root, name), text)
  mkdirSync(path.join(root, 'src'))
  git('init', '--quiet')
  for (const name of ['src/old.ts', 'src/edited.ts', 'plan.md']) write(name, 'old')
  git('add', '-A')
  git('commit', '--quiet', '-m', 'first')

  write('plan.md', 'of the person')
  rmSync(path.join(root, 'src/old.ts'))
  // Brackets have a meaning in git's path patterns, so this name also tries the literal matching.
  for (const name of ['src/edited.ts', 'src/new [1].ts']) write(name, 'of the agent')
  git('add', '-A')
  const unstage = await noteStaged(path.join(root, 'src'))
  // Only the working tree goes back here; the index holds the agent's versions until `unstage`
  // runs.
  for (const name of ['src/old.ts', 'src/edited.ts']) write(name, 'old')
  rmSync(path.join(root, 'src/new [1].ts'))
  await unstage()
  // `M` in the first column is a staged change, the blank after it a working file that equals the
  // index.
  expect(git('status', '--porcelain')).toBe('M  plan.md\n')
})
