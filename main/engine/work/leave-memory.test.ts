/*
 * Fills a host context with fifty sessions and fifty ended subagents, releases each kind once and
 * checks who is left. The records are put straight into the context, so no engine has to run. The
 * expected numbers follow from the twenty that are kept of each kind, plus the sessions that are
 * busy.
 */
import { expect, test } from 'vitest'
import { sessionState } from '../../base/session-state.ts'
import { createEngineHostContext } from '../create-context.ts'
import { routeEngineEvent } from '../events/route-engine-event.ts'
import { bindConversation } from '../sessions.ts'
import { beginActiveTurn } from '../turns/active-turn.ts'
import { releaseSessions, releaseSubagents } from './leave-memory.ts'
import { upsertSubagentRecord } from './subagents.ts'

const notes = sessionState(() => ({ text: '' }))
const counted = (word: string) => Array.from({ length: 50 }, (_, number) => `${word}${number}`)

test('what has rested longest leaves memory, and nothing that somebody still needs', () => {
  const ctx = createEngineHostContext({ cwd: '.', apiOrigin: '', plugins: () => [] }, routeEngineEvent)
  for (const id of counted('s')) {
    bindConversation(ctx, `c-${id}`, id)
    notes.of(id).text = 'much'
  }
  beginActiveTurn(ctx, 's0')
  ctx.activeSessionId = 's1'
  const task = { parentSessionId: 's2', agent: 'general', description: 'Count' }
  upsertSubagentRecord(ctx, 'running', task)
  for (const [endedAtMs, id] of counted('sub').entries()) {
    // A new record begins as running, so its end is written over it. The index serves as end time,
    // which makes sub0 the oldest.
    Object.assign(upsertSubagentRecord(ctx, id, { ...task, parentSessionId: 's3' }), {
      status: 'completed',
      endedAtMs,
      reply: '3',
    })
  }
  // Busy are s0 by its turn, s1 as the active one, s2 through its running subagent and s4, which
  // moves to the end. Of the 46 others the first 26 go, s3 and s5 to s29, so 20 + 4 = 24 stay.
  releaseSessions(ctx, 's4')
  releaseSubagents(ctx)

  expect([...ctx.sessions.keys()].slice(0, 4)).toEqual(['s0', 's1', 's2', 's30'])
  expect([ctx.sessions.size, ctx.conversations.size, ctx.sessions.has('s4')]).toEqual([24, 24, true])
  expect([notes.peek('s3'), notes.peek('s49')]).toEqual([undefined, { text: 'much' }])
  expect(ctx.subagents.get('sub29')).toMatchObject({ parentSessionId: 's3', reply: '' })
  expect(ctx.subagents.get('sub30')).toMatchObject({ reply: '3' })
})
