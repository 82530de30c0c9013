/*
 * Checks the drawn atlas, the measuring and shortening of text, and where its quads are placed.
 * The numbers follow from the font: each letter advances 0.64 of the size, capitals are 0.72 high
 * and a line is 1.25.
 */
import { expect, test } from 'vitest'
import { HUD_QUAD, HUD_QUAD_FLOATS, HudDrawList } from '../core/hud-draw-list.ts'
import { drawText, ellipsizeText, measureText } from './draw-text.ts'
import { getGlyphAtlas, lookupGlyph } from './glyph-atlas.ts'

test('every letter has ink of its own', () => {
  const atlas = getGlyphAtlas()
  const drawings = new Set<string>()
  for (const { col, row, hasInk, char } of atlas.glyphs.values()) {
    // `i` runs through the cell's 32 by 32 texels: `i >> 5` is the row, `i & 31` the column, and 3
    // picks alpha.
    const alphas = Array.from({ length: 32 * 32 }, (_, i) => {
      return atlas.pixels[((row * 32 + (i >> 5)) * atlas.width + col * 32 + (i & 31)) * 4 + 3]!
    })
    // The letter stands in both pairs so that a failure names it.
    expect([char, alphas.some((alpha) => alpha === 255)]).toEqual([char, hasInk])
    drawings.add(alphas.join())
  }
  expect(drawings.size).toBe(atlas.glyphs.size)
  // The font lacks this code point, so the box stands in.
  expect(lookupGlyph(atlas, 0x1f600).char).toBe('□')
  expect(
    ['0', '9', ' ', '~', '→', '□']
      .map((char) => lookupGlyph(atlas, char.codePointAt(0)!))
      .map(({ col, row }) => row * 16 + col),
  ).toEqual([...[0, 9, 10, 94, 95, 121]])
})

test('text is measured by letters, also by those of two code units', () => {
  // Two letters take 12.8, and the single gap between them adds 1.
  expect(measureText('AB', 10, 0.1)).toMatchObject({ width: expect.closeTo(13.8), height: 12.5, glyphCount: 2 })
  expect(measureText('😀', 10).width).toBeCloseTo(6.4)
  expect(measureText('AB', -3)).toMatchObject({ width: 0, height: 0 })
})

// At size 10 a letter or dot takes 6.4 pixels. In 40 pixels six fit, three of them dots; the dots
// alone need 19.2.
test.each([
  ['ABCDEFGHIJ', 64, 'ABCDEFGHIJ'],
  ['ABCDEFGHIJ', 40, 'ABC...'],
  ['ABCDEFGHIJ', 20, '...'],
  ['ABCDEFGHIJ', 15, ''],
])('%s in %i pixels is %j', (text, width, shown) => {
  expect(ellipsizeText(text, width, 10)).toBe(shown)
})

test('text stands where it is aligned', () => {
  const placed = (options: Parameters<typeof drawText>[4]) => {
    // Five of the six letters have ink but the list has room for three, and the width still counts
    // them all.
    const list = new HudDrawList(1, { maxQuads: 3 })
    const { quadsEmitted, width } = drawText(list, 'a bcde', 100, 100, { sizePx: 10, ...options })
    expect([quadsEmitted, list.quadCount, width]).toEqual([3, 3, expect.closeTo(38.4)])
    const { quadOffsetXEm, quadOffsetYEm } = lookupGlyph(getGlyphAtlas(), 97)
    const [first, second] = [0, HUD_QUAD_FLOATS]
    return {
      x: list.quadData[first + HUD_QUAD.x]! - quadOffsetXEm * 10,
      y: list.quadData[first + HUD_QUAD.y]! - quadOffsetYEm * 10,
      next: list.quadData[second + HUD_QUAD.x]! - quadOffsetXEm * 10,
    }
  }
  // The second quad is `b`, two advances on, since the space moves the pen without a quad.
  expect(placed({})).toEqual({ x: expect.closeTo(100, 4), y: expect.closeTo(100, 4), next: expect.closeTo(112.8, 4) })
  // Half of 38.4 is taken from x, and 7.2 times 1.2 from y.
  expect(placed({ align: 'center', baseline: 'bottom' })).toMatchObject({
    x: expect.closeTo(80.8, 4),
    y: expect.closeTo(91.36, 4),
  })
  expect(placed({ align: 'right', baseline: 'baseline' })).toMatchObject({
    x: expect.closeTo(61.6, 4),
    y: expect.closeTo(92.8, 4),
  })
})
