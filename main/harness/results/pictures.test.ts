/*
 * Sends one photo with each prompt and checks that the last request still carries all of them.
 */
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { startLocalHarness } from '../harness.fixture.ts'

test('a model that sees keeps twelve photos in a small window', async () => {
  // The number right behind the comma makes every photo unique, so finding one in the request
  // can't be mistaken for finding another.
  const photos = Array.from({ length: 12 }, (_, at) => `data:image/jpeg;base64,${at}${'a'.repeat(200_000)}`)
  const { engine, sent, sessionID, wait } = await startLocalHarness({
    input: ['text', 'image'],
    answers: photos.map(() => ['A bird.']),
  })
  for (const [at, uri] of photos.entries()) {
    const files = [{ uri, source: { type: 'inline' } as const, name: `${at}.jpg` }]
    await Effect.runPromise(engine.sessions.prompt({ sessionID, text: 'What is it?', files }))
    await wait()
  }
  const told = JSON.stringify(sent().at(-1))
  expect(photos.filter((photo) => told.includes(photo))).toHaveLength(12)
})
