/*
 * Runs against a real temporary folder, and checks that overlapping looks after its deletion share
 * one newly opened store.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { KeptConversations } from './kept-conversations.ts'

test('after a person has left, all who come at once get the same new folder', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'conversations-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const kept = await KeptConversations.open(folder, 'engine', null)
  const former = await kept.noticeLeaving()
  await rm(folder, { recursive: true })
  // The second look is chained behind the first, so it finds the folder back and returns the same
  // object.
  const [prompt, prewarm] = await Promise.all([kept.noticeLeaving(), kept.noticeLeaving()])
  expect(prompt).toBe(prewarm)
  expect(prompt).not.toBe(former)
})
