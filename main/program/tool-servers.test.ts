/*
 * Takes one tool server through its whole life against the real runtime: connected, used with
 * permission, switched off for the project and removed.
 */
import { expect, test } from 'vitest'
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import { startMcpPeer } from '#test/peers/mcp-server.ts'
import { handleIdeInvoke } from './handle-ide-invoke.ts'
import { startTestRuntime } from './runtime.fixture.ts'

test('agents get the servers that the person connects, ask before they use them, and lose them again', async () => {
  const peer = await startMcpPeer()
  const call = { call: 'peer_echo', input: { text: 'A heron' } }
  // Each inner list is one reply of the scripted model. The first turn uses up the call and
  // "Done.", the second the same call and "Well."
  const { runtime, page, model, say } = await startTestRuntime({ answers: [[call], ['Done.'], [call], ['Well.']] })
  const ask = (method: string, params: JsonRecord) => handleIdeInvoke(runtime, { method, params })
  await runtime.engine.start()

  const added = await ask('mcpUpsertServer', { name: 'peer', url: peer.url })
  expect(added).toMatchObject({ ok: true, mcpState: { servers: [{ name: 'peer', enabled: true }] } })
  await expect.poll(() => runtime.engine.listMcpServers()).toMatchObject([{ name: 'peer', status: 'connected' }])

  say({ method: 'submit', id: '1', conversationId: 'a', text: 'Use it', turnId: 't' })
  // `say` doesn't wait for the turn, so the test polls until the agent's call is held up by the
  // question.
  await expect.poll(() => runtime.openRequests.list().permissions).toHaveLength(1)
  const [{ id, action } = { id: '', action: '' }] = runtime.openRequests.list().permissions
  expect(action).toBe('mcp.peer.echo')
  await ask('ideReplyPermission', { id, decision: 'always' })
  await page.hears({ kind: 'ended', conversationId: 'a' })
  // The last request of the turn carries the tool's result back to the model, which shows that the
  // peer was really called.
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain('A heron')

  const serverId = String(recordOf(added.server)?.id)
  expect(await ask('mcpSetRepoEnabled', { serverId, enabled: false })).toMatchObject({
    mcpState: { excludedServerIds: [serverId] },
  })
  say({ method: 'submit', id: '2', conversationId: 'a', text: 'Again', turnId: 'u' })
  await page.hears({ kind: 'reply', text: 'Well.' })
  // The script calls the tool although it is off. The refusal comes back as the last message, and
  // the turn still ends normally.
  expect(model.requests.at(-1)!.body.messages.at(-1).content).toContain('switched this server off for this project')

  await ask('mcpRemoveServer', { serverId })
  await expect.poll(() => runtime.engine.listMcpServers()).toEqual([])
  await peer.close()
})
