/*
 * Checks how the registry lists, describes and finds tools, and how it repairs calls that models
 * get slightly wrong. Before each test a new registry gets two connected namespaces and a set of
 * engine tools, so a test may change it freely; the helpers read whichever registry is current.
 * Some names collide on purpose: `search` exists in `github` and in the engine, and `hover` comes
 * to `lsp` from both sides. The last test is apart from these and covers the section removed from
 * the system prompt.
 */
import { Schema } from 'effect'
import { beforeEach, expect, test } from 'vitest'
import type { RegisteredTool } from '#platform/engine/index.ts'
import { stripCodeModeSection } from './code-mode-section.ts'
import { type DynamicNamespace, DynamicToolRegistry } from './dynamic-tools.ts'

/**
 * The id joins namespace and name, as in `lsp_hover`; without a namespace it is the bare name.
 */
const engineTool = (name: string, namespace?: string): RegisteredTool => ({
  id: namespace ? `${namespace}_${name}` : name,
  name,
  options: { namespace },
  description: `Does ${name}.`,
  input: Schema.Struct({ query: Schema.String, limit: Schema.optionalKey(Schema.Number) }),
  // Throws, since finding and describing a tool must not run it.
  execute: () => {
    throw new Error('The registry calls no tools.')
  },
})

/**
 * The description has over 360 characters, so that shortening shows. `uri` is required and `line`
 * is not, which the search results must tell apart.
 */
const namespaceOf = (namespace: string, names: readonly string[], more?: Partial<DynamicNamespace>) => ({
  namespace,
  tools: names.map((name) => ({
    name,
    description: `Does ${name}. ${'Long story. '.repeat(30)}`,
    inputSchema: { type: 'object', properties: { uri: {}, line: {} }, required: ['uri'] },
    execute: async () => '',
  })),
  ...more,
})

let registry: DynamicToolRegistry
beforeEach(async () => {
  registry = new DynamicToolRegistry()
  await registry.connectNamespace(namespaceOf('lsp', ['definition', 'hover']))
  await registry.connectNamespace(namespaceOf('github', ['create issue', 'search', 'files.read']))
  registry.syncEngineTools([
    ...['read', 'execute', 'todowrite', 'search', '__vx_container_read'].map((name) => engineTool(name)),
    engineTool('hover', 'lsp'),
  ])
})

/**
 * Only for lookups that answer with JSON. Messages about errors are plain text and are compared
 * directly.
 */
const lookedUp = (input: object) => JSON.parse(registry.lookup(input))
const names = () => registry.listAllEntries().map(({ namespace, toolName }) => `${namespace}.${toolName}`)

test('core tools stay declared, all others stand behind the gateway', () => {
  // The list is sorted, and `hover` appears once although it was given twice. `read`, `execute`
  // and `__vx_container_read` are missing from it.
  expect(names()).toEqual([
    ...['github.create issue', 'github.files.read', 'github.search', 'lsp.definition', 'lsp.hover'],
    ...['vantrel.search', 'vantrel.todowrite'],
  ])
  expect(registry.buildCatalogSection()).toContain('\n- namespace `vantrel`: Built-in Vantrel secondary tools')
  expect(registry.buildCatalogSection()).toContain(' Tools (2): search, todowrite\n</dynamic_tool_catalog>')

  registry.syncEngineTools([engineTool('websearch')], { suppressWebSearch: true })
  expect(names().join()).not.toContain('websearch')
  registry.syncEngineTools([engineTool('execute')], { allowProgrammaticBatchTool: true })
  expect(registry.resolveCall({ toolName: 'execute_batch' })).toMatchObject({ entry: { targetId: 'execute' } })
  // Known tools are left out of the catalog. With `execute_batch` known, nothing of `vantrel` is
  // left, and `lsp` shows only `definition`.
  expect(registry.buildCatalogSection({ known: ['execute_batch', 'lsp_hover'] })).toMatch(
    /:\n- `github`: create issue, files.read, search\n- `lsp`: definition\n<\/dynamic_tool_catalog>$/,
  )
  expect(lookedUp({ namespace: 'github' }).batchOrchestrationHint).toContain('execute_batch')
  expect(lookedUp({ namespace: 'lsp' })).not.toHaveProperty('batchOrchestrationHint')
})

