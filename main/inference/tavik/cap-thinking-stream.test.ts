/*
 * Checks how long thoughts are cut, from the budgets and the shortened draft to whole streams.
 * Small helpers write server-sent events, pack them into a response and send it through the filter
 * with mocked callbacks. The tests then compare the text that comes out, and which callback was
 * told, since a stream that ends by itself and one that is cut report differently.
 */
import { expect, test, vi } from 'vitest'
import { capThinkingStream } from './cap-thinking-stream.ts'
import { buildThinkingCarryForward, shortenThought, thinkingBudgetForAttempt } from './thinking-budget.ts'

test('the budget shrinks until the model does not think any more', () => {
  const budgets = [0, 1, 2, 3].map((attempt) => thinkingBudgetForAttempt(attempt))
  expect(budgets.map(({ maxThinkingTokens, reasoningEffort }) => `${maxThinkingTokens} ${reasoningEffort}`)).toEqual([
    '512 low',
    '256 low',
    '0 off',
    '0 off',
  ])
})

test('a long thought is carried on without its middle', () => {
  const thought = shortenThought(`${'a'.repeat(2500)}${'b'.repeat(2500)}`)
  // Of 5000 characters 840 stay from the start and 1557 from the end, so the end, where the
  // thought had got to, weighs more.
  expect(thought).toMatch(/^a{840} … b{1557}$/)
  expect(buildThinkingCarryForward(thought)).toContain(`Prior partial analysis:\n${thought}\n</thinking`)
  expect(buildThinkingCarryForward('  ')).not.toContain('analysis')
})

const event = (delta: object, extras = {}) => `data: ${JSON.stringify({ choices: [{ delta }], ...extras })}\n\n`
const think = (length: number) => event({ reasoning_content: 'x'.repeat(length) })
const streamed = (...events: string[]) => {
  const pieces = events.map((event) => new TextEncoder().encode(event))
  return new Response(ReadableStream.from(pieces), { headers: { 'content-type': 'text/event-stream' } })
}

/**
 * Unless a test gives a continuation, the next request fails with a 500, which leads to the
 * closing notice.
 */
function cap(response: Response, continueAfterCap = async () => new Response(null, { status: 500 })) {
  const onBudgetHit = vi.fn()
  const onCleanFinish = vi.fn()
  const { signal } = new AbortController()
  const options = { maxThinkingTokens: 512, signal, continueAfterCap, onBudgetHit, onCleanFinish }
  return { answer: capThinkingStream(response, options).text(), onBudgetHit, onCleanFinish }
}

// 1941 characters come to fewer than 512 tokens, one more reaches them. In the other cases the
// model has already answered when the 9000 characters come. A tag that opens and closes within one
// event counts as an answer, so the later open tag is no longer watched.
test.each([
  ['just within the budget', [think(1941), event({ content: 'Done.' })]],
  ['after a word', [event({ content: 'Well' }), think(9000)]],
  ['after a call', [event({ tool_calls: [{}] }), think(9000)]],
  ['closed at once', [event({ content: '<think>a</think>' }), event({ content: `<think>${'x'.repeat(9000)}` })]],
])('thoughts go on: %s', async (_, events) => {
  const { answer, onCleanFinish } = cap(streamed(...events))
  expect(await answer).toBe(events.join(''))
  expect(onCleanFinish).toHaveBeenCalledOnce()
})

test('the answer of the next request takes the place of further thoughts', async () => {
  const usage = { prompt_tokens: 7, completion_tokens: 3, total_tokens: 10 }
  const next = async () => streamed(event({ content: 'Done.' }), event({}, { usage }), 'data: [DONE]\n\n')
  // The second event brings the thought to 1942 characters, which is 512 tokens. It is still
  // passed on, but the third one is not.
  const { answer, onBudgetHit, onCleanFinish } = cap(streamed(think(1000), think(942), think(1)), next)
  const text = await answer
  expect(text.startsWith(think(1000) + think(942) + event({ content: 'Done.' }))).toBe(true)
  // The 512 tokens that were cut off are added to the usage of the second request: 3 + 512 = 515
  // and 10 + 512 = 522.
  expect(text).toContain(
    '"completion_tokens":515,"total_tokens":522,"completion_tokens_details":{"reasoning_tokens":512}',
  )
  expect(onBudgetHit.mock.calls[0]![0]).toMatchObject({ estimatedReasoningTokens: 512 })
  expect(onCleanFinish).not.toHaveBeenCalled()
})

test('without one the answer ends, and says why', async () => {
  // An open tag in the text counts as thought and not as an answer, so the 5000 characters after
  // it are still watched.
  const text = await cap(streamed(event({ content: '<think>' }), think(5000), think(1))).answer
  expect(text).toMatch(/thinking budget reached.*"finish_reason":"stop".*\n\ndata: \[DONE]\n\n$/)
})
