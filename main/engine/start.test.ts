import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import { define } from '#platform/engine/index.ts'
import { closeEngine } from './close.ts'
import { startTestHost } from './engine-host.fixture.ts'
import { startEngine } from './start.ts'

let host: Awaited<ReturnType<typeof startTestHost>>
afterEach(() => host.close())

const start = () => Effect.runPromise(startEngine(host.ctx))
const startWith = async (effect: () => Effect.Effect<void, unknown>) => {
  host = await startTestHost({ host: { plugins: () => [define({ id: 'test', effect })] } })
}

test('calls share one start, and a failed one can be repeated', async () => {
  let starts = 0
  await startWith(() => (++starts === 1 ? Effect.fail(new Error('Not today.')) : Effect.void))
  let ready = 0
  host.ctx.listeners.add(({ kind }) => {
    if (kind === 'ready') ready += 1
  })

  const failed = await Promise.allSettled([start(), start()])
  expect(failed).toMatchObject(Array(2).fill({ status: 'rejected', reason: { _tag: 'AgentEngineBootError' } }))
  const [first, second] = await Promise.all([start(), start()])
  expect(first).toBe(second)
  expect([starts, ready]).toEqual([2, 1])
})

test('closing ends a start under way, for good', async () => {
  const said: string[] = []
  const say = (word: string) => Effect.sync(() => said.push(word))
  await startWith(() => Effect.ensuring(Effect.andThen(say('started'), Effect.never), say('released')))
  const starting = expect(start()).rejects.toThrow('VantrelEngine is closed.')
  await expect.poll(() => said).toEqual(['started'])
  await Effect.runPromise(closeEngine(host.ctx))
  await starting
  expect(said).toEqual(['started', 'released'])
  await expect(start()).rejects.toThrow('VantrelEngine is closed.')
})
