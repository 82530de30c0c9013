/*
 * Makes several worktrees of one fresh repository at once and expects each to succeed with a path
 * of its own.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createDelegateWorktree } from './worktree.ts'

test('agents that begin at the same moment have folders of their own', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'vantrel-worktree-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const project = path.join(home, 'project')
  mkdirSync(project)
  // The identity is given here so that the commit doesn't depend on the git settings of the
  // computer.
  const commit = 'git -c user.name=A -c user.email=a@b.example commit -q --allow-empty -m first'
  execFileSync('/bin/sh', ['-c', `git init -q; ${commit}`], { cwd: project })
  // `true` names no branch, so each name is the prefix and a moment; calls within one millisecond
  // differ because each moment is at least one above the last.
  const made = await Promise.all([1, 2, 3].map(() => createDelegateWorktree(project, true, 'agy/')))
  expect(made.map(({ error }) => error)).toEqual([undefined, undefined, undefined])
  expect(new Set(made.map((each) => each.path)).size).toBe(3)
})