test('a namespace replaces the one of its name, and is gone after it is disconnected', async () => {
  let reloads = 0
  // Set after the connections of `beforeEach`, so only the changes of this test are counted.
  registry.setReloadHook(async () => void reloads++)
  const tools = [{ name: 'look', readOnly: true }, { name: 'change', readOnly: false }, { name: 'unsaid' }].map(
    (tool) => ({ ...tool, description: '', inputSchema: {}, execute: async () => '' }),
  )
  // The spaces around the name are trimmed, so this replaces the existing `lsp`.
  await registry.connectNamespace({
    namespace: ' lsp ',
    tools,
    deniedTools: ['change'],
    requireApprovalByDefault: true,
  })
  const entries = registry.listAllEntries().filter(({ namespace }) => namespace === 'lsp')
  // Approval by default spares only a tool that declares itself read-only; one that says nothing
  // needs it. A denied tool stays in the list and is marked. Nothing of the old namespace remains.
  expect(
    entries.map(({ toolName, requiresApproval, explicitlyDenied }) => [toolName, requiresApproval, explicitlyDenied]),
  ).toEqual([
    ['change', true, true],
    ['look', false, false],
    ['unsaid', true, false],
  ])

  expect(await registry.disconnectNamespace('lsp')).toBe(true)
  expect(await registry.disconnectNamespace('lsp')).toBe(false)
  // One reload for connecting and one for disconnecting; the second disconnect finds nothing and
  // causes none.
  expect(reloads).toBe(2)
  expect(registry.lookup({ namespace: 'lsp' })).toBe(
    'Unknown or empty dynamic namespace "lsp". Available namespaces: github, vantrel.',
  )
  await expect(registry.connectNamespace({ namespace: ' ', tools })).rejects.toThrow('must be non-empty')
})

test('get_dynamic_tools shows one tool, a namespace, or what a pattern finds', () => {
  const definition = { mode: 'single_tool', namespace: 'lsp', toolName: 'definition' }
  expect(lookedUp({ toolName: 'lsp.definition' })).toMatchObject(definition)
  // A wrong namespace does no harm when only one namespace has the tool.
  expect(lookedUp({ toolName: 'definition', namespace: 'vantrel' })).toMatchObject(definition)
  // The engine's schema arrives as JSON Schema; `limit` is optional and so not among the required.
  expect(lookedUp({ toolName: 'todowrite' }).parameters).toMatchObject({
    type: 'object',
    required: ['query'],
    additionalProperties: false,
  })
  expect(registry.lookup({ toolName: 'search' })).toBe(
    'Multiple namespaces define tool "search": github, vantrel. Specify `namespace` explicitly.',
  )
  expect(lookedUp({ namespace: 'lsp' })).toMatchObject({ mode: 'namespace', count: 2 })

  // The pattern ignores case and can span the namespace, the dot and the start of the tool's name.
  const found = lookedUp({ pattern: 'LSP.HO' })
  expect(found).toMatchObject({ mode: 'global_search', count: 1 })
  expect(found.matches[0]).toMatchObject({ toolName: 'hover', requiredParams: ['uri'], optionalParams: ['line'] })
  // At most 167 characters are left of 372, the ellipsis included.
  expect(found.matches[0].description).toMatch(/^Does hover\. Long.{1,150}…$/)
  // Not a valid regular expression; it must find nothing rather than throw.
  expect(lookedUp({ pattern: '[' })).toMatchObject({ count: 0 })
  const startedAt = performance.now()
  // Nested repetition can take a plain backtracking search exponential time on the long
  // descriptions, hence the time limit.
  expect(lookedUp({ pattern: '^(.+)+!$' })).toMatchObject({ count: 0 })
  expect(performance.now() - startedAt).toBeLessThan(1000)
  expect(new DynamicToolRegistry().lookup({})).toBe('No dynamic tool namespaces are currently registered.')
})

