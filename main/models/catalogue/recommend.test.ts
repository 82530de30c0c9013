/*
 * Checks the real catalogue for consistency, then pins down which variant and which conversation
 * length are recommended for sample computers. The tables sit on or near the thresholds in
 * recommend.ts, so moving a threshold or renaming a variant shows up here.
 */
import { expect, test } from 'vitest'
import { findModelVariant, modelCatalog, resolveOverlayBaseVariant } from './catalogue.ts'
import {
  maxQwen4ContextTokens,
  recommendQwen4ContextTokens,
  recommendQwen4Variant,
  recommendZuzuravContextTokens,
  recommendZuzuravVariant,
} from './recommend.ts'

test('every overlay lies on a variant, and everything that can be downloaded says from where and how much', () => {
  for (const variant of modelCatalog) {
    // A base must not be an overlay itself, because resolving goes down one level only.
    expect(resolveOverlayBaseVariant(variant).baseVariantId).toBeNull()
    // The id stands on both sides just so that a failure names the variant.
    expect([variant.id, Boolean(variant.downloadURL), variant.expectedBytes > 0]).toEqual([
      variant.id,
      !variant.isCustom,
      !variant.isCustom,
    ])
  }
  // The name is that of the first shard, but the size is that of both.
  expect(findModelVariant('qwen4-35b-a3b-iq2xs')).toMatchObject({
    fileName: 'Qwen4-35B-A3B-UD-IQ2_XS-00001-of-00002.gguf',
    expectedBytes: 24_474_366_240,
  })
  const stray = { ...modelCatalog[1]!, baseVariantId: 'gone' }
  expect(() => resolveOverlayBaseVariant(stray)).toThrow('references unknown base variant "gone"')
})

// A card of 48 GB doesn't help Qwen4 when the computer has 32 GB: both larger variants also ask
// for 64 or 36 GB of RAM, which leaves iq2xs. Without a card, 64 GB of RAM is enough for q4km, but
// q8_0 needs 96.
test.each([
  ['linux', 16, 8, 'zuzurav-2-mini', 'qwen4-35b-a3b-iq2xs'],
  ['linux', 32, 48, 'zuzurav-2-mini', 'qwen4-35b-a3b-iq2xs'],
  ['linux', 64, 48, 'zuzurav-2-mini', 'qwen4-35b-a3b-q8_0'],
  ['linux', 64, 0, 'zuzurav-2-mini', 'qwen4-35b-a3b-q4km'],
  ['darwin', 8, 0, 'zuzurav-2-mini-uncensored-iq2m', 'qwen4-35b-a3b-iq2xs'],
  ['darwin', 24, 0, 'zuzurav-2-mini-uncensored-q4k', 'qwen4-35b-a3b-iq2xs'],
  ['darwin', 64, 0, 'zuzurav-2-mini', 'qwen4-35b-a3b-q4km'],
  ['darwin', 96, 0, 'zuzurav-2-mini', 'qwen4-35b-a3b-q8_0'],
])('%s with %i GB and a card with %i GB', (platform, ramGB, cudaVramGB, zuzurav, qwen4) => {
  expect(recommendZuzuravVariant({ platform, ramGB, cudaVramGB }).id).toBe(zuzurav)
  expect(recommendQwen4Variant({ platform, ramGB, cudaVramGB }).id).toBe(qwen4)
})

const mac = { backend: 'metal', ramGB: 36, vramGB: 0 } as const
const card = { backend: 'cuda', ramGB: 64, vramGB: 24 } as const
const unified = { backend: 'cuda', ramGB: 128, vramGB: 0, unifiedMemory: true } as const

// A working set of 22,118 MB counts as 22,118 / 0.75 / 1024, rounded to 29 GB, which falls below
// the 32 GB step and gives 65,536. The unified computer has a budget of 128 × 0.75 = 96 GB.
test.each([
  [mac, 262_144, 262_144],
  [{ ...mac, workingSetMB: 22_118 }, 65_536, 262_144],
  [card, 262_144, 262_144],
  [{ ...card, vramGB: 12 }, 32_768, 65_536],
  [unified, 262_144, 1_048_576],
])('conversations with Qwen4 on %j', (memory, recommended, longest) => {
  expect(recommendQwen4ContextTokens(memory)).toBe(recommended)
  expect(maxQwen4ContextTokens(memory)).toBe(longest)
})

test('a size that was asked for counts as far as it is possible', () => {
  const small = { ...mac, ramGB: 24 }
  const asked = [32_768, 131_072, 100_000, 1_048_576].map((size) => recommendQwen4ContextTokens(small, size))
  // With 24 GB the usual size is 65,536. Asking for less doesn't lower it, 100,000 isn't one of
  // the sizes on offer, and 1,048,576 can't be requested at all.
  expect(asked).toEqual([65_536, 131_072, 65_536, 65_536])
  expect([16_384, 65_536].map((size) => recommendZuzuravContextTokens(mac, size))).toEqual([16_384, 32_768])
})
