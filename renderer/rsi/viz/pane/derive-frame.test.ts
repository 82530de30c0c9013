/*
 * Checks how a telemetry frame is put together from the page's model and the host's last frame.
 * The first group has no host frame and goes through the phases that the page can tell by itself.
 * The second test passes a host frame through the decoder and then lets it fill the gaps.
 */
import { expect, test } from 'vitest'
import { normalizeInferenceTelemetry, type Qwen4TelemetryFrame } from '#shared/contracts/qwen4-telemetry.ts'
import type { AppModel } from '../../../app/model/app-model.ts'
import { type AppMessage, addPrompt } from '../../../app/model/transcript.ts'
import { local } from '../../../app/update/tell.fixture.ts'
import { decodeQwen4TelemetryFrame } from './decode-frame.ts'
import { deriveQwen4TelemetryFrameFromAppModel } from './derive-frame.ts'

/** A chat whose reply is just coming in. */
function answering(reply: Partial<AppMessage>, change: Partial<AppModel> = {}): AppModel {
  const { messages, nextSeq } = addPrompt(local, { text: 'Why?' }, { startedAtMs: 1000 })
  // `change` is spread last, so a case can undo the streaming that is set here, as the error case
  // must.
  return { ...local, nextSeq, streaming: true, messages: [messages[0]!, { ...messages[1]!, ...reply }], ...change }
}
const thought = { id: 'a', kind: 'thought', text: 'Let me see', running: true } as const
const command = { id: 'b', kind: 'command', command: 'ls', running: true } as const

test.each([
  ['prefill', answering({}), ''],
  ['reasoning', answering({ activity: [thought] }), '<think>…'],
  ['streaming', answering({ activity: [thought], text: 'Because it\n is so' }), 'Because it is so'],
  ['tool_call', answering({ activity: [command], text: 'I look.' }), 'I look.'],
  ['error', answering({ errorText: 'Oops', streaming: false }, { streaming: false }), ''],
  ['idle', local, ''],
])('%s', (phase, model, latestTokenPreview) => {
  // The preview collapses white space, which is why the line break in the streaming case comes out
  // as one space.
  expect(deriveQwen4TelemetryFrameFromAppModel(model, null, 3, 5000)).toMatchObject({
    phase,
    seq: 3,
    metrics: { latestTokenPreview },
  })
})

test('what the page does not know comes from the host', () => {
  const counters = { promptTokens: 90, cachedTokens: 45, completionTokens: 7, reasoningTokens: 0, ttftMs: 300 }
  const metrics = normalizeInferenceTelemetry({ ...counters, mtpEnabled: true, mtpActive: true, visionReady: false })
  const idle = deriveQwen4TelemetryFrameFromAppModel(local, null, 0, 5000)
  const told: Qwen4TelemetryFrame = { ...idle, seq: 9, phase: 'verifying', metrics }
  // The trip through JSON shows that a derived frame survives as text: a NaN would come back as
  // null and be refused.
  expect(decodeQwen4TelemetryFrame(JSON.parse(JSON.stringify(told)))).toEqual(told)
  expect(decodeQwen4TelemetryFrame({ ...told, phase: 'dancing' })).toBeUndefined()

  // The sequence number is the larger of 3 and 9.
  expect(deriveQwen4TelemetryFrameFromAppModel(local, told, 3, 5000)).toMatchObject({
    seq: 9,
    phase: 'verifying',
    metrics,
  })
  // Nobody has measured how much the drafts help.
  expect(metrics).toMatchObject({ draftK: 2, speculativeSpeedup: 1 })
  // The reply has 90 characters, and 90 / 3.8 rounds up to 24 tokens, which beats the host's 7.
  // The time to the first token can't be estimated and stays the host's 300.
  const writing = deriveQwen4TelemetryFrameFromAppModel(answering({ text: 'Because. '.repeat(10) }), told, 3, 5000)
  expect(writing).toMatchObject({ phase: 'streaming', metrics: { completionTokens: 24, ttftMs: 300 } })
})
