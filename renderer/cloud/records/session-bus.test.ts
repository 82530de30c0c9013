/*
 * Checks the session bus reader with an input that isn't a record and with one that mixes both
 * spellings of the names and holds entries that must be dropped.
 */
import { expect, test } from 'vitest'
import { normalizeSessionBusRecord } from './session-bus.ts'

test('sessions and machines are read under the names of every server', () => {
  expect(normalizeSessionBusRecord('none')).toEqual({
    busMode: 'unbounded',
    updatedAtMs: 0,
    sessions: [],
    machines: [],
  })
  // `ide` and `waiting` aren't known here, so they must fall back to `tui` and `idle`. The last
  // machine has a label but no id, which isn't enough to keep it.
  const told = {
    updatedAtMs: 5,
    sessions: [
      { id: ' s ', kind: 'ide', title: '  ', status: 'waiting', chat_id: 'c', machine_id: 'm', updated_ms: 4 },
      { id: 'h', kind: 'harness' },
      { id: 'd', kind: 'desktop', conversationId: '', chat_id: 'c', commandable: false },
    ],
    machines: [{ id: 'm', status: 'online', os: 'linux', gpuSummary: '' }, { label: 'Nobody' }],
  }
  const { sessions, machines } = normalizeSessionBusRecord(told)
  // `toMatchObject` passes over fields that aren't named, but the array must have exactly two
  // entries, so this also proves that `h` was dropped.
  expect(sessions).toMatchObject([
    { id: 's', kind: 'tui', harness: 'tui', title: 's', status: 'idle', conversationId: 'c', machineId: 'm' },
    { id: 'd', kind: 'desktop', commandable: false, machineLabel: 'This Computer' },
  ])
  expect(sessions[1]).not.toHaveProperty('conversationId')
  expect(machines).toEqual([{ id: 'm', label: 'm', host: '', platform: 'linux', online: true, activeRuns: 0 }])
})
