/*
 * Follows the engine through starting, failing, restarting and closing, with small plugins that
 * fail, hang or throw on purpose. All calls of `startEngine` on one context meet in the same
 * start, so the tests count starts and compare what the calls return. Others look at what outlasts
 * or leaves the engine: accepted prompts on disk, log entries and the environment of shell
 * commands.
 */
import { readdirSync } from 'node:fs'
import { Effect } from 'effect'
import { afterEach, expect, test, vi } from 'vitest'
import { define } from '#platform/engine/index.ts'
import { getDesktopLogger } from '../base/logger.ts'
import { closeEngine } from './close.ts'
import { heard, scriptedProvider, startTestHost } from './engine-host.fixture.ts'
import { readConversation } from './operations/session-context.ts'
import { startEngine } from './start.ts'

let host: Awaited<ReturnType<typeof startTestHost>>
afterEach(() => host.close())

const start = () => Effect.runPromise(startEngine(host.ctx))
/**
 * The plugin's effect runs as part of the start, so whatever it does, failing or hanging, happens
 * to the start itself.
 */
const startWith = async (effect: () => Effect.Effect<void, unknown>) => {
  host = await startTestHost({ host: { plugins: () => [define({ id: 'test', effect })] } })
}

test('calls share one start, and a failed one can be repeated', async () => {
  let starts = 0
  // Fails the first time only, so the counter tells a shared start from a repeated one.
  await startWith(() => (++starts === 1 ? Effect.fail(new Error('Not today.')) : Effect.void))
  let ready = 0
  host.ctx.listeners.add(({ kind }) => {
    if (kind === 'ready') ready += 1
  })

  const failed = await Promise.allSettled([start(), start()])
  expect(failed).toMatchObject(Array(2).fill({ status: 'rejected', reason: { _tag: 'AgentEngineBootError' } }))
  const [first, second] = await Promise.all([start(), start()])
  expect(first).toBe(second)
  // Four calls made two starts: the first pair shared the failure, the second pair the success.
  // Only the latter said `ready`.
  expect([starts, ready]).toEqual([2, 1])
})

test('what was accepted and not sent before a crash stands in its conversation, once', async () => {
  host = await startTestHost({ host: { readLeftPrompt: async (prompt) => JSON.parse(prompt) } })
  const { accepted } = await start()
  // 120,000 characters, enough to be kept in a file beside the database; `Hi` takes none, hence
  // the single file below.
  const long = 'Long. '.repeat(20_000)
  for (const text of ['Hi', long]) {
    const prompt = { text, conversationId: 'one', model: 'test/small' }
    await Effect.runPromise(accepted.add({ prompt }))
  }
  const files = `${host.folder}/engine.db-accepted`
  expect(readdirSync(files)).toHaveLength(1)

  // The second run shows that the prompts were taken off the list once they stood in the
  // conversation; otherwise they would appear twice.
  for (let run = 0; run < 2; run++) {
    await host.restart()
    await start()
    const { messages } = (await Effect.runPromise(readConversation(host.ctx, 'one')))!
    const refusal = { type: 'idle', error: { message: 'Interrupted by a restart.' } }
    expect(messages).toMatchObject([{ text: 'Hi' }, refusal, { text: long }, refusal])
  }
  // Left prompts are shown with a refusal and not sent again by themselves; their file is gone,
  // too.
  expect(host.model.requests).toEqual([])
  expect(readdirSync(files)).toEqual([])
})

test("what goes wrong in the engine stands in the program's log", async () => {
  const broken = define({
    id: 'test',
    // The start only registers the hook. It throws later, when a prompt comes, so the engine
    // itself is up by then.
    effect: ({ session }) =>
      Effect.sync(() =>
        session.hook('prompt', () => {
          throw new Error('The plugin fell over.')
        }),
      ),
  })
  host = await startTestHost({
    answers: [['Hello.']],
    host: { plugins: (plugins) => [scriptedProvider(plugins, 'test', host.model.url), broken] },
  })
  await host.ask('Hi')
  const message = expect.stringContaining('The plugin fell over.')
  // The log may hold entries of other origin, so one that matches is enough.
  expect(getDesktopLogger().getRecentEntries()).toContainEqual(expect.objectContaining({ scope: 'effect', message }))
})

test('closing ends a start under way, for good', async () => {
  const said: string[] = []
  const say = (word: string) => Effect.sync(() => said.push(word))
  // Never finishes by itself, so `released` can only come from the interruption by `closeEngine`.
  await startWith(() => Effect.ensuring(Effect.andThen(say('started'), Effect.never), say('released')))
  // The expectation is attached before closing, so that the rejection finds a handler when it
  // comes.
  const starting = expect(start()).rejects.toThrow('VantrelEngine is closed.')
  // Waits until the plugin really runs; closing earlier might leave nothing to release.
  await expect.poll(() => said).toEqual(['started'])
  await Effect.runPromise(closeEngine(host.ctx))
  await starting
  expect(said).toEqual(['started', 'released'])
  // A failed start can be repeated, but not one after closing.
  await expect(start()).rejects.toThrow('VantrelEngine is closed.')
})

test('commands of agents do not inherit the keys of the program', async () => {
  // Set before the host starts, so that the program has the key by the time the shell is called.
  vi.stubEnv('SUBQ_API_KEY', 'secret')
  host = await startTestHost({
    answers: [[{ call: 'shell', input: { command: 'echo "<$SUBQ_API_KEY>"' } }], ['Done.']],
  })
  // Listens before the prompt is sent, since the command may have ended by the time `ask` returns.
  const ended = heard(host.ctx, 'command')
  await host.ask('Go')
  // The shell has put nothing in place of the variable, so it was not set there.
  expect((await ended).output).toBe('<>')
  vi.unstubAllEnvs()
})
