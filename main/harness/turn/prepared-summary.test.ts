/*
 * Tests compactAhead by playing the successive requests of one session with conversations of
 * growing length and a made-up fill of the window. Requests go through repeatCutover first and
 * compactAhead second, as a swap made in one request has to show again in the next. The thresholds
 * behind the numbers are 78,000 tokens to start a summary and 91,000 to put it in place, for a
 * window of 100,000. The diag counters tell which way a request went.
 */
import { expect, test, vi } from 'vitest'
import type { ModelMessage } from '#platform/engine/index.ts'
import { messageText } from '../core/messages.ts'
import { startTestHarness } from '../harness.fixture.ts'
import { repeatCutover } from './cut-over.ts'
import { compactAhead, type SummaryWriter } from './prepared-summary.ts'
import { turnMemory } from './turn-memory.ts'

const contextTokens = 100_000
/**
 * A message depends only on its index, so conversation(5) begins with the very messages of
 * conversation(3). The digest of a prepared summary holds across requests only because of that.
 */
const conversation = (count: number): ModelMessage[] =>
  Array.from({ length: count }, (_, index) =>
    index % 2 === 0
      ? { id: `m${index}`, role: 'user', content: index === 0 ? 'Mend it. Never push.' : `Go on ${index}.` }
      : { id: `m${index}`, role: 'assistant', content: 'I do.' },
  )

async function start(writeSummary?: SummaryWriter) {
  const { folder, harness, sessionID } = await startTestHarness()
  const turn = { sessionID, contextTokens, cwd: folder, model: { providerID: 'test', id: 'm' } }
  const state = harness.sessionState(sessionID)
  return {
    state,
    diag: harness.diag,
    /** A request that fills so much of the window. */
    async request(messages: readonly ModelMessage[], fill: number) {
      const { figures } = turnMemory.of(sessionID)
      const sent = repeatCutover(state, figures, messages)
      // The measure gives the same figure before and after a swap, so a swap seems to have saved
      // nothing. The growth guard is tested with that.
      await compactAhead(harness, turn, sent, () => ({ tokens: fill * contextTokens }), writeSummary)
      return sent.messages
    },
  }
}

test('a summary is written ahead, and takes the place of what it tells when the window is nearly full', async () => {
  const { diag, request } = await start()
  await request(conversation(3), 0.7)
  expect(diag.speculativeCompactionsStarted).toBe(0)
  await request(conversation(3), 0.8)
  // 90,000 tokens are still below 91,000, so five messages come back whether or not the summary is
  // ready.
  expect(await request(conversation(5), 0.9)).toHaveLength(5)
  // The summary is written in the background, so the request is repeated until one finds it ready.
  // Those that come too early change nothing.
  const [checkpoint, ...rest] = await vi.waitFor(async () => {
    const messages = await request(conversation(5), 0.92)
    expect(diag.speculativeCompactionsCommitted).toBe(1)
    return messages
  })
  expect(rest).toEqual(conversation(5).slice(3))
  expect(messageText(checkpoint!)).toContain('(Verbatim)\n- Never push.')
  expect((await request(conversation(7), 0.5))[0]).toEqual(checkpoint)

  // It has hardly helped: another one would neither.
  await request(conversation(7), 0.93)
  // After the swap 92,000 tokens were noted. At 93,000 the prompt has grown by 1,000, while 35,000
  // are needed, so no second summary is started.
  expect(diag).toMatchObject({ speculativeCompactionsStarted: 1, compactionGrowthGuardSkips: 1 })
})

test('a summary of messages that are gone is thrown away', async () => {
  const { diag, request } = await start()
  await request(conversation(5), 0.8)
  // The prepared summary stands for five messages, and the third is now another one, so the digest
  // differs. The same request drops the summary and, being over 78,000, starts a new one.
  const changed = conversation(7).with(2, { id: 'other', role: 'user', content: 'Something else.' })
  expect(await request(changed, 0.92)).toEqual(changed)
  expect(diag).toMatchObject({ speculativeCompactionsDiscarded: 1, speculativeCompactionsStarted: 2 })
})

test('a model may write it, but not forget the rules', async () => {
  const { request } = await start(async ({ prompt }) => `It was asked: ${prompt.includes('Mend it.')}`)
  await request(conversation(4), 0.8)
  const text = await vi.waitFor(async () => {
    const [first] = await request(conversation(6), 0.95)
    expect(messageText(first!)).toContain('It was asked: true')
    return messageText(first!)
  })
  // The writer's answer lacks the heading for constraints, so summarize puts the rules before it.
  expect(text).toContain('<summary>\n## User Security & Boundary Constraints (Verbatim)\n- Never push.\n\nIt was')
})
