/*
 * Checks how settings are merged and limited, and the arithmetic of bloom: its share of a light
 * and the sizes of its halved pictures.
 */
import { expect, test } from 'vitest'
import {
  bloomMipChain,
  bloomShare,
  DEFAULT_RENDER_GRAPH_CONFIG,
  isBloomActive,
  normalizeRenderGraphConfig,
  type RenderGraphPatch,
} from './render-graph.ts'

// Each row names only the fields it is about. Switching bloom on at low quality still leaves it 0
// levels, and 7.9 levels are first rounded down to 7, then limited to 4.
test.each<[RenderGraphPatch, object]>([
  [{ quality: 'medium' }, { bloom: { enabled: true, levels: 2 } }],
  [{ quality: 'low' }, { bloom: { enabled: false, levels: 0 } }],
  [{ quality: 'low', bloom: { enabled: true } }, { bloom: { enabled: true, levels: 0 } }],
  [{ bloom: { levels: 7.9, knee: 0 } }, { bloom: { levels: 4, knee: 0.00001, mix: 0.28 } }],
  [{ reducedMotion: true, grainStrength: 0.01 }, { grainStrength: 0 }],
  [
    { grainStrength: 0.05, exposure: 0, blackLift: 0.5 },
    { grainStrength: 0.015, exposure: 0.05, blackLift: 0.25 },
  ],
  [{ dpr: 5 }, { dpr: 3 }],
  [{ dpr: 0.8 }, { dpr: 1 }],
])('%j becomes %j', (patch, config) => {
  expect(normalizeRenderGraphConfig(patch)).toMatchObject(config)
})

test('what a change leaves out stays', () => {
  expect(normalizeRenderGraphConfig()).toBe(DEFAULT_RENDER_GRAPH_CONFIG)
  const dark = normalizeRenderGraphConfig({ bloom: { enabled: false }, exposure: 1 })
  expect(normalizeRenderGraphConfig({ dpr: 2 }, dark)).toEqual({ ...dark, dpr: 2 })
  expect([isBloomActive(DEFAULT_RENDER_GRAPH_CONFIG), isBloomActive(dark)]).toEqual([true, false])
})

// At the threshold of 0.85 the soft part gives 0.25² / (4 * 0.25) = 0.0625, and divided by the
// light 0.0735. At 2 the plain excess wins: 1.15 / 2 = 0.575.
test('bloom begins softly below the threshold', () => {
  expect([0.6, 0.85, 1, 2].map((light) => bloomShare(light))).toEqual([
    0,
    expect.closeTo(0.0735, 4),
    expect.closeTo(0.16),
    expect.closeTo(0.575),
  ])
  expect(bloomMipChain(1280, 720, 4).map(({ width, height }) => `${width}x${height}`)).toEqual([
    ...['640x360', '320x180', '160x90', '80x45'],
  ])
  expect(bloomMipChain(3, 1, 4)).toHaveLength(4)
  expect(bloomMipChain(3, 1, 4)[3]).toMatchObject({ width: 1, height: 1, bytes: 8 })
})
