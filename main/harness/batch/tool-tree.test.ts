/*
 * Runs one small tree of six tools through search, listing and lookup, and pins the paths, counts
 * and messages that come back. The tree is built once and shared, which works because no test
 * changes it. `paths` reduces a search result to its path expressions, so the order of the
 * expected arrays is checked as well.
 */
import { expect, test } from 'vitest'
import { ToolTree } from './tool-tree.ts'

/**
 * No `required` is given, so each parameter is optional and shows up as `path?: string` in a
 * signature.
 */
const tool = (path: string, description = '', ...parameters: readonly string[]) => ({
  path,
  description,
  about: path.startsWith('github') ? 'Code and bugs' : '',
  inputSchema: { type: 'object', properties: Object.fromEntries(parameters.map((name) => [name, { type: 'string' }])) },
})
const tree = new ToolTree([
  tool('read', 'Reads a file', 'path'),
  tool('github.list_issues', 'Lists them', 'repo'),
  tool('github.issueTracker', 'Its state'),
  tool('github.get-user', 'One person'),
  tool('github.pulls.merge', 'Merges'),
  tool('mail.send', 'Sends mail'),
])
const paths = (request: Parameters<ToolTree['search']>[0]) => tree.search(request).items.map(({ path }) => path)

test('tools are found by words, by beginnings, by namespace and by name', () => {
  expect(paths({ query: 'issues' })).toEqual(['tools.github.list_issues', 'tools.github.issueTracker'])
  expect(paths({ query: 'track' })).toEqual(['tools.github.issueTracker'])
  // Three letters of "tracker" find nothing, while the five of "track" do.
  expect(paths({ query: 'tra' })).toEqual([])
  expect(paths({ query: 'people' })).toEqual([])
  expect(paths({ namespace: 'tools.mail' })).toEqual(['tools.mail.send'])
  // A query that is exactly the expression of a tool yields that tool alone, without the other
  // tools of `github`.
  expect(paths({ query: 'tools.github["get-user"]' })).toEqual(['tools.github["get-user"]'])
  expect(tree.search({ query: 'read' }).items).toEqual([
    { path: 'tools.read', description: 'Reads a file', signature: 'tools.read({\n  path?: string,\n}): Promise<any>' },
  ])
})

test('a long list comes in pages', () => {
  expect(tree.search({ limit: 4 })).toMatchObject({ remaining: 2, next: { offset: 4 } })
  // Six tools in all: four on the first page, two from offset 4 on.
  expect(tree.search({ limit: 4, offset: 4 })).toMatchObject({ items: [{}, {}], remaining: 0, next: null })
})

test('names of a namespace', () => {
  expect(tree.keysOf('')).toEqual(['github', 'mail', 'read'])
  // `pulls` is no tool but a namespace, known only from `github.pulls.merge`.
  expect(tree.keysOf('github')).toEqual(['get-user', 'issueTracker', 'list_issues', 'pulls'])
  // A tool with nothing below it has no names, while an unknown path throws.
  expect(tree.keysOf('read')).toEqual([])
  expect(() => tree.keysOf('gitlab')).toThrow("Unknown tool namespace 'gitlab'.")
  expect(() => new ToolTree([tool('a..b')])).toThrow('empty segment')
})

// Each row holds a path, a part of the message and a part of the hint. `github` has four tools and
// three are suggested, hence "1 more".
test.each([
  ['github.issues', "Unknown tool 'github.issues'. Did you mean tools.github.list_issues?", 'Use search'],
  ['gitlab.xyz', "Unknown tool 'gitlab.xyz'.", 'Use search'],
  ['mail', "Tool 'mail' is not callable, it is a namespace. Did you mean tools.mail.send?", 'Use search to'],
  [
    'github',
    `Did you mean tools.github["get-user"], tools.github.issueTracker, or tools.github.list_issues?`,
    `1 more under 'github'. Use search({ namespace: "github" })`,
  ],
])('%s is no tool', (path, message, hint) => {
  const failure = { message: expect.stringContaining(message), hints: [expect.stringContaining(hint)] }
  expect(() => tree.find(path)).toThrow(expect.objectContaining(failure))
})
