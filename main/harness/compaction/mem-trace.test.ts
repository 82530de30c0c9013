/*
 * Runs the report against real files in a temporary folder: first with the disk as the agent left
 * it, then after changes that the state hasn't been told of. The same file records and commands
 * serve both reports, so the differences come from the disk alone.
 */
import { mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createHarnessSessionState } from '../core/harness-session.ts'
import { noteGone, recordTrackedFile } from '../core/tracked-files.ts'
import { buildMemTraceReport, fingerprintEditedFiles, isReadOnlyExternalCommand } from './mem-trace.ts'

test('what the agent knows is held against the disk', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'mem-trace-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const state = createHarnessSessionState(folder)
  for (const name of ['read', 'edited', 'changed', 'gone']) {
    await writeFile(path.join(folder, name), name)
    await recordTrackedFile(state, name, name === 'edited')
  }
  // By a command, after the agent has read it.
  await recordTrackedFile(state, 'edited', false)
  await writeFile(path.join(folder, 'edited'), 'formatted')
  await recordTrackedFile(state, 'edited', true)
  await rm(path.join(folder, 'gone'))
  // The file is already deleted, so its own path can't be resolved; the folder's can, and the name
  // is joined to it.
  noteGone(state, await realpath(folder).then((real) => path.join(real, 'gone')))
  const files = () => state.trackedFiles.values()
  const repoHash = await fingerprintEditedFiles(files())
  // The default 2 has to equal `state.editEpoch` after the steps above, or `npm test` wouldn't be
  // valid; 0 stands for a run before the edits.
  const ran = (command: string, editEpoch = 2) => ({ command, exitOk: true, editEpoch, repoHash })
  const commands = [ran('npm test'), ran('npm run old', 0), ran('ls -la')]
  const report = async () => {
    const { report, driftCount } = await buildMemTraceReport(files(), commands, state.editEpoch)
    const lines = report.split('\n').slice(1)
    // Keeps the label up to the first bracket, slash or ampersand and what follows the first
    // colon, so the expectations don't depend on the long wording.
    return [driftCount, ...lines.map((line) => `${line.split(/[(/&]/)[0]!.trim()} ${line.split(': ')[1]}`)]
  }

  expect(await report()).toEqual([
    0,
    '- FILE EDITED edited',
    '- FILE EDITED gone',
    '- FILE ALIGNED read',
    '- FILE ALIGNED changed',
    '- CMD VALID `npm test`',
    '- CMD SUPERSEDED `npm run old` (prior exit=OK)',
    '- CMD RECORDED `ls -la`',
  ])
  await rm(path.join(folder, 'changed'))
  // This changes the fingerprint of the edited files, and the vanished `changed` is stale without
  // being edited; either supersedes `npm test`.
  await writeFile(path.join(folder, 'edited'), 'by somebody else')
  expect(await report()).toEqual([
    2,
    '- FILE STALE edited',
    '- FILE STALE changed',
    '- FILE EDITED gone',
    '- FILE ALIGNED read',
    '- CMD SUPERSEDED `npm test` (prior exit=OK)',
    '- CMD SUPERSEDED `npm run old` (prior exit=OK)',
    '- CMD RECORDED `ls -la`',
  ])
  expect(await buildMemTraceReport([], [], 0)).toEqual({ report: '', driftCount: 0 })
})

// `ls -la > list.txt` fits a looking pattern, so only the check for writing commands can refuse
// it. `lsof` fails because `ls` must end at a blank or the end.
test.each([
  ['aws ec2 describe-instances', true],
  ['kubectl delete pod a', false],
  ['ls -la > list.txt', false],
  ['lsof', false],
  ['', false],
])('%s only looks: %s', (command, isLook) => {
  expect(isReadOnlyExternalCommand(command)).toBe(isLook)
})
