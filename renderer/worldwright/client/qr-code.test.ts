/*
 * Pins the encoder's output by digest at the edges between code sizes. With two bytes of framing,
 * 17 letters just fill the 19 bytes of the smallest code, and 18 need the next; 193 letters give
 * the same code as 192 because the rest is cut off.
 */
import { expect, it } from 'vitest'
import { fnv1a64Hex } from '../sim/seed.ts'
import { encodeQrMatrix, renderQrSvg } from './qr-code.ts'

/** The codes were compared with those of another encoder, module by module. */
it.each([
  ['x'.repeat(17), 21, 'f1b4b16e9c02b1f5'],
  ['x'.repeat(18), 25, '031ab6cdaebdfd17'],
  ['Ö'.repeat(30), 33, 'ff35493117bf06bb'],
  ['c'.repeat(130), 41, 'df1059683cb8c891'],
  ['d'.repeat(150), 45, 'f861f3d54354f649'],
  ['e'.repeat(192), 49, '10f33100f3e196f3'],
  ['e'.repeat(193), 49, '10f33100f3e196f3'],
])('makes a code of %.12j…', (text, size, digest) => {
  const code = encodeQrMatrix(text)
  expect([code.size, fnv1a64Hex(code.modules.map(Number).join(''))]).toEqual([size, digest])
})

// The smallest code has 21 modules, and a border of 4 on both sides makes 29.
it('draws it with a white border', () => {
  const svg = renderQrSvg('a', 176)
  expect(svg).toContain('width="176" height="176" viewBox="0 0 29 29"')
  expect(svg).toContain('<rect x="4" y="4" width="1" height="1"/>')
})
