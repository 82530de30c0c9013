/*
 * Checks both ways of finding what a command writes: from its text alone, and by comparing files
 * before and after it has run. The second way is tried in a real git repository in a temporary
 * folder. The snapshot has to come before the command, since the later comparison is made against
 * it.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import {
  diffShellWriteTargets,
  extractShellCommandWritePaths,
  snapshotShellWriteTargets,
} from './shell-write-targets.ts'

test.for<[string, string[]]>([
  ['echo a > out.txt', ['out.txt']],
  ['make | tee -a ./log.txt', ['log.txt']],
  [`python3 -c "open('report.md', 'w')"`, ['report.md']],
  ['run --in=src/a.ts 2>&1 > /dev/null; sed -i s/a/b/ b.ts;', ['src/a.ts', 'b.ts']],
  ['cp ../a.ts node_modules/b.js; curl https://x.example/a.txt > build/c.txt', []],
  ['ls -la', []],
])('%s', ([command, files]) => {
  expect(extractShellCommandWritePaths(command, '/work')).toEqual(files)
})

test('tells what a command has changed', async () => {
  const cwd = mkdtempSync(path.join(tmpdir(), 'vantrel-writes-'))
  onTestFinished(() => rmSync(cwd, { recursive: true }))
  const run = (command: string) => execFileSync('/bin/sh', ['-c', command], { cwd, stdio: 'ignore' })
  // Git ignores `tracked`, and the pattern for `tee` takes only the first name behind it, so
  // `tracked` is found by `trackedRelPaths` alone.
  run('git init; echo 1 > dirty; echo 1 > same; echo 1 > tracked; echo tracked > .gitignore')
  const command = 'echo 2 | tee dirty tracked new; rm same'
  const before = await snapshotShellWriteTargets({ cwd, command, trackedRelPaths: ['./tracked'] })
  run(command)
  const changed = await diffShellWriteTargets({ cwd, command, before, initialDirtyPaths: new Set() })
  expect(changed.toSorted()).toEqual(['dirty', 'new', 'tracked'])
  // With an empty snapshot, a file that is dirty now counts as changed unless it was dirty before
  // the session.
  const known = { cwd, command: 'ls', before: { dirtyPaths: [], fileStates: new Map() } }
  expect(await diffShellWriteTargets({ ...known, initialDirtyPaths: new Set(['new', 'dirty']) })).toEqual([
    '.gitignore',
  ])
})
