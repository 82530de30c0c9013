import { Effect, Layer } from 'effect'
import { expect, test } from 'vitest'
import { LocalCache } from '../../cloud/sync/local-cache.ts'
import { OfflineOutbox, Outbox } from '../../cloud/sync/offline-outbox.ts'
import { CloudWriter } from './cloud-writer.ts'
import { keepDraft, keepLeftDrafts, keepQueue, readUnsent } from './unsent.ts'

test('what was typed goes along into an account and out of it, and nobody else finds it', async () => {
  const services = Layer.merge(Layer.succeed(Outbox)(new OfflineOutbox(new LocalCache())), CloudWriter.layer)
  const queue = [{ id: 'q', conversationId: 'c', text: 'Then paint it', createdAtMs: 1 }]
  const leftDrafts = { b: 'Half a thought' }
  const unsent = { place: { conversationId: 'c', draft: 'Mend the roof', turnId: '' }, queue, leftDrafts }
  const kept = Effect.gen(function* () {
    const found = []
    for (const accountId of ['', 'ada', '']) {
      const owner = { accountId, lastAccountId: 'ada' }
      yield* keepDraft(owner, 'c', 'Mend the roof')
      yield* keepQueue(owner, queue)
      yield* keepLeftDrafts(owner, leftDrafts)
      found.push([yield* readUnsent('ada'), yield* readUnsent('')])
    }
    return found
  })
  const nothing = { place: null, queue: [], leftDrafts: {} }
  const [here, inAccount] = [
    [nothing, unsent],
    [unsent, nothing],
  ]
  expect(await Effect.runPromise(Effect.provide(kept, services))).toEqual([here, inAccount, here])
})
