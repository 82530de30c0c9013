/*
 * Puts a table of tool calls to the approval rules and compares their verdicts. The worktree is a
 * real temporary folder, because the rules resolve paths on disk. A row names only the fields that
 * matter to it, and the test fills in harmless values for the rest.
 */
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { type DelegateToolCall, isDelegateToolCallAutoApprovable } from './auto-approval.ts'

const worktreeRoot = mkdtempSync(path.join(tmpdir(), 'vantrel-approval-'))
afterAll(() => rmSync(worktreeRoot, { recursive: true }))
// `way-out/new.ts` looks like a path inside the worktree but resolves to the temporary folder
// above it, so its row expects a refusal.
symlinkSync(tmpdir(), path.join(worktreeRoot, 'way-out'))
vi.stubEnv('TAVILY_API_KEY', 'secret')
afterAll(() => void vi.unstubAllEnvs())

const edits = (...filePaths: string[]) => ({ toolOrTitle: 'Edit', filePaths })
const runs = (commandText: string) => ({ toolOrTitle: 'Bash', commandText })

// Several rows differ in one detail: `find build -delete` is refused for sweeping, while the one
// narrowed by `-name` passes. In `git -C . commit -m push` the word push is only a message.
test.each<[Partial<DelegateToolCall>, boolean]>([
  [runs('npm test'), true],
  [runs('rm old.txt'), true],
  [runs('rm -Rf build'), false],
  [runs('find build -delete'), false],
  [runs("find build -name '*.map' -delete"), true],
  [runs('cd build && rm -v -fr .'), false],
  [runs('make; git  push origin'), false],
  [runs('git -C . --no-pager push'), false],
  [runs('git -C . commit -m push'), true],
  [runs('bash -lc "git push"'), false],
  [runs('(cd build; /bin/rm -rf .)'), false],
  [runs('echo `/usr/bin/sudo id`'), false],
  [runs('echo $TAVILY_API_KEY'), false],
  [runs('gh pr view 12'), true],
  [runs('gh pr merge 12'), false],
  [edits('src/new/a.ts', path.join(worktreeRoot, 'b.ts')), true],
  [{ toolOrTitle: 'Write src/a.ts', filePaths: ['src/a.ts'] }, true],
  [{ toolOrTitle: 'git push origin main', filePaths: ['.'] }, false],
  [{ toolOrTitle: 'Run rm -rf build', filePaths: ['build'] }, false],
  [edits('src/a.ts', '../outside.ts'), false],
  [edits('../no such file.ts'), false],
  [edits('way-out/new.ts'), false],
  [{ ...edits('a.ts'), readOnlyMode: true }, false],
  [{ ...runs('ls'), readOnlyMode: true }, true],
  [{ ...runs('mv a.ts b.ts'), readOnlyMode: true }, false],
  [{ ...runs('git log | sort -oa'), readOnlyMode: true }, false],
  [{ ...runs("echo 'x; id > f' | xargs -I% sh -c 'ls %'"), readOnlyMode: true }, false],
  [{ toolOrTitle: 'Publish' }, false],
  [{ ...runs('ls'), hasSecurityWarning: true }, false],
])('%o may run unasked: %s', async (call, expected) => {
  // The row is spread last below, so that its fields win over these.
  const plain = { commandText: '', filePaths: [], worktreeRoot, hasSecurityWarning: false, readOnlyMode: false }
  expect(await isDelegateToolCallAutoApprovable({ toolOrTitle: '', ...plain, ...call })).toBe(expected)
})
