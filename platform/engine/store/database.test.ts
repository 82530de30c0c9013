/*
 * Checks the database file itself: that unused room is given back, and that programs with
 * different migration steps can share one file. Both tests change the file through a second SQLite
 * handle, beside or between the engine's own.
 */
import { mkdtemp, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { startTestEngine } from '../test-engine.ts'
import { openStore } from './store.ts'

test('room that nothing needs any more goes back to the disk, also from an older file', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-room-'))
  const database = join(folder, 'engine.db')
  const older = new DatabaseSync(database)
  // A table made first fixes the page size and vacuum mode, so the engine has to rewrite this file
  // when it closes.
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
  // Polled, as the room goes back while the engine runs. 100 pages of 2048 bytes are about 200 KB.
  await expect.poll(() => look.prepare('PRAGMA page_count').get()?.page_count).toBeLessThan(100)
  look.close()
  await close()
  // Measured after the close, which empties the log into the file.
  expect((await stat(database)).size).toBeLessThan(size / 5)
  await rm(folder, { recursive: true })
})

test.each([
  ["yesterday's program", 'DROP TABLE engine_steps; UPDATE engine_schema SET version = 7'],
  [
    'one that tells only how far the file is',
    'ALTER TABLE file_change DROP COLUMN begun; UPDATE engine_schema SET version = 8',
  ],
  ["tomorrow's program", 'UPDATE engine_steps SET version = 99'],
])('after %s, a file opens here and there', async (_, work) => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-versions-'))
  const file = join(folder, 'engine.db')
  openStore(file).close()
  const other = new DatabaseSync(file)
  other.exec(work)
  const store = openStore(file)
  expect(store.fileChanges.ofFile('none', '/none')).toEqual([])
  store.close()
  // Opening sets this back to the steps a program must know: the second case goes from 8 to 7.
  expect(other.prepare('SELECT version FROM engine_schema').all()).toEqual([{ version: 7 }])
  other.close()
  await rm(folder, { recursive: true })
})
