/*
 * Tests how the picker writes token limits, searches its models and words their names and measured
 * abilities.
 */
import { expect, test } from 'vitest'
import { formatTokenLimit, matchesModelQuery, stripModelLabelDecorations, verifiedModelLine } from './model-labels.ts'

test('token limits', () => {
  // 1_048_576 is about 1.049 million, within 0.06 of a whole one, hence `1M`; 200_000 / 1024 is
  // 195.3, hence `195K`.
  const limits = [262_144, 1_048_576, 1_500_000, 200_000, 999, 0, undefined]
  expect(limits.map(formatTokenLimit)).toEqual(['256K', '1M', '1.5M', '195K', '999', '', ''])
})

test('a model is found by parts of its name, with or without what stands between', () => {
  const found = (query: string) => matchesModelQuery(query, ['Qwen4 35B-A3B', 'Local'])
  expect(['qwen4 35b', 'qwen435b', '35B.a3', 'LOCAL', ' - ', ''].map(found)).toEqual(Array(6).fill(true))
  // Terms are searched one by one, so words from two of them don't match together.
  expect(found('local qwen')).toBe(false)
  expect(matchesModelQuery('', [])).toBe(true)
})

test('names and measured abilities', () => {
  expect(stripModelLabelDecorations('Zuzurav 2 Mini (Local · $0)')).toBe('Zuzurav 2 Mini')
  expect(stripModelLabelDecorations('Flash (Fireworks) (LATEST)')).toBe('Flash')
  const model = { id: 'm', name: 'M' }
  expect(verifiedModelLine({ ...model, verifiedTools: true, measuredTokPerSec: 41.6 })).toBe(
    'Verified · Tools · 42 tok/s',
  )
  // A speed that isn't finite counts as unmeasured, and nothing else is verified here.
  expect(verifiedModelLine({ ...model, measuredTokPerSec: Number.NaN })).toBeUndefined()
})
