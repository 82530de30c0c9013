/*
 * Checks on a temporary home folder that stores touch the disk only when they are used and allowed
 * to keep something.
 */
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { LocalStores } from './local-stores.ts'

test('a store is a file from its first use on, or none when nothing is to be kept', async () => {
  const homeDir = await mkdtemp(path.join(tmpdir(), 'vantrel-stores-'))
  onTestFinished(() => rm(homeDir, { recursive: true }))
  const open = (isInMemory: boolean) => new LocalStores({ homeDir, isInMemory, key: () => undefined })
  const said = { source: 'dictation', modelTier: 'on-device', text: 'Buy seeds.' } as const

  const fleeting = open(true)
  fleeting.transcripts.saveTranscript(said)
  fleeting.close()
  expect(await readdir(homeDir)).toEqual([])

  const stores = open(false)
  stores.transcripts.saveTranscript(said)
  stores.close()
  expect(await readdir(path.join(homeDir, '.vantrel'))).toEqual(['transcripts'])
  // `close` has dropped the store, so this getter opens the file anew and the text comes from
  // disk. That second handle is why `close` follows again.
  expect(stores.transcripts.listTranscripts()).toMatchObject([{ text: 'Buy seeds.' }])
  stores.close()
})
