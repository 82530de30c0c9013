/*
 * Lets a turn fail to store its end, because triggers set through a second connection refuse the
 * inserts, and checks that this end reaches the transcript later. The scripted answer pauses
 * halfway, so that the triggers are in place before the turn ends.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { startTestEngine } from '../test-engine.ts'

test('what a full disk does not take is stored once there is room', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-disk-'))
  const database = join(folder, 'engine.db')
  const full = Promise.withResolvers<void>()
  const engine = await startTestEngine({
    database,
    answers: [['Half ', { until: full.promise }, 'and whole.'], ['Here.']],
  })
  await engine.prompt('Tell me')
  await engine.event('session.text.delta')

  // Triggers refuse what is written, as a disk without room does.
  const disk = new DatabaseSync(database)
  const refuse = `BEGIN SELECT raise(ABORT, 'database or disk is full'); END`
  for (const table of ['message', 'part', 'inbox']) {
    disk.exec(`CREATE TRIGGER full_${table} BEFORE INSERT ON ${table} ${refuse}`)
  }
  // Only now does the rest of the answer arrive, so the turn ends while no row can be added.
  full.resolve()
  await engine.wait()
  const error = { message: 'The end of the turn could not be stored: database or disk is full' }
  expect(engine.events.at(-1)).toMatchObject({ type: 'session.execution.failed', data: { error } })
  // The runner first tries again to store the end it still holds, and that failure rejects the
  // prompt.
  await expect(engine.prompt('And now?')).rejects.toThrow('database or disk is full')

  for (const table of ['message', 'part', 'inbox']) disk.exec(`DROP TRIGGER full_${table}`)
  disk.close()
  // Admitting this prompt stores the kept end first, which is why the failed idle entry stands
  // before the new question below.
  await engine.ask('Are you there?')
  expect(await engine.transcript()).toMatchObject([
    { text: 'Tell me' },
    { parts: [{ text: 'Half and whole.' }] },
    { type: 'idle', outcome: 'failed', error },
    { text: 'Are you there?' },
    { parts: [{ text: 'Here.' }] },
    { type: 'idle', outcome: 'succeeded' },
  ])
  await engine.close()
  await rm(folder, { recursive: true })
})
