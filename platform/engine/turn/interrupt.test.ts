/*
 * Interrupts a session at different moments: while the model writes, while tools or a command run,
 * during the wait for a retry, at rest, and while the project's drive doesn't answer. Each test
 * scripts the model's answers, waits for a sign that the moment has come, interrupts, and then
 * looks at events, transcript or the next request. The tests share the variable `engine`, which
 * each one sets and `afterEach` closes.
 */
import fs from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { Effect } from 'effect'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import type { PluginHandle } from '../contract/plugin.ts'
import { startTestEngine } from '../test-engine.ts'

let engine: Awaited<ReturnType<typeof startTestEngine>>
afterEach(() => engine.close())

/**
 * Holds a scripted answer or a tool open for good, so that only the interrupt can end it.
 */
const never = new Promise<never>(() => {})
const count = (type: string) => engine.eventTypes().filter((event) => event === type).length

test('while the model writes', async () => {
  engine = await startTestEngine({ answers: [['Once upon ', { call: 'look', input: {} }, { until: never }], ['Yes?']] })
  await engine.prompt('Tell me a story')
  await engine.event('session.tool.input.started')
  // Sent before the interrupt, so it gets no answer of its own: it joins the transcript ahead of
  // the idle entry.
  await engine.prompt('A short one')
  await engine.interrupt()

  await engine.model.requests[0]!.closed
  expect(engine.events.at(-1)).toMatchObject({ type: 'session.execution.interrupted' })
  expect(await engine.transcript()).toMatchObject([
    { text: 'Tell me a story' },
    {
      finish: 'interrupted',
      content: [{ text: 'Once upon ' }, { state: { error: { message: 'Interrupted.' } } }, { type: 'tool-result' }],
    },
    { text: 'A short one' },
    { type: 'idle', outcome: 'interrupted' },
  ])

  await engine.ask('Hello?')
  expect(engine.model.requests[1]!.body.messages).toHaveLength(6)
  expect(engine.events.at(-1)).toMatchObject({ type: 'session.execution.succeeded' })
})

test('while tools run: each is told, its closing hooks run, and a prompt sent meanwhile is answered', async () => {
  const closed: string[] = []
  let [begun, aborted] = [0, 0]
  const closing = Promise.withResolvers<void>()
  const hanging = (plugin: PluginHandle, name: string) =>
    plugin.tool.transform((tools) =>
      tools.add({
        name,
        description: name,
        input: { type: 'object' },
        execute: (_, { signal }) => {
          begun++
          signal.addEventListener('abort', () => aborted++)
          return Effect.never
        },
      }),
    )
  engine = await startTestEngine({
    answers: [
      [
        { call: 'one', input: {} },
        { call: 'two', input: {} },
        { call: 'held', input: {} },
        { call: 'shell', input: { command: 'echo "runs after the others"' } },
      ],
      ['Yes?'],
    ],
    plugin: (plugin) => {
      // This call is stopped before its tool begins. Its closing hook is still expected below,
      // while `begun` and `aborted` stay at 2.
      plugin.tool.hook('execute.before', ({ tool }) => (tool === 'held' ? Effect.never : undefined))
      plugin.tool.hook('execute.after', ({ tool, error }) => {
        closed.push(`${tool}: ${error?.message}`)
        // Keeps the interrupted turn from ending until `closing` resolves, so that the next prompt
        // arrives while it is still being stopped.
        return Effect.promise(() => closing.promise)
      })
      return Effect.all([hanging(plugin, 'one'), hanging(plugin, 'two')])
    },
  })
  await engine.prompt('Go')
  await expect.poll(() => begun).toBe(2)
  // Not awaited here: the interrupt waits for the closing hooks, and those wait for
  // `closing.resolve()` further down.
  const interrupted = engine.interrupt()
  await engine.prompt('Something else')
  closing.resolve()
  await interrupted
  await engine.wait()

  // Sorted, since the order in which the calls close doesn't matter. The shell call is missing
  // because its turn never came.
  expect(closed.sort()).toEqual(['held: Interrupted.', 'one: Interrupted.', 'two: Interrupted.'])
  expect(aborted).toBe(2)
  expect(count('session.execution.interrupted')).toBe(1)
  expect(count('session.tool.failed')).toBe(0)
  expect(engine.events.at(-1)).toMatchObject({ type: 'session.execution.succeeded' })
  expect(engine.model.requests[1]!.body.messages.at(-1)).toMatchObject({ content: 'Something else' })
})

test('while a command runs: the model reads what that had printed', async () => {
  const command = 'echo half; sleep 60'
  engine = await startTestEngine({ answers: [[{ call: 'shell', input: { command } }], ['I see.']] })
  await engine.prompt('Run it')
  // Waits for output, so that there is something printed to hand on when the command is stopped.
  await engine.event('session.tool.progress')
  await engine.interrupt()
  await engine.ask('What was that?')
  expect(engine.model.requests[1]!.body.messages.at(-2).content).toBe('Interrupted.\nhalf')
})

test('while it waits for the next attempt, and when nothing runs', async () => {
  // A 503 counts as passing, and the header asks for 30 seconds, which leaves ample time to
  // interrupt the wait.
  engine = await startTestEngine({ answers: [{ status: 503, headers: { 'retry-after': '30' } }] })
  await engine.prompt('Go')
  await engine.model.request(1)
  await expect.poll(async () => (await engine.transcript())[1]).toMatchObject({ finish: 'error' })
  await engine.interrupt()
  // Nothing runs by now, so this second interrupt must not publish another event.
  await engine.interrupt()
  expect(count('session.execution.interrupted')).toBe(1)
})

test('while the drive of the project is silent: neither hooks nor tools look there', async () => {
  const answer = Promise.withResolvers<never>()
  const asking = vi.spyOn(fs, 'stat').mockReturnValue(answer.promise)
  // Carries the replaced `stat` over to modules that import it by name; without this they would
  // keep calling the real one.
  syncBuiltinESMExports()
  onTestFinished(() => {
    asking.mockRestore()
    syncBuiltinESMExports()
  })
  let looks = 0
  const look = { call: 'read', input: { path: '.' } }
  engine = await startTestEngine({
    answers: [[look, look], ['Yes?'], [look], ['It is empty.']],
    plugin: (plugin) => plugin.tool.hook('execute.before', () => void looks++),
  })
  await engine.prompt('Look')
  await engine.event('session.tool.called', 2)
  // Two calls have been made, but the folder is asked about once: they share the pending answer.
  await expect.poll(() => asking.mock.calls).toEqual([[engine.folder]])
  await engine.interrupt()
  await engine.ask('Hello?')
  await engine.prompt('Look')
  await engine.event('session.tool.called', 3)
  expect(looks).toBe(0)

  // The real `stat` returns before the pending promise is rejected, so whatever asks again after
  // the failure gets a true answer.
  asking.mockRestore()
  syncBuiltinESMExports()
  answer.reject(new Error('The drive is gone.'))
  await engine.wait()
  // Only the third call gets as far as the hook; the first two were interrupted while they waited
  // for the drive.
  expect(looks).toBe(1)
  expect(engine.events.at(-1)).toMatchObject({ type: 'session.execution.succeeded' })
})
