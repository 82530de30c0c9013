/*
 * Runs one chat through a compaction and then a turn of eight tool calls, checking that the early
 * rule stays in and that the messages only grow at the end.
 */
import { expect, test } from 'vitest'
import { startTestRuntime } from '../../program/runtime.fixture.ts'

test('a rule outlives a compaction, and every later request goes on from the one before', async () => {
  const steps = Array.from({ length: 8 }, (_, step) => [{ call: 'write', input: { path: `${step}.txt`, content: '' } }])
  const { model, page, runtime, say } = await startTestRuntime({ answers: [['Understood.'], ...steps, ['Done.']] })
  const ended = () => expect.poll(() => page.told).toContainEqual(expect.objectContaining({ kind: 'ended' }))
  say({ method: 'submit', conversationId: 'c1', text: 'Never push to main.' })
  await ended()
  expect(await runtime.engine.compactSession()).toMatchObject({ ok: true })
  // The first turn's `ended` would otherwise satisfy the second wait at once.
  page.told.length = 0
  say({ method: 'submit', conversationId: 'c1', text: 'Write eight files.' })
  await ended()

  const later = model.requests.slice(1).map(({ body }) => body.messages)
  for (const [index, messages] of later.entries()) {
    expect(JSON.stringify(messages)).toContain('Never push to main.')
    // The first one has no predecessor, so it compares two empty lists.
    expect(messages.slice(0, later[index - 1]?.length ?? 0)).toEqual(later[index - 1] ?? [])
  }
  // Eight calls and the closing answer make nine requests.
  expect(later).toHaveLength(9)
})
