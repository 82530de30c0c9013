/*
 * Runs real scripts through runScript, with the thread and the interpreter, against three made-up
 * tools. The helper echoes path and input for two of them and fails for the third, so a test sees
 * what crossed the border in both directions. The scripts cover results, logs, failures, limits
 * and the end by signal.
 */
import { expect, test } from 'vitest'
import { runScript } from './run-script.ts'

const tool = (path: string) => ({ path, description: '', about: '', inputSchema: { type: 'object' } })

/**
 * The options are spread last, so a test can replace the limit or the signal. After a failure
 * there is no value, and the default makes it null.
 */
async function run(code: string, options: { readonly maxToolCalls?: number; readonly signal?: AbortSignal } = {}) {
  const calls: string[] = []
  const end = await runScript({
    code,
    maxToolCalls: 8,
    signal: new AbortController().signal,
    tools: ['read', 'github.list_issues', 'github.get'].map(tool),
    async callTool(path, input) {
      if (path === 'github.get') throw new Error('Gone.')
      return { path, input }
    },
    onCall: (path) => calls.push(path),
    ...options,
  })
  const { logs, value = 'null', failure } = end
  return { logs, failure, calls, value: JSON.parse(value) }
}

test('a script calls tools side by side and gives what it makes of them', async () => {
  const { calls, logs, value } = await run(`
    const pages = await Promise.all([1, 2].map((page) => tools.github.list_issues({ page })))
    console.log('pages', pages.length)
    return { pages: pages.map(({ input }) => input.page), forgotten: tools.read(), keys: Object.keys(tools.github) }`)
  // The script never waits for the call in forgotten; its promise is resolved on the way out. A
  // call without an argument sends an empty object, and the keys come sorted, not in the order of
  // the list.
  expect(value).toEqual({
    pages: [1, 2],
    forgotten: { path: 'read', input: {} },
    keys: ['get', 'list_issues'],
  })
  expect(logs).toEqual(['pages 2'])
  // The call of read comes last because it is made only after the pages have been awaited.
  expect(calls).toEqual(['github.list_issues', 'github.list_issues', 'read'])
})

test('a call that has failed stands in the log, also if nobody has waited for it', async () => {
  const { logs, value } = await run(`
    ['a.md', 'b.md'].forEach(async (path) => {
      await tools.github.get({ path, text: 'word '.repeat(50) })
    })
    return 'All written.'`)
  expect(value).toBe('All written.')
  // forEach drops the promises, so only the log tells of the failures. Fifty times "word " makes
  // 250 characters, more than the 200 that an entry keeps of its input, hence the ellipsis.
  expect(logs).toEqual([
    expect.stringMatching(/^tools\.github\.get\(\{"path":"a\.md","text":"(word )+.*…\) has failed: Gone\.$/),
    expect.stringContaining('b.md'),
  ])
})

test('what JSON cannot hold', async () => {
  const input = `{ at: new Date(0), no: NaN, run() {}, set: new Set([1]), error: new Error('x'), big: 1n, list: [undefined] }`
  const { value } = await run(`return (await tools.read(${input})).input`)
  const error = { name: 'Error', message: 'x' }
  // The function and the bigint vanish as members, whereas undefined keeps its place in the list
  // as null.
  expect(value).toEqual({ at: '1970-01-01T00:00:00.000Z', no: null, set: [1], error, list: [null] })
  expect((await run('return tools.read("text")')).value.input).toBe('text')
  expect((await run('await tools.read({ data: new Uint8Array(2) })')).failure?.kind).toBe('InvalidDataValue')
  expect((await run('')).value).toBe(null)
})

test.each([
  ['  return 1 +', { kind: 'ParseError', location: { line: 2 } }],
  [
    '\n  nothing.here',
    { kind: 'ExecutionFailure', message: "ReferenceError: 'nothing' is not defined", location: { line: 2, column: 3 } },
  ],
  ['throw "no"', { message: 'no' }],
  ['await tools.github.get()', { kind: 'ToolFailure', message: 'Gone.' }],
  ['await tools.github()', { kind: 'UnknownTool', message: expect.stringContaining('it is a namespace') }],
  ['await tools.read(1, 2)', { kind: 'InvalidToolInput' }],
  ['search({ limit: 0 })', { kind: 'InvalidToolInput', hints: [expect.stringContaining('search("issues")')] }],
  ['await new Promise(() => {})', { message: 'The program waits for something that never happens.' }],
  ['new Uint8Array(5e8)', { message: expect.stringContaining('memory') }],
  ['return process.env', { message: "ReferenceError: 'process' is not defined" }],
])('%s', async (code, failure) => {
  expect((await run(code)).failure).toMatchObject(failure)
})

test('a script may find tools, and only so many calls', async () => {
  const code = `
    const { items } = await tools.search('issues')
    const all = [search({ namespace: 'github' }).items.length, items[0].path]
    const denied = await tools.read().catch(({ kind, message }) => [kind, message])
    return [...all, ...denied]`
  // The two searches use up the limit of 2, so read is denied and doesn't show up among the calls.
  const { calls, value } = await run(code, { maxToolCalls: 2 })
  const message = 'Execution exceeded its tool-call limit of 2.'
  expect(value).toEqual([2, 'tools.github.list_issues', 'ToolCallLimitExceeded', message])
  expect(calls).toEqual(['search', 'search'])
})

test('a script that never ends is ended', async () => {
  // The loop never gives control back, so nothing but ending the thread from outside can stop it.
  // The promise then rejects with the reason of the signal.
  await expect(run('for (;;);', { signal: AbortSignal.timeout(500) })).rejects.toThrow('timeout')
})
