/*
 * Tries the store on real temporary folders: conflicting writes, copies of other stores, names,
 * quota, secrets and pins. Some tests write through the store; others change the disk behind its
 * back and then report the change, as an agent's tools would cause it. Each test opens a store of
 * its own through openStore, which also cleans up after it.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { AgentStore, openAgentStore } from './agent-store.ts'

async function openStore(quotaBytes?: number) {
  const storeRoot = await mkdtemp(path.join(tmpdir(), 'vantrel-store-'))
  const store = new AgentStore({ storeRoot, quotaBytes })
  // The store is closed before its folder goes, because the index database lies inside that
  // folder.
  onTestFinished(async () => {
    await store.close()
    await rm(storeRoot, { recursive: true })
  })
  return { store, storeRoot, place: (name: string) => path.join(store.filesDir, name) }
}

test('a write that knows only an old state is refused', async () => {
  const { store, place } = await openStore()
  // Backslashes become slashes and the leading one is dropped, which gives 'notes/a'. The null
  // base says that no such file is expected.
  const first = await store.writeFile({ relPath: '\\notes\\a', content: 'hello', baseEtag: null })
  expect(first).toMatchObject({ ok: true, relPath: 'notes/a', liveBytes: 5 })
  const etag = '"sha256:2cf24dba5fb0a30e26e83b2ac5b9e29e:5"'
  const again = { relPath: 'notes/a', content: 'hello you' }
  const conflict = { reason: 'etag_conflict', currentEtag: etag }
  expect(await store.writeFile({ ...again, baseEtag: null })).toMatchObject(conflict)
  expect(await store.writeFile({ ...again, baseEtag: etag })).toMatchObject({ ok: true, liveBytes: 9 })
  // The record also remembers the state that the last write started from.
  expect(await store.getFileRecord('notes/a')).toMatchObject({ baseEtag: etag })
  expect(readFileSync(place('notes/a'), 'utf8')).toBe('hello you')
})

test('a new store begins with the files of another one, and goes its own way', async () => {
  const { store, storeRoot } = await openStore()
  await store.writeFile({ relPath: 'notes/a', content: 'hello' })
  const place = { storeRoot: path.join(storeRoot, 'new'), beginsAs: storeRoot }
  // Both calls find no store yet and make a copy each. One copy gets the place; the other call has
  // to drop its own and open the store that is there.
  const [copy, same] = await Promise.all([openAgentStore(place), openAgentStore(place)])
  expect([readFileSync(path.join(copy.filesDir, 'notes/a'), 'utf8'), await copy.getLiveBytes()]).toEqual(['hello', 5])
  await copy.writeFile({ relPath: 'notes/a', content: 'mine' })
  await Promise.all([copy.close(), same.close()])

  // Opening again mustn't copy again: 'mine' with 4 bytes is still here, and 'hello' with 5 in the
  // first store.
  const again = await openAgentStore(place)
  expect([await again.getLiveBytes(), await store.getLiveBytes()]).toEqual([4, 5])
  await again.close()
  // The copy that lost the race would show up here as a folder beside 'new'.
  expect(readdirSync(storeRoot).toSorted()).toEqual(['.sync', 'files', 'new'])
})

test('names lead nowhere else', async () => {
  const { store, storeRoot } = await openStore()
  for (const relPath of ['a/../b', './a', 'a//b', 'a/', '.sync/index.sqlite', ' ', 'a\0']) {
    expect(await store.writeFile({ relPath, content: '' })).toMatchObject({ reason: 'invalid_path' })
  }
  // This file exists but lies outside the files folder. It has to be refused before the store
  // could remove it as a file without room.
  const outside = path.join(storeRoot, '.sync', 'index.sqlite')
  expect(await store.reconcileDiskMutation(outside)).toMatchObject({ reason: 'invalid_path' })
  expect(existsSync(outside)).toBe(true)
})

test('all files together stay within the quota', async () => {
  // A quota of 10 is raised to the smallest one, 1,024 bytes.
  const { store, place } = await openStore(10)
  const write = (relPath: string, size: number) => store.writeFile({ relPath, content: 'x'.repeat(size) })
  expect(await write('a', 600)).toMatchObject({ ok: true })
  // The old size of a replaced file doesn't count: 600 - 600 + 1,000 fits, although 600 + 1,000
  // wouldn't.
  expect(await write('a', 1000)).toMatchObject({ ok: true, liveBytes: 1000 })
  expect(await write('b', 2000)).toEqual({
    ok: false,
    reason: 'quota_exceeded',
    message: `Refused: write to 'b' (2,000 bytes) exceeds store quota (1,024 bytes). Delete obsolete store files first.`,
    liveBytes: 1000,
    quotaBytes: 1024,
  })
  // 1,000 - 1,000 + 1,025 is one byte too many.
  expect(await store.checkQuotaForWrite('a', 1025)).toMatchObject({ allowed: false, projectedBytes: 1025 })

  // With 'new' the total would be 1,100 bytes, and so it would with the larger 'a'. The unknown
  // file is removed, while the known one stays on the disk and the total keeps its recorded 1,000.
  writeFileSync(place('new'), 'x'.repeat(100))
  writeFileSync(place('a'), 'x'.repeat(1100))
  for (const name of ['new', 'a']) {
    expect(await store.reconcileDiskMutation(place(name))).toMatchObject({ reason: 'quota_exceeded', liveBytes: 1000 })
  }
  expect(readdirSync(store.filesDir)).toEqual(['a'])
  rmSync(place('a'))
  expect(await store.reconcileDiskMutation(place('a'))).toMatchObject({ ok: true, sizeBytes: 0, liveBytes: 0 })
  expect(await store.getFileRecord('a')).toBeNull()
})

test('a write that the disk refuses leaves no record', async () => {
  const { store, place } = await openStore()
  // 'a' is a file, so no folder of that name can be made for 'a/b'.
  writeFileSync(place('a'), '')
  await expect(store.writeFile({ relPath: 'a/b', content: 'x' })).rejects.toThrow()
  expect(await store.getFileRecord('a/b')).toBeNull()
  expect(await store.getLiveBytes()).toBe(0)
})

test('files with secrets stay on this computer, also large ones', async () => {
  const { store, place } = await openStore()
  const secret = `xoxb-${'1'.repeat(12)}`
  // Over 256 KiB, so this one is read in a thread. The secret stands at the very end, which a look
  // at the beginning alone would miss.
  writeFileSync(place('large'), `${' '.repeat(300_000)}${secret}`)
  expect(await store.reconcileDiskMutation(place('large'))).toMatchObject({ syncBlockedSecret: 'Slack token' })
  for (const relPath of ['later', 'plain']) await store.writeFile({ relPath, content: 'x' })
  // Changed without telling the store, so its record still shows no secret; preparing the batch
  // has to look again.
  writeFileSync(place('later'), secret)
  expect(await store.prepareCloudSyncBatch()).toMatchObject({
    uploadable: [{ relPath: 'plain', absPath: place('plain'), sizeBytes: 1 }],
    blockedSecrets: [
      { relPath: 'large', secretKind: 'Slack token' },
      { relPath: 'later', secretKind: 'Slack token' },
    ],
  })
})

test('a pin ends by itself', async () => {
  const { store } = await openStore()
  const now = Date.now()
  await store.acquirePin('engine:ses_one', 10)
  // A lease of 10 ms still holds after 500 ms and is over after 5,000, so a very short one lasts
  // longer than asked for.
  expect(await Promise.all([now + 500, now + 5000].map((time) => store.hasActivePin(time)))).toEqual([true, false])
  await store.acquirePin('engine:ses_one')
  // Five hours lie within the usual six.
  expect(await store.hasActivePin(now + 5 * 3_600_000)).toBe(true)
  await store.releasePin('engine:ses_one')
  expect(await store.hasActivePin()).toBe(false)
})
