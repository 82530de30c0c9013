/*
 * Checks which tools `chooseTools` offers for a given window, provider and role, and whether the
 * servers' tools are listed directly or reached through a gateway. Each case changes a few fields
 * of `local` and compares one line of text.
 */
import { expect, test } from 'vitest'
import type { RegisteredTool } from '#platform/engine/index.ts'
import { chooseTools, type ToolChoice } from './offered-tools.ts'

const tool = (id: string, namespace?: string, permission?: string, input: object = {}) =>
  ({ id, name: id, description: '', input, options: { namespace, permission } }) as unknown as RegisteredTool

const own = ['write', 'read', 'subagent', 'question', 'memory_search', 'websearch', 'patch', 'bash', 'shell']
const gateway = ['get_dynamic_tools', 'call_dynamic_tool'].map((name) => tool(name))
/**
 * `lsp` is among `ownNamespaces` below and `issues` isn't, so the two servers can be treated
 * differently.
 */
const servers = [tool('issues_list', 'issues', 'mcp.issues.list'), tool('lsp_hover', 'lsp', 'mcp.lsp.hover')]

const local: ToolChoice = {
  providerID: 'agent-tavik',
  modelID: 'agent-tavik',
  contextTokens: 8192,
  role: 'build',
  usesPatch: false,
  dynamicTools: true,
  ackNotification: true,
  hasDelegates: false,
  canSearch: false,
  ownNamespaces: new Set(['lsp']),
}

/**
 * Gives the kind of gateway and then the tool names in the order offered, so a changed order fails
 * too. A missing kind reads as `none`.
 */
function names(choice: Partial<ToolChoice>, ...more: readonly RegisteredTool[]) {
  const known = [...more, ...own.map((name) => tool(name))]
  const offered = Object.fromEntries(known.map(({ id, description, input }) => [id, { description, input }]))
  const { gateway: kind = 'none', tools } = chooseTools(offered, known, { ...local, ...choice })
  return [kind, ...Object.keys(tools)].join(' ')
}

test.each<[string, Partial<ToolChoice>, string]>([
  ['a small window has the most needful', {}, 'none read shell write issues_list'],
  ['a larger one has more', { contextTokens: 32_768 }, 'none memory_search question read shell write issues_list'],
  [
    'a large one reaches the others through the gateway',
    { contextTokens: 65_536 },
    'whole call_dynamic_tool get_dynamic_tools memory_search question read shell write',
  ],
  ['so does a cloud model', { providerID: 'a' }, 'whole call_dynamic_tool get_dynamic_tools question read shell write'],
  [
    'unless it’s switched off',
    { providerID: 'a', usesPatch: true, role: 'worker', dynamicTools: false },
    'none memory_search patch read shell lsp_hover issues_list',
  ],
])('%s', (_, choice, expected) => expect(names(choice, ...gateway, ...servers)).toBe(expected))

test('many tools of a server go behind a gateway of their own', () => {
  // The description of 5000 characters makes this server's tools too large to list beside the
  // others in a window of 8192.
  const large = tool('issues_all', 'issues', 'mcp.issues.all', { description: 'x'.repeat(5000) })
  expect(names({}, ...gateway, ...servers, large)).toBe('servers read shell write get_dynamic_tools call_dynamic_tool')
  // Without the two gateway tools there is no other way to reach a server, so even the large one
  // is listed directly.
  expect(names({}, ...servers, large)).toBe('none read shell write issues_all issues_list')
})
