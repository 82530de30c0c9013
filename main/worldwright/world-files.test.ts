/*
 * Runs WorldFiles against a real temporary folder, removed once all tests are through. The tests
 * share that folder and one instance, so each sees the files that earlier ones left behind.
 */
import { mkdtemp, readFile, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { WorldFiles } from './world-files.ts'

const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-worlds-'))
afterAll(() => rm(folder, { recursive: true }))
/**
 * The blanks around the path must be trimmed, or the files would land elsewhere than in `folder`.
 */
const files = new WorldFiles({ VX_WORLDWRIGHT_WORLDS_DIR: ` ${folder} ` })

test('a world is kept as it came, under an id that can only name a file of its own', async () => {
  await files.writeWorld(' w_1 ', '{ "tick": 1 }')
  await files.writeWorld('w_2', '{}')
  // w_2 was written later, so only this time, five seconds ahead, puts w_1 first in the list.
  await utimes(path.join(folder, 'w_1.json'), new Date(), new Date(Date.now() + 5000))
  await files.writeMeta('last_world_id', 'w_1')
  await writeFile(path.join(folder, 'notes.txt'), '')
  expect(await files.listWorldIds()).toEqual(['w_1', 'w_2'])
  expect(await files.readWorld('w_1')).toBe('{ "tick": 1 }')
  expect([await files.deleteWorld('w_2'), await files.deleteWorld('w_2'), await files.readWorld('w_2')]).toEqual([
    true,
    false,
    null,
  ])

  // An id has at most 128 characters, so 129 are refused. Writing throws; reading and deleting
  // answer as for a world that isn't there.
  for (const id of ['', '_meta', 'a..b', '../w_1', 'a/b', 'x'.repeat(129)]) {
    await expect(files.writeWorld(id, '{}')).rejects.toThrow(`Invalid worldId: ${id}`)
    expect([await files.readWorld(id), await files.deleteWorld(id)]).toEqual([null, false])
  }
})

test('a refused text leaves the old one, and the last of several writes counts', async () => {
  await Promise.all([1, 2, 3].map((tick) => files.writeWorld('w_3', `{"tick":${tick}}`)))
  await expect(files.writeWorld('w_3', '{"tick":')).rejects.toThrow()
  // The limit counts bytes: 8 Mi of a two-byte letter fill the 16 MiB exactly, and the two quotes
  // exceed it.
  await expect(files.writeWorld('w_3', `"${'é'.repeat(8 * 1024 * 1024)}"`)).rejects.toThrow('exceeds size limit')
  expect(await files.readWorld('w_3')).toBe('{"tick":3}')
})

test('notes are texts; whatever else their file holds is forgotten', async () => {
  const file = path.join(folder, '_meta.json')
  await writeFile(file, '["damaged"]')
  expect(await files.readMeta('last_world_id')).toBeNull()
  await writeFile(file, '{"a":1,"b":"kept"}')
  // Each write reads the whole file and puts it back, so without turns one of the two notes would
  // be lost.
  await Promise.all([files.writeMeta('c', 'one'), files.writeMeta('d', 'two')])
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({ b: 'kept', c: 'one', d: 'two' })
  await expect(files.writeMeta('../d', '')).rejects.toThrow('Invalid meta key')
})
