/*
 * Runs typed prompts through the two slash-command parsers and checks the result. A row lists just
 * the fields it is about, because `toMatchObject` ignores the others. A row with null stands for
 * text that must stay an ordinary prompt.
 */
import { expect, test } from 'vitest'
import { parseDelegateSlashCommand } from './delegate-command.ts'
import { parseTBenchCommand } from './tbench-command.ts'

// Flags count only before the task: `--verbose` is unknown and begins it, while `--effort huge` is
// taken off and sets nothing. Of two mentions the later entry of the name table wins, wherever
// they stand in the text. 70 letters exceed the limit of 64, so 61 and an ellipsis remain.
test.each([
  ['/claude --plan', { kind: 'direct_missing_task', delegateId: 'claude' }],
  [
    '/Claude --worktree=fix-1 --model sonnet --effort XHIGH --accept-edits add tests',
    { task: 'add tests', worktree: 'fix-1', model: 'sonnet', effort: 'xhigh', permissionMode: 'acceptEdits' },
  ],
  ['/claude --verbose fix it', { task: '--verbose fix it' }],
  ['/delegate agy --no-worktree bump deps', { delegateId: 'antigravity', worktree: false, task: 'bump deps' }],
  ['/agy --effort huge do --plan it', { task: 'do --plan it' }],
  [`@claude ${'x'.repeat(70)}`, { kind: 'direct', description: `${'x'.repeat(61)}…` }],
  ['ask @claude or (@agy) to look', { kind: 'inline_mention', delegateId: 'antigravity' }],
  ['see @claude.', { kind: 'inline_mention', delegateId: 'claude' }],
  ['/claudefix it, me@claude, @claudette', null],
  ['/delegate gemini x', null],
])('delegates: %s', (text, expected) => {
  const command = parseDelegateSlashCommand(text)
  if (expected) expect(command).toMatchObject(expected)
  else expect(command).toBeNull()
})

// Flags are taken out anywhere in the first line, before the subcommand is looked up; later lines
// stay guidance, even `--no-verify`. An unknown suite leaves `--suite` as an ordinary word, here
// the task.
test.each([
  ['/tb  ', { subcommand: 'list', suite: 'auto', filter: '' }],
  ['/tb ls tb2 git hooks', { subcommand: 'list', suite: 'tb2', filter: 'git hooks' }],
  ['/tbench fix-git --no-verify be brief', { subcommand: 'run', noVerify: true, extraPrompt: 'be brief' }],
  ['/tbench run fix-git --load-only', { subcommand: 'load', taskQuery: 'fix-git' }],
  ['/tbench run', { subcommand: 'list' }],
  ['/tbench load', { subcommand: 'help' }],
  ["/tbench 'my task' now\nfocus on tests", { taskQuery: 'my task', extraPrompt: 'now\nfocus on tests' }],
  ['/tbench --suite=v2 random security', { subcommand: 'random', suite: 'tb2', filter: 'security' }],
  ['/tbench --suite bogus', { subcommand: 'run', taskQuery: '--suite', extraPrompt: 'bogus' }],
  ['/tbench verify fix-git --no-verify', { subcommand: 'verify', taskQuery: 'fix-git', noVerify: false }],
  ['/tbench constructor\n--no-verify', { subcommand: 'run', noVerify: false, extraPrompt: '--no-verify' }],
  ['/tbenchlist', null],
])('Terminal-Bench: %s', (text, expected) => {
  const command = parseTBenchCommand(text)
  if (expected) expect(command).toMatchObject(expected)
  else expect(command).toBeNull()
})
