/*
 * Checks FeatureSet by itself and then inside a running test runtime. The first two tests build
 * sets from small literal features and look at name clashes, failures and the order of closing.
 * The last one goes through the page: words typed with a slash reach a command, and its outcome
 * comes back as events of the conversation.
 */
import { expect, test, vi } from 'vitest'
import { FeatureSet, type ProgramFeature } from './feature-set.ts'
import { startTestRuntime } from './runtime.fixture.ts'

const answer = async () => ({ ok: true })

test('two features that answer one call, or one command, fail the start', () => {
  const asks = { invokes: { ideRing: answer } }
  // The twins stand apart in the list, with another feature between them, so the clash is found
  // across the whole list and not just between neighbours.
  expect(() => new FeatureSet([asks, { invokes: { ideKnock: answer } }, asks])).toThrow('ideRing')
  const types = { commands: { ring: async () => '' } }
  expect(() => new FeatureSet([types, types])).toThrow('ring')
})

test('a feature that fails keeps the others from nothing, and the first one ends last', async () => {
  const ends: string[] = []
  // Fails in both ways, by a direct throw in `onFocus` and by rejected promises in `state` and
  // `close`.
  const broken: ProgramFeature = {
    onFocus() {
      throw new Error('No focus.')
    },
    state: () => Promise.reject(new Error('No state.')),
    close: () => Promise.reject(new Error('No end.')),
  }
  const onFocus = vi.fn()
  const features = new FeatureSet([
    { close: () => void ends.push('first') },
    broken,
    { onFocus, isBusy: () => true, state: async () => ({ bells: 2 }), close: () => void ends.push('last') },
  ])
  features.tell('onFocus')
  expect(onFocus).toHaveBeenCalledOnce()
  expect([features.isBusy(), await features.gather('state')]).toEqual([true, { bells: 2 }])
  await features.close()
  // The broken one closes between these two, so 'first' also shows that its rejection didn't stop
  // the round.
  expect(ends).toEqual(['last', 'first'])
})

test('what a feature answers to typed words comes as an answer of the conversation', async () => {
  const { page, runtime, say } = await startTestRuntime()
  const commands = {
    ring: async ({ text }: { text: string }) => `Heard ${text}`,
    wait: ({ signal }: { signal: AbortSignal }) =>
      new Promise<string>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
  }
  Object.assign(runtime.features, { commands })
  say({ method: 'submit', id: 'a', conversationId: 'c1', text: '/ring twice' })
  expect(page.told).toEqual([{ id: 'a', accepted: true }])
  await page.hears({ kind: 'reply', text: 'Heard /ring twice', conversationId: 'c1' })
  await page.hears({ kind: 'ended', ending: 'finished' })
  say({ method: 'submit', conversationId: 'c1', text: '/wait' })
  // The waiting command settles through its signal alone, so the ending below shows that the
  // interrupt reached it.
  say({ method: 'interrupt', conversationId: 'c1' })
  await page.hears({ kind: 'ended', ending: 'interrupted' })
})
