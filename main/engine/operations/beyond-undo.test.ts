/*
 * Feeds made-up tool calls to `doneBeyondUndo` and compares the words it gives for what "Undo"
 * can't take back. The cases come in pairs of a kind: calls that must be named, and similar ones
 * that must not.
 */
import { expect, test } from 'vitest'
import type { AssistantPart } from '#platform/engine/index.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import { doneBeyondUndo } from './beyond-undo.ts'

/**
 * The status matters: a memory call counts only once it has completed.
 */
const call = (name: string, input: JsonRecord, metadata?: JsonRecord) =>
  ({
    type: 'tool',
    id: '1',
    name,
    state: { status: 'completed', input, content: [], metadata },
    time: { created: 0 },
  }) as Extract<AssistantPart, { type: 'tool' }>

/**
 * The tool's real name and input lie one level deeper here, and have to be unpacked before the
 * call can be judged.
 */
const gateway = (toolName: string, input: JsonRecord) =>
  call('call_dynamic_tool', { namespace: 'external_agents', toolName, arguments: input })

test.each([
  ['git push', call('shell', { command: 'git push' })],
  ['alembic upgrade head', call('shell', { command: 'alembic upgrade head' })],
  ['git branch -D old', call('shell', { command: 'git branch -D old' })],
  ['git switch old', call('shell', { command: 'git switch old' }, { hasMovedGit: true })],
  ['what agents remember of "units"', call('memory_remember', { key: 'units', value: 'metres' })],
  ['what agents remember of "units"', call('memory_forget', { key: 'units', scope: 'user' })],
  ['what another agent has changed', call('delegate_agent', { prompt: 'Mend it', mode: 'in_place' })],
  ['what another agent has changed', gateway('delegate_claude', { description: 'Mend it' })],
])('"Undo" names %s', async (named, done) => {
  expect(await doneBeyondUndo([done], '/project', false)).toEqual([named])
})

test('"Undo" names nothing that stays within reach, or ends with the chat', async () => {
  // In turn: the script isn't there any more, the memory ends with the session, the delegate isn't
  // `in_place`, the next one has a worktree of its own, and the last only plans.
  const done = [
    call('shell', { command: 'touch a.sh; chmod +x a.sh' }),
    call('memory_remember', { key: 'units', value: 'metres', scope: 'session' }),
    call('delegate_agent', { prompt: 'Mend it' }),
    gateway('delegate_claude', { description: 'Mend it', worktree: true }),
    gateway('delegate_antigravity', { description: 'Look at it', executionMode: 'plan' }),
  ]
  expect(await doneBeyondUndo(done, '/project', false)).toEqual([])
})

test('"Undo" names new rights of a file that is still there', async () => {
  // New rights count only if the file can be found, so this must name a real file in this folder.
  const command = 'chmod 644 beyond-undo.ts'
  expect(await doneBeyondUndo([call('shell', { command })], import.meta.dirname, false)).toEqual([command])
})
