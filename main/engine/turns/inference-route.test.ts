/*
 * Runs two turns on a test host to check that a turn waits for the local model server, and that a
 * server which can't be reached ends it with its own message.
 */
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import { define } from '#platform/engine/index.ts'
import { QuorlixLocalProvider } from '../../inference/quorlix/quorlix-provider.ts'
import { startTestHost } from '../engine-host.fixture.ts'

let host: Awaited<ReturnType<typeof startTestHost>>
afterEach(() => host.close())

test('a turn begins once the chosen model has told how much it holds', async () => {
  // Falls to 8192 only when `reach` runs. A turn that read the limit earlier would record 262144
  // in `windows`.
  let contextTokens = 262_144
  const windows: number[] = []
  let reach = async () => {
    contextTokens = 8192
    return host.model.url
  }
  // `reach` is looked up at each call, so the function assigned later in the test takes effect on
  // the running host.
  const servers = { ensureQwen4ServerBaseUrl: () => reach(), getQwen4ContextLimit: () => contextTokens }
  const unused = async () => ''
  host = await startTestHost({
    answers: [['Hello.']],
    host: {
      quorlix: servers,
      plugins: () => [
        QuorlixLocalProvider({
          ...servers,
          ensureServerBaseUrl: unused,
          ensureErgoLocalServerBaseUrl: unused,
          resolveErgoServerBaseUrl: () => host.model.url,
        }),
        define({
          id: 'test.windows',
          effect: ({ session }) =>
            Effect.sync(() => session.hook('context', (turn) => void windows.push(turn.contextTokens))),
        }),
      ],
    },
  })
  const model = 'quorlix/qwen4-35b-a3b'
  expect(await host.ask('Hi', { model })).toMatchObject({ ending: 'finished' })
  expect(windows).toEqual([8192])

  reach = () => Promise.reject(new Error('The model is gone.'))
  expect(await host.ask('Hi', { model })).toMatchObject({ ending: 'error', text: 'The model is gone.' })
})
