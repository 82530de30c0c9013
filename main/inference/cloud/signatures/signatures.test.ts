/*
 * Takes one signed answer through its whole round: a streamed response is marked with its writer,
 * and the message made from its delta then goes into requests to the same model, to another one,
 * and through the stripping of signatures. What marking adds is what the requests read later, so
 * the second half depends on the first. The other test reads envelopes and model names directly.
 */
import { expect, test } from 'vitest'
import { carryOverThoughtSignatures, stripGoogleThoughtSignatures } from './request-signatures.ts'
import { markThoughtSignatures } from './response-signatures.ts'
import { decodeThoughtSignatureEnvelope, normalizeSignatureModelId } from './signature.ts'

const writer = { modelId: 'google/gemini-4-neon', thinkingLevel: 'HIGH' }
const writerFields = { thoughtSignatureModelId: writer.modelId, thoughtSignatureLevel: 'HIGH' }

test('a streamed answer gets its writer, and everything else stays as it is', async () => {
  const signed = { choices: [{ delta: { content: 'Hi', extra_content: { google: { thought_signature: 'a|b' } } } }] }
  const text = `: hello\r\n\ndata: ${JSON.stringify(signed)}\n\ndata: [DONE]\n\n`
  const bytes = new TextEncoder().encode(text)
  const body = new ReadableStream({
    start(stream) {
      // Pieces of seven bytes cut through the JSON and the blank lines between events, so marking
      // has to put events together across chunks.
      for (let at = 0; at < bytes.length; at += 7) stream.enqueue(bytes.slice(at, at + 7))
      stream.close()
    },
  })
  const answer = new Response(body, { headers: { 'content-type': 'text/event-stream' } })
  const [comment, data, end] = (await markThoughtSignatures(answer, writer).text()).split('\n\n')
  // The \r belongs to the text that went in: events are parted by \n\n here, and neither a comment
  // nor the end marker may change on the way.
  expect([comment, end]).toEqual([': hello\r', 'data: [DONE]'])
  const { delta } = JSON.parse(data!.slice(5)).choices[0]
  expect(delta).toEqual({
    content: 'Hi',
    extra_content: { google: { thought_signature: 'a|b', ...writerFields } },
    reasoning_details: [
      { type: 'reasoning.encrypted', format: 'vertex-thought-signature-v1', data: 'a|b', ...writerFields },
    ],
  })

  const message = { role: 'assistant', ...delta }
  const goesTo = (model: string) => carryOverThoughtSignatures([message], model)[0]
  const plain = { role: 'assistant', content: 'Hi' }
  // The short name matches the stored google/gemini-4-neon once both are normalized. The signature
  // goes back bare: the writer's fields and reasoning_details are gone from the request.
  expect(goesTo('gemini-4-neon')).toEqual({ ...plain, extra_content: { google: { thought_signature: 'a|b' } } })
  expect(goesTo('gemini-4-carbon')).toEqual(plain)
  expect(stripGoogleThoughtSignatures([message])).toEqual([plain])
})

test('names', () => {
  const { modelId, rawSignature } = decodeThoughtSignatureEnvelope('vx_tsig_v1|gemini-3.8-flash|HIGH|a|b')
  expect([modelId, rawSignature]).toEqual(['google/gemini-3.8-flash', 'a|b'])
  // Two more bars are needed behind the version for an envelope. With one, the pattern doesn't
  // match, and the whole text counts as the signature.
  expect(decodeThoughtSignatureEnvelope('vx_tsig_v1|google/x').rawSignature).toBe('vx_tsig_v1|google/x')
  const names = [
    'vantrel/google/gemini-4-neon',
    'projects/p/publishers/google/models/gemini-4-neon',
    'models/gemini-4-neon',
  ]
  expect(new Set(names.map(normalizeSignatureModelId))).toEqual(new Set(['google/gemini-4-neon']))
})
