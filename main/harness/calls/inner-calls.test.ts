/*
 * Plays scripted model answers through a test harness to see how calls are treated that reach a
 * tool by way of another one, be it the gateway or a script. Both tests ask once and then compare
 * what the model got back.
 */
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { ToolContext, ToolDefinition } from '#platform/engine/index.ts'
import { DynamicToolRegistry } from '../../tools/dynamic-tools.ts'
import { startTestHarness } from '../harness.fixture.ts'

const call = (name: string, input: object) => [{ call: name, input }]

test('a tool behind the gateway may be called by its own name', async () => {
  const todos = { todos: [{ content: 'Write', status: 'pending', priority: 'high' }] }
  const { ask, harness, model, results } = await startTestHarness({
    neighbours: { dynamicTools: new DynamicToolRegistry() },
    answers: [
      call('todowrite', todos),
      call('call_dynamic_tool', { namespace: 'vantrel', toolName: 'todowrite', arguments: todos }),
      ['Done.'],
    ],
  })
  await ask('Plan.')
  const offered = model.requests[0]?.body.tools.map((tool: { function: { name: string } }) => tool.function.name)
  expect(offered).toContain('call_dynamic_tool')
  expect(offered).not.toContain('todowrite')
  const [first, second] = await results()
  expect(first).toBe('Todos updated: 0/1 completed')
  expect(second).toContain('[ToolPulse: Calling Repetition')
  expect(harness.diag.dynamicToolCalls).toBe(2)
})

test('a script gets whole results, and the model learns below its own what there is to know', async () => {
  // This prints 108,894 characters in one line: 88,894 digits and 20,000 spaces.
  const shell = { command: 'seq 20000 | tr "\\n" " "' }
  const script: ToolDefinition = {
    name: 'script',
    description: '',
    input: {},
    execute: Effect.fnUntraced(function* (_input: object, { tool }: ToolContext) {
      // An effect only describes the call. The shell runs at each `yield* run` below, so twice,
      // and after the write.
      const run = tool.call('shell', shell, { codemode: true })
      yield* tool.call('write', { path: 'a.json', content: '{' }, { codemode: true })
      const texts = [yield* run, yield* run].map(({ content }) => (typeof content === 'string' ? content : ''))
      return { content: texts.map((text) => text.length).join() }
    }),
  }
  const { ask, harness, results } = await startTestHarness({ answers: [call('script', {}), ['Done.']] })
  await Effect.runPromise(harness.engine.tool.transform((registry) => registry.add(script)))
  await ask('Go.')
  // `[^[]*` lets no second bracket open, so a further note, say on the repeated shell call, would
  // fail the test.
  expect(await results()).toEqual([expect.stringMatching(/^65\d+,65\d+\n\[Edit Integrity WARNING: a.json [^[]*\]$/)])
})
