/*
 * Checks the pure functions that turn a tool call into a file touch and touches into a request
 * body, then the tracker that posts this body. The tracker gets a mocked fetch, whose calls show
 * what was sent. Its test is one sequence on one session, so each push depends on what was written
 * and answered before.
 */
import { expect, test, vi } from 'vitest'
import { createWorkspaceContextTracker } from './workspace-context.ts'
import { buildWorkspaceContextPayload, extractWorkspaceFileTouch } from './workspace-files.ts'

test.each([
  [
    { tool: 'read', input: { path: 'a.ts' }, result: { content: [{ type: 'text', text: '1| one\n2| two' }] } },
    'one\ntwo',
  ],
  [{ tool: 'Write', input: { filePath: 'a.ts', content: ' new ' } }, 'new'],
  [{ tool: 'edit', input: { path: 'a.ts', oldString: 'x', newString: 'y', edits: [{ new_string: 'z' }] } }, 'y\nz'],
  [{ tool: 'shell', input: { path: 'a.ts', content: 'x' } }, undefined],
  [{ tool: 'write', input: { content: 'x' } }, undefined],
])('what a call tells of its file: %j', (call, content) => {
  const touch = extractWorkspaceFileTouch(call)
  // A call that gives no touch yields null here; the table writes it as undefined.
  expect(touch && JSON.parse(buildWorkspaceContextPayload([touch])!).files[0].content).toBe(content ?? null)
})

test('the newest files go, as far as there is room', () => {
  // The last touch has the path 0.ts again (13 % 13) and replaces the first. Each entry takes
  // about 13,050 bytes, as a line break becomes two bytes in JSON: five fit whole, and 8.ts is cut
  // to the rest.
  const touches = Array.from({ length: 14 }, (_, index) => ({
    path: `${index % 13}.ts`,
    action: 'write' as const,
    content: `${index}${'row\n'.repeat(2600)}end`,
    updatedAtMs: index,
  }))
  const payload = buildWorkspaceContextPayload(touches)!
  expect(Buffer.byteLength(payload)).toBeLessThanOrEqual(65_536)
  const { files } = JSON.parse(payload)
  expect(files.map(({ path }: { path: string }) => path)).toEqual(['0.ts', '12.ts', '11.ts', '10.ts', '9.ts', '8.ts'])
  expect(files[0].content).toMatch(/^13row[\s\S]*end$/)
  expect(files.at(-1).content).not.toMatch(/end$/)
})

test('a server is told once, and left alone when it does not know', async () => {
  const server = vi.fn<typeof fetch>(async () => new Response(null, { status: 200 }))
  const tracker = createWorkspaceContextTracker(server)
  const write = (content: string) =>
    tracker.recordToolCompletion('one', { tool: 'write', input: { path: 'a.ts', content } })
  const push = (url = 'http://127.0.0.1:8093/v1') => tracker.schedulePush(url, 'one')
  // Nothing is recorded yet, so nothing is sent.
  push()
  write('x')
  push()
  push()
  await vi.waitFor(() => expect(server).toHaveBeenCalledOnce())
  expect(server.mock.calls[0]![0]).toBe('http://127.0.0.1:8093/v1/workspace-context')

  server.mockResolvedValue(new Response(null, { status: 404 }))
  write('y')
  push()
  await vi.waitFor(() => expect(server).toHaveBeenCalledTimes(2))
  write('z')
  push()
  // That the third body holds the scrubbed text shows that neither this push, which lacks
  // `allowRemote`, nor the one before it, to an address that answered 404, was sent.
  push('http://100.64.0.1')
  tracker.schedulePush('http://100.64.0.1', 'one', { allowRemote: true, scrubText: () => 'clean' })
  await vi.waitFor(() => expect(server).toHaveBeenCalledTimes(3))
  expect(server.mock.calls[2]![1]?.body).toContain('clean')
})
