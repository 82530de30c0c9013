import fs from 'node:fs'
import { appendFile, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Answer } from '#test/peers/chat-model.ts'
import { forgetSessionState } from '../../base/session-state.ts'
import { buildCompactionSummary } from '../compaction/compaction-summary.ts'
import { startTestHarness } from '../harness.fixture.ts'
import { summaryInput } from '../turn/summary-input.ts'

const call = (name: string, input: object) => [{ call: name, input }]
const read = call('read', { path: 'plan.md' })
const readPart = call('read', { path: 'plan.md', limit: 1 })
const write = call('write', { path: 'plan.md', content: 'Tiles' })
const edit = call('edit', { path: 'plan.md', oldString: 'Roof', newString: 'Dach' })
const patch = call('patch', {
  patchText: '*** Begin Patch\n*** Update File: plan.md\n-Roof\n+Dach\n*** End Patch',
})
const adds = call('shell', { command: 'echo Paint >> plan.md' })
const refused = 'plan.md has changed on disk'

/** What the agent does in each turn, and how its last call ends. Somebody adds a line after the first one. */
test.each<[string, Answer[][], string]>([
  ['to what it has read', [[read], [write]], refused],
  ['and a command adds another one', [[read], [adds, write]], refused],
  ['and it edits another one', [[read], [edit, edit], [write]], refused],
  ['and it patches another one', [[read], [patch], [write]], refused],
  ['and it reads only another one', [[read], [readPart], [write]], 'before you replace'],
  ['and it reads and edits only another one', [[read], [readPart, edit], [write]], 'before you replace'],
  ['and it looks again', [[read], [edit, read], [write]], 'Wrote'],
  ['to what it has read in part', [[readPart], [write]], 'before you replace'],
  ['to what it has never read', [[], [adds, write]], 'Wrote'],
])('a line that somebody adds %s', async (_, turns, last) => {
  for (const isRestarted of [false, true]) {
    const answers = turns.flatMap((calls) => [...calls, ['Done.']])
    const { ask, folder, results, sessionID } = await startTestHarness({ answers })
    const file = path.join(folder, 'plan.md')
    await writeFile(file, 'Roof\n')
    for (const turn of turns.keys()) {
      if (turn === 1) await appendFile(file, 'Walls\n')
      if (isRestarted) forgetSessionState(sessionID)
      await ask('Go on.')
    }
    expect((await results()).at(-1)).toContain(last)
  }
})

/** From now on nobody who asks for what lies in a folder gets an answer. */
function fallSilent(folder: string): void {
  const { promises } = fs
  const own = { ...promises }
  for (const name of ['realpath', 'stat', 'lstat', 'readFile', 'readdir', 'readlink'] as const) {
    const ask = promises[name] as (...given: unknown[]) => Promise<unknown>
    const answer = async (...given: unknown[]) => {
      if (String(given[0]).startsWith(folder)) return new Promise(() => {})
      if (name === 'realpath' && (await own.readlink(String(given[0])).catch(() => '')).startsWith(folder)) {
        return new Promise(() => {})
      }
      return ask(...given)
    }
    Object.assign(promises, { [name]: answer })
  }
  syncBuiltinESMExports()
  onTestFinished(() => {
    Object.assign(promises, own)
    syncBuiltinESMExports()
  })
}

test('a drive that is gone holds up no summary, and after a restart no edit', async () => {
  const drive = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-drive-')))
  onTestFinished(() => rm(drive, { recursive: true }))
  await writeFile(path.join(drive, 'far.md'), 'Cellar\n')
  const answers = [
    call('read', { path: path.join(drive, 'far.md') }),
    call('read', { path: 'linked.md' }),
    read,
    ['Read.'],
    edit,
    ['Done.'],
  ]
  const { ask, folder, harness, results, sessionID } = await startTestHarness({ answers })
  await writeFile(path.join(folder, 'plan.md'), 'Roof\n')
  await symlink(path.join(drive, 'far.md'), path.join(folder, 'linked.md'))
  await ask('Read.')
  fallSilent(drive)
  const input = { ...(await summaryInput(harness, sessionID, 32_768)), messages: [] }
  const { summary } = await buildCompactionSummary(input)
  expect(summary).toMatch(/FILE STALE .*linked\.md/)
  expect(summary).toContain('## File: plan.md')
  forgetSessionState(sessionID)
  await ask('Go on.')
  expect((await results()).at(-1)).toContain('plan.md')
})

test('what the agent has deleted by a command is no news to it', async () => {
  const answers = [read, call('shell', { command: 'rm plan.md' }), ['Done.']]
  const { ask, folder, harness, sessionID } = await startTestHarness({ answers })
  await writeFile(path.join(folder, 'plan.md'), 'Roof\n')
  await ask('Tidy up.')
  const input = { ...(await summaryInput(harness, sessionID, 32_768)), messages: [] }
  const { summary } = await buildCompactionSummary(input)
  expect(summary).toMatch(/FILE EDITED .*plan\.md/)
})
