import { expect, test } from 'vitest'
import { shapeSubqRequest } from '../byok/subq-request.ts'
import { prepareBody } from '../cloud/prepare-body.ts'
import { redactMessageSecrets } from './redact-egress.ts'
import {
  endsWithToolTurn,
  shapeErgoRequest,
  shapeQwen4Request,
  shapeTavikRequest,
  shapeZuzuravRequest,
} from './request-shapers.ts'

const thought = { role: 'assistant', reasoning_content: 'The same long thought comes to me again and again.' }

test.each([
  [{ temperature: 0.7, top_k: 64 }, {}, { temperature: 0.7, top_k: 40, top_p: 0.95, reasoning_effort: 'high' }],
  [{ temperature: 0.7, top_k: 12.9 }, { repeatSamplingBump: 1 }, { temperature: 0.7, top_k: 12 }],
  [{ temperature: 0.7, top_k: 0 }, { repeatSamplingBump: 2 }, { temperature: 1, presence_penalty: 1.4, top_k: 40 }],
  [{ messages: [thought, thought] }, {}, { temperature: 1 }],
  [{ messages: [thought, thought] }, { deterministic: true }, { temperature: 0, presence_penalty: 0 }],
  [{ reasoning_effort: 'max' }, { reasoningEffort: 'low' }, { reasoning_effort: 'xhigh' }],
  [{ enable_thinking: false }, { reasoningEffort: 'low' }, { reasoning_effort: 'off' }],
  [{ stream: true }, { reasoningEffort: 'low' }, { reasoning_effort: 'low', stream_options: { include_usage: true } }],
] as const)('Qwen4: %j with %j', (body, options, expected) => {
  expect(shapeQwen4Request(body, options)).toMatchObject({ model: 'qwen4-35b-a3b', ...expected })
})

test('Zuzurav, Ergo and Tavik', () => {
  expect(shapeZuzuravRequest({}, { reasoningEffort: 'medium' })).toEqual({
    temperature: 0.6,
    top_p: 0.95,
    top_k: 40,
    reasoning_effort: 'medium',
  })
  expect(shapeZuzuravRequest({ top_p: 0.5 }, { repeatSamplingBump: 1 })).toMatchObject({
    temperature: 0.85,
    top_p: 0.5,
  })
  expect(shapeZuzuravRequest({ temperature: 2 }, { deterministic: true, repeatSamplingBump: 2 })).toEqual({
    temperature: 2,
  })

  const afterTool = { temperature: 0.2, messages: [{ role: 'tool', content: 'done' }] }
  expect(shapeErgoRequest(afterTool)).toEqual({
    ...afterTool,
    model: 'ergo-1.1t',
    presence_penalty: 0.65,
    frequency_penalty: 0.45,
    repetition_penalty: 1.08,
  })
  expect(shapeErgoRequest(afterTool, 'ergo-1.1t', { deterministic: true })).not.toHaveProperty('presence_penalty')

  expect(shapeTavikRequest({ temperature: 1, enable_thinking: true }, { reasoningEffort: 'low' })).toMatchObject({
    temperature: 0,
    reasoning_effort: 'low',
    max_tokens: 16384,
  })
  const calm = shapeTavikRequest({ max_tokens: 9 }, { reasoningEffort: 'high', repeatSamplingBump: 2 })
  expect(calm).toMatchObject({ temperature: 0.6, reasoning_effort: 'off', enable_thinking: false, max_tokens: 9 })
})

test('a server of another make gets only what all understand', () => {
  const tools = [{ function: { name: 'read' } }]
  const messages = [{ role: 'assistant', content: null, tool_calls: [] }]
  const body = { model: 'm', messages, tools, stream: true, max_tokens: 9, reasoning_effort: 'high', seed: 1 }
  const common = ['messages', 'model', 'stream', 'stream_options']
  for (const shape of [shapeTavikRequest, shapeQwen4Request]) {
    const sent = (contextTokens: number, { isQwen4 = false, takesTools = true } = {}) =>
      shape(body, { model: { isQwen4, takesTools, foreign: { contextTokens, takesTools } } })
    const fields = (...circumstances: Parameters<typeof sent>) => Object.keys(sent(...circumstances)).sort()
    expect(fields(32_768)).toEqual([...common, 'tools'])
    expect(fields(65_536, { takesTools: false })).toEqual([...common, 'max_tokens'].sort())
    const sampling = ['temperature', 'top_p', 'presence_penalty', 'frequency_penalty']
    expect(fields(32_768, { isQwen4: true })).toEqual([...common, ...sampling, 'tools'].sort())
    expect(sent(32_768).messages).toEqual([{ ...messages[0], content: '' }])
  }
})

