import { expect, test } from 'vitest'
import { openLocalEnvelope, sealLocalEnvelope } from './local-envelope.ts'

const key = Buffer.alloc(32, 7)
const place = 'notes.sqlite\0notes\x001'

test('a sealed text opens again, in its own place and with its own key', () => {
  for (const text of ['größer', '']) {
    const envelope = sealLocalEnvelope(key, place, text)
    expect(envelope).toMatch(/^vx_loc1:[\w-]{16}:[\w-]{22}:[\w-]*$/)
    expect(openLocalEnvelope(key, place, envelope)).toBe(text)
    expect(sealLocalEnvelope(key, place, text)).not.toBe(envelope)
    expect(() => openLocalEnvelope(key, 'notes.sqlite\0notes\x002', envelope)).toThrow()
    expect(() => openLocalEnvelope(Buffer.alloc(32, 8), place, envelope)).toThrow()
  }
  expect(openLocalEnvelope(undefined, place, 'from before')).toBe('from before')
})

test('an envelope of the format that stores hold opens', () => {
  const stored = 'vx_loc1:AAAAAAAAAAAAAAAA:14Y2v6yzJMYfdc_V7930uw:Cb3I3pQ'
  expect(openLocalEnvelope(key, 'a\0b', stored)).toBe('hello')
})

const [iv, tag] = ['A'.repeat(16), 'A'.repeat(22)]
test.for([
  [`vx_loc1:${iv}:${tag}`, /expected 4 colon-separated segments/],
  [`vx_loc1:${iv}:${tag}::`, /expected 4 colon-separated segments/],
  [`vx_loc1:${iv}:${tag}:a+b=`, /ciphertext: invalid base64url characters/],
  [`vx_loc1:${iv}:${tag.slice(1)}B:`, /authTag: non-canonical/],
  [`vx_loc1:AAAA:${tag}:`, /iv=3 \(expected 12\), tag=16 \(expected 16\)/],
] as const)('%s is refused', ([envelope, reason]) => {
  expect(() => openLocalEnvelope(key, place, envelope)).toThrow(reason)
})

test.for([
  [Buffer.alloc(31, 1), /expected 32 bytes, got 31/],
  [Buffer.alloc(32), /zeroized/],
] as const)('a key that is none seals nothing', ([wrongKey, reason]) => {
  expect(() => sealLocalEnvelope(wrongKey, place, 'text')).toThrow(reason)
})
