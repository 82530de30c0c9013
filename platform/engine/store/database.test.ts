import { mkdtemp, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { startTestEngine } from '../test-engine.ts'

test('room that nothing needs any more goes back to the disk, also from an older file', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-room-'))
  const database = join(folder, 'engine.db')
  const older = new DatabaseSync(database)
  older.exec('CREATE TABLE older (id INTEGER)')
  older.close()
  await (await startTestEngine({ database })).close()

  const size = 5 * 1024 ** 2
  const filled = new DatabaseSync(database)
  filled.prepare('INSERT INTO blob VALUES (?, ?)').run('unused', new Uint8Array(size))
  filled.close()
  expect((await stat(database)).size).toBeGreaterThan(size)
  const { close } = await startTestEngine({ database })
  const look = new DatabaseSync(database)
  await expect.poll(() => look.prepare('PRAGMA page_count').get()?.page_count).toBeLessThan(100)
  look.close()
  await close()
  expect((await stat(database)).size).toBeLessThan(size / 5)
  await rm(folder, { recursive: true })
})
