/*
 * Checks in a browser that the style sheet agrees with the theme's values in TypeScript, and that
 * the fonts can be loaded.
 */
import { expect, test } from 'vitest'
import { tokenProperty } from '#shared/theme/css.ts'
import { DesignTokens, darklit } from '#shared/theme/darklit.ts'
import './kit.css'

const property = (name: string) => getComputedStyle(document.documentElement).getPropertyValue(name)

test('the style sheet has the values of the design tokens', () => {
  for (const [token, value] of Object.entries(DesignTokens)) {
    // Numbers are milliseconds in the tokens and seconds in the style sheet: 150 would be `0.15s`.
    // The token's name stands on both sides so that a failure tells which one differs.
    expect([token, property(tokenProperty(token))]).toEqual([
      token,
      typeof value === 'number' ? `${value / 1000}s` : value,
    ])
  }
  const { syntax1, syntax2, syntax3, syntax4, diffAddedBg, diffRemovedBg } = darklit.swatch
  expect([1, 2, 3, 4].map((number) => property(`--vx-code-${number}`))).toEqual([syntax1, syntax2, syntax3, syntax4])
  expect([property('--vx-diff-added-line'), property('--vx-diff-removed-line')]).toEqual([diffAddedBg, diffRemovedBg])
})

test.each(['14px "Inter Variable"', 'italic 600 14px "Inter Variable"', '14px "JetBrains Mono"'])(
  'the font %s comes with the program',
  async (font) => {
    // The sample mixes Latin, an arrow and Cyrillic, which two faces have to cover between them.
    const faces = await document.fonts.load(font, 'a → Я')
    expect(faces.map(({ status }) => status)).toEqual(['loaded', 'loaded'])
  },
)
