/*
 * Runs a test engine against a small local server that notes each body it gets, and checks that a
 * written file is told to it only while it is named as the session's server.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test, vi } from 'vitest'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import { followWorkspaceFiles } from './workspace-files.ts'

test('files go only to the server that answers the session now', async () => {
  const told: string[] = []
  const server = createServer(async (request, response) => {
    told.push((await request.toArray()).join(''))
    response.end()
  }).listen(0, '127.0.0.1')
  let isOurs = true
  const write = (path: string) => [{ call: 'write', input: { path, content: `in ${path}` } }]
  const run = await startTestEngine({
    answers: [write('a.md'), ['Done.'], write('b.md'), ['Done.']],
    plugin: (engine) => {
      const files = followWorkspaceFiles(engine)
      // The order counts: `followWorkspaceFiles` forgets the server at a primary request, so it
      // has to be named again after that.
      engine.session.hook('http.request', ({ sessionID }) => {
        if (isOurs) files.servedBy(sessionID, `http://127.0.0.1:${(server.address() as AddressInfo).port}`)
      })
    },
  })
  await run.ask('Write a.')
  // The push is scheduled and may arrive after the answer is done.
  await vi.waitFor(() => expect(told).toHaveLength(1))
  expect(JSON.parse(told[0]!).files).toEqual([{ path: 'a.md', action: 'write', content: 'in a.md' }])

  isOurs = false
  await run.ask('Write b.')
  // Nobody named the server for the second question, so b.md isn't told.
  expect(told).toHaveLength(1)
  await run.close()
  server.close()
})
