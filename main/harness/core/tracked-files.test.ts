import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createHarnessSessionState } from './harness-session.ts'
import { recordTrackedFile } from './tracked-files.ts'

test('a file that was edited once stays edited, and each edit begins a new epoch', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-tracked-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const state = createHarnessSessionState(folder)
  await recordTrackedFile(state, 'a.ts', false)
  expect(state.trackedFiles.get('a.ts')).toMatchObject({ edited: false, existsAtLastTouch: false, diskHash: '' })

  await writeFile(path.join(folder, 'a.ts'), 'one')
  await recordTrackedFile(state, path.join(folder, 'a.ts'), true)
  await recordTrackedFile(state, 'a.ts', false)
  await recordTrackedFile(state, '', true)
  expect([...state.trackedFiles.values()]).toMatchObject([
    { relPath: 'a.ts', edited: true, editCount: 1, recencySeq: 3, diskHash: expect.stringMatching(/^[0-9a-f]{16}$/) },
  ])
  expect(state.editEpoch).toBe(1)
})