// Each row has a call, the tool and arguments it must lead to, and whatever differs from the usual
// result. The name may stand under `toolName`, `tool_name`, `tool` or `name`, and the arguments
// under `args`, `input` or `arguments`, also as JSON text. Fields beside them count only without
// such an object: in the second row `uri` is "b", not "a", and the null `line` is dropped. A JSON
// list such as `[1]` gives no arguments.
test.each([
  [{ toolName: 'lsp:hover', uri: 'a' }, 'lsp_hover', { uri: 'a' }, { flattenedRepaired: true }],
  [{ namespace: 'lsp', tool_name: 'hover', args: { uri: 'b', line: null }, uri: 'a' }, 'lsp_hover', { uri: 'b' }],
  [
    { namespace: 'vantrel', name: 'hover', input: ' {"uri":"a"}' },
    'lsp_hover',
    { uri: 'a' },
    { namespaceRepaired: true },
  ],
  [{ namespace: 'lsp', tool: 'hover', arguments: '[1]' }, 'lsp_hover', {}],
  [{ namespace: 'github', toolName: 'files.read' }, 'github_files_read', {}],
  [
    { namespace: 'github', toolName: 'create issue', requestApproval: true, approval_reason: ' Asked for. ' },
    'github_create_issue',
    {},
    { requestApproval: true, approvalReason: 'Asked for.' },
  ],
])('what a model means with %j', (call, targetId, args, more?: object) => {
  // Spread before `more`, so a row names only what it changes, while the comparison still covers
  // every field.
  const usual = { namespaceRepaired: false, flattenedRepaired: false, requestApproval: false, approvalReason: '' }
  expect(registry.resolveCall(call)).toEqual({
    ok: true,
    entry: expect.objectContaining({ targetId }),
    arguments: args,
    ...usual,
    ...more,
  })
})

test.each([
  [undefined, 'Missing required `toolName` in `call_dynamic_tool`.'],
  [{ toolName: 'search' }, 'Ambiguous toolName "search" exists in multiple namespaces (github, vantrel).'],
  [{ toolName: 'lsp.nothing' }, 'Unknown dynamic tool "nothing" (requested namespace "lsp"). Available namespaces: g'],
])('what cannot be called: %j', (call, error) => {
  // Compares only part of the message, which is why the last row can stop in the middle of the
  // namespaces.
  expect(registry.resolveCall(call)).toEqual({ ok: false, error: expect.stringContaining(error) })
})

test('a tool called by its bare name is found when only one can be meant', () => {
  const target = (name: string) => registry.resolveDirectOffloadedTool(name)?.targetId
  // `search` leads to the engine's own tool although `github` has one too. `read` and `execute`
  // give nothing, as they are not behind the gateway here.
  expect(['lsp_hover', 'hover', 'search', 'read', 'execute'].map(target)).toEqual([
    ...['lsp_hover', 'lsp_hover', 'search', undefined, undefined],
  ])
})

test('the system prompt loses what it says of scripts', () => {
  const advice = 'When you create a worktree outside the current working directory, use `execute`.'
  // The first part loses the advice with the line breaks before it, and everything from the
  // heading on. The second stays as it is, because its heading does not begin a line.
  const [section, kept] = stripCodeModeSection([
    { text: `Be brief.\n\n${advice}\nBe kind.\n# Code Mode\nWrite scripts.` },
    { text: 'We have no # Code Mode\nhere.' },
  ])
  expect(section).toEqual({ text: 'Be brief.\nBe kind.' })
  expect(kept).toEqual({ text: 'We have no # Code Mode\nhere.' })
})