test("a person's own model is sampled as its file says, until it repeats itself", () => {
  const model = { isQwen4: false, takesTools: false }
  const body = { messages: [], tools: [{ function: { name: 'read' } }] }
  const sampling = (shaped: object) =>
    Object.fromEntries(Object.entries(shaped).filter(([name]) => /^(temperature|top_|tools|\w+_penalty)/.test(name)))
  for (const shape of [shapeTavikRequest, shapeQwen4Request]) {
    expect(sampling(shape(body, { model }))).toEqual({})
    expect(sampling(shape(body, { model, repeatSamplingBump: 1 }))).toEqual({
      repeat_penalty: 1.08,
      presence_penalty: 0.4,
      frequency_penalty: 0.15,
    })
  }
  expect(shapeQwen4Request({ ...body, temperature: 0.2 }, { model })).toMatchObject({ temperature: 0.2, top_k: 40 })
  expect(shapeQwen4Request(body, { model, deterministic: true })).toMatchObject({ temperature: 0 })
})

test('reminders after a tool turn do not end it', () => {
  const reminder = { role: 'user', content: [{ type: 'text', text: ' <system-reminder>Go on.</system-reminder>' }] }
  expect(endsWithToolTurn([{ role: 'assistant', tool_calls: [{}] }, reminder])).toBe(true)
  expect(endsWithToolTurn([{ role: 'tool' }, { role: 'user', content: 'Stop.' }])).toBe(false)
})

test('attachments that a model cannot take leave a notice', () => {
  const unread = 'See ERROR: Cannot read "a.png" (this model does not support image input). Inform the user.'
  const media = { role: 'user', content: [{ type: 'text', text: unread }, { image_url: 'a' }, { type: 'input_audio' }] }
  const texts = (visionReady: boolean) => {
    const { messages } = shapeQwen4Request({ messages: [media] }, { visionReady })
    return (messages as [typeof media])[0].content.map((part) => part.text?.match(/install|audio\/video|ERROR/)?.[0])
  }
  expect(texts(true)).toEqual(['ERROR', undefined, 'audio/video'])
  expect(texts(false)).toEqual(['install', 'install', 'install'])
  const { messages } = shapeErgoRequest({ messages: [media] }, 'ergo-e32-maya-s')
  expect(JSON.stringify(messages)).toContain('[Attachment omitted: local Rudi R32 Ivud-U is text-only]')
})

test('the engine goes on with what it has asked', async () => {
  const asked = frozen({
    model: 'm',
    stream: true,
    reasoning_effort: 'high',
    tools: [{ function: { name: 'b' } }, { function: { name: 'a' } }],
    messages: [
      { role: 'system', content: 'Be good.' },
      { role: 'user', content: [{ type: 'image_url', image_url: { url: 'data:image/png;base64,AAAA' } }] },
      { role: 'assistant', tool_calls: [{ id: '1', function: { name: 'a', arguments: '{}' }, extra_content: {} }] },
      { role: 'tool', tool_call_id: '1', content: 'key sk-proj-abcdefghijklmnop1234' },
    ],
  })
  const shapes = [shapeQwen4Request, shapeZuzuravRequest, shapeTavikRequest, shapeSubqRequest]
  for (const shape of shapes) expect(shape(asked, {})).not.toBe(asked)
  shapeErgoRequest(asked)
  prepareBody(asked, 'https://aiplatform.googleapis.com/v1')
  prepareBody(asked, 'https://api.test/v1')
  await redactMessageSecrets(asked.messages)
})

/** Whoever changes it in place fails. */
function frozen<Value extends object>(value: Value): Value {
  for (const member of Object.values(value)) if (typeof member === 'object' && member) frozen(member)
  return Object.freeze(value)
}
