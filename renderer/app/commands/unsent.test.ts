import { Effect, Layer } from 'effect'
import { expect, test } from 'vitest'
import { LocalCache } from '../../cloud/sync/local-cache.ts'
import { OfflineOutbox, Outbox } from '../../cloud/sync/offline-outbox.ts'
import { CloudWriter } from './cloud-writer.ts'
import { keepDraft, keepQueue, readUnsent } from './unsent.ts'

test('what was typed without an account goes along into it, and nobody else finds it', async () => {
  const services = Layer.merge(Layer.succeed(Outbox)(new OfflineOutbox(new LocalCache())), CloudWriter.layer)
  const queue = [{ id: 'q', conversationId: 'c', text: 'Then paint it', createdAtMs: 1 }]
  const unsent = { place: { conversationId: 'c', draft: 'Mend the roof', turnId: '' }, queue }
  const kept = Effect.gen(function* () {
    for (const accountId of ['', 'ada']) {
      yield* keepDraft(accountId, 'c', 'Mend the roof')
      yield* keepQueue(accountId, queue)
    }
    return [yield* readUnsent('ada'), yield* readUnsent('')]
  })
  expect(await Effect.runPromise(Effect.provide(kept, services))).toEqual([unsent, { place: null, queue: [] }])
})
