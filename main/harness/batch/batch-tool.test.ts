/*
 * Runs scripts through the batch tool in a whole test harness, with a scripted model in place of a
 * real one. Each input becomes one answer of the model that calls the tool, and a last answer ends
 * the turn. The tests then compare what the model reads back, in the order of the inputs, and in
 * one case the counters of the harness.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { DynamicToolRegistry } from '../../tools/dynamic-tools.ts'
import { startTestHarness } from '../harness.fixture.ts'
import { batchTool } from './batch-tool.ts'

/** Runs scripts of a model, one after the other, and gives what it reads of each. */
async function runScripts(inputs: readonly object[], options: Parameters<typeof startTestHarness>[0] = {}) {
  // The harness gets this registry at its start, so the server connected to it later is within
  // reach of the scripts.
  const dynamicTools = new DynamicToolRegistry()
  const started = await startTestHarness({
    neighbours: { dynamicTools },
    answers: [...inputs.map((input) => [{ call: 'execute_batch', input }]), ['Done.']],
    ...options,
  })
  const { engine } = started.harness
  await Effect.runPromise(
    engine.tool.transform((registry) => {
      // Adds the tool only where the harness hasn't registered it already, so that its name isn't
      // there twice.
      if (!registry.list().some(({ name }) => name === 'execute_batch')) {
        for (const tool of batchTool(started.harness)) registry.add(tool)
      }
    }),
  )
  await dynamicTools.connectNamespace({
    namespace: 'bugs',
    tools: [
      {
        name: 'list',
        description: 'Lists bugs',
        inputSchema: { type: 'object', properties: { page: { type: 'number' } } },
        readOnly: true,
        // The result is text, yet the script takes `ids` straight from it: JSON reaches a script
        // as a value.
        execute: async ({ page }) => JSON.stringify({ page, ids: [1, 2] }),
      },
    ],
  })
  await writeFile(path.join(started.folder, 'a.txt'), 'Hello.')
  await started.ask('Go on.')
  return { ...started, read: await started.results() }
}

test('a script reads files and asks servers; each call counts as one of the agent', async () => {
  const code = `
    const bugs = await Promise.all([1, 2].map((page) => tools.bugs.list({ page, state: null })))
    const text = await tools.read({ path: 'a.txt' })
    console.log('done')
    return { ids: bugs.flatMap(({ ids }) => ids), hello: text.includes('Hello.') }`
  // The first script comes in a Markdown fence, which must be taken off before it runs.
  const inputs = [
    { code: ['```js', code, '```'].join('\n') },
    { code: 'await tools.bugs.list()\nawait tools.bugs.lists()' },
  ]
  const { harness, read } = await runScripts(inputs)
  const [value = '', logs] = read[0]!.split('\n\n')
  expect(JSON.parse(value)).toEqual({ ids: [1, 2, 1, 2], hello: true })
  expect(logs).toBe('Logs:\ndone')
  expect(read[1]).toBe(`[execute_batch UnknownTool] Unknown tool 'bugs.lists'. Did you mean tools.bugs.list?
Hints: Use search to find available tools.
Admitted inner tool calls before failure: 1 (bugs.list).`)
  // The first script makes three inner calls, two of the server and one read. The second adds one,
  // since the unknown `bugs.lists` isn't admitted: 3 + 1 = 4.
  expect(harness.diag).toMatchObject({ programmaticBatchCalls: 2, programmaticBatchInnerCalls: 4 })
})

test('the time that a person takes to answer does not count', async () => {
  const host = { hasPendingSessionApproval: () => true }
  // The host reports an open question throughout, so the loop may outlast its 50 ms and still
  // return.
  const { read } = await runScripts([{ code: 'for (let i = 0; i < 3e6; i++); return 1', timeoutMs: 50 }], { host })
  expect(read).toEqual(['1'])
})

test('what a script may not do', async () => {
  const inputs = [
    { code: ' ' },
    { code: '// Deno.readFile' },
    { code: 'return 1', background: true },
    { code: 'await tools.subagent({})' },
    { code: 'await tools.read({ path: 1 })' },
    { code: 'for (;;);', timeoutMs: 1 },
  ]
  const { read } = await runScripts(inputs)
  // Answers stand in the order of the inputs. The last one asked for 1 ms, but the limit it ran
  // into is 50 ms, the least that is granted here.
  expect(read).toEqual([
    '`code` must be a non-empty JavaScript string.',
    expect.stringMatching(/^Refused: direct/),
    expect.stringMatching(/^Refused: `background: true`/),
    expect.stringContaining("Unknown tool 'subagent'."),
    expect.stringMatching(/^\[execute_batch InvalidToolInput\].*\n.*\nHints: The signature may have changed\./s),
    '[execute_batch TimeoutExceeded] Batch execution exceeded hard timeout of 50ms (max 120000ms).',
  ])
})
