/*
 * Checks which calls and commands count as changing files, and which paths they name. The commands
 * are judged by their text alone; none is run.
 */
import { expect, test } from 'vitest'
import { editTargets, isMutatingCall, isWritingShellCommand } from './tool-calls.ts'

// Redirections to a descriptor or to /dev/null are taken out first, so `2>&1` alone writes
// nothing, while `>> log` beside it still counts.
test.each([
  ['npm test 2>&1 | tail -5', false],
  ['make &> /dev/null', false],
  ['sed -n 1,20p a | grep -i b', false],
  ['grep "a => b" src', false],
  ['echo hi > notes', true],
  ['make >> log 2>&1', true],
  ['sed -i s/a/b/ a', true],
  ['node --input-type=module -e "1"', true],
  ['git checkout main -- a', true],
  ['git checkout main', false],
  ['cd a && rm -rf b', true],
])('the command %j writes: %s', (command, writes) => {
  expect(isWritingShellCommand(command)).toBe(writes)
})

test('what a call changes', () => {
  const patchText = ['*** Begin Patch', '*** Update File: old.ts', '*** Move to: new.ts', '*** Delete File: old.ts']
  // `old.ts` is named twice but listed once, at its first place.
  expect(editTargets('patch', { patchText: patchText.join('\n') })).toEqual(['old.ts', 'new.ts'])
  expect(editTargets('write', { filePath: ' a.ts ' })).toEqual(['a.ts'])
  expect(editTargets('read', { path: 'a.ts' })).toEqual([])
  expect(isMutatingCall('call_dynamic_tool', { toolName: 'Edit' })).toBe(true)
  expect(isMutatingCall('shell', { command: 'ls' })).toBe(false)
})
