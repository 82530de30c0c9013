/*
 * Checks the backend peer itself, so that tests which lean on it can trust its answers. One test
 * makes calls that don't fit the contract and expects `close` to report them; the other sends real
 * HTTP calls and decodes each answer with the result schema of the same contract.
 */
import { Schema } from 'effect'
import { expect, test } from 'vitest'
import { cloudBackendApi } from '../../renderer/cloud/contract/cloud-backend.ts'
import type { BackendFunction } from '../../renderer/cloud/contract/define.ts'
import { startBackendPeer } from './backend.ts'

const { accounts, conversations, events, snapshots, sync, teams } = cloudBackendApi.public

test('a call that the backend would not take fails the test that made it', async () => {
  const backend = await startBackendPeer()
  backend.mutate('conversations:list', { archived: false })
  backend.mutate('conversations:list', { archive: false })
  backend.mutate('conversations:listAll', {})
  // `mutate` doesn't throw for a misfit, so the failure comes only here. Had `close` resolved,
  // `told` would be undefined and the match would fail.
  const told = await backend.close().catch((error: Error) => error.message)
  expect(told).toMatch(/conversations:list: .*\n.*\["archive"\]\nconversations:listAll: not known here$/)
})

test('it answers as the backend does', async () => {
  const backend = await startBackendPeer()
  const { convexUrl, token } = backend.grant()
  const headers = { authorization: `Bearer ${token}` }
  const write = { operation: 'o', conversation: 'c', turn: 't', userText: 'Hi', events: [{ kind: 'user_message' }] }
  const delta = { conversationId: 'c', turnId: 't', kind: 'text_delta', text: 'Hel' }
  // The order matters: the first write creates conversation "c", which the later calls read. The
  // second has the same `operation` and so gets the stored reply with `replayed: true`.
  const calls: [BackendFunction & { address: string }, object][] = [
    [sync.applySync, write],
    [sync.applySync, write],
    [events.appendStreamDelta, delta],
    [events.listEvents, { conversationId: 'c' }],
    [snapshots.getSessionSnapshot, { conversationId: 'c' }],
    [snapshots.getSessionSnapshot, { conversationId: 'elsewhere' }],
    [conversations.list, {}],
    [accounts.me, {}],
    [accounts.getCreditStatus, {}],
    [teams.list, {}],
  ]
  for (const [{ address: path, kind, result }, args] of calls) {
    const body = JSON.stringify({ path, args })
    const response = await fetch(`${convexUrl}/api/${kind}`, { method: 'POST', headers, body })
    const Answer = Schema.Struct({ status: Schema.Literal('success'), value: result })
    // Without `onExcessProperty`, a field that the contract doesn't have would pass unnoticed.
    const read = Schema.decodeUnknownSync(Answer, { onExcessProperty: 'error' })
    const answer = await response.json()
    expect(() => read(answer), path).not.toThrow()
  }
  await backend.close()
})
