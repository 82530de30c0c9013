/*
 * Checks callout placement, panel size, the reticle and label fading against exact numbers. The
 * placement tests compare plain results, while the panel and reticle tests draw into a list and
 * look at what the call returns or how many strokes were pushed. The label test steps one state
 * object that changes in place, so its steps only make sense in their order.
 */
import { expect, test } from 'vitest'
import { HudDrawList } from '../../core/hud-draw-list.ts'
import { mat4Identity, mat4Perspective } from '../../core/matrix.ts'
import { drawCalloutPanel } from './callout-panel.ts'
import { type CalloutRequest, placeCallout } from './callout-placement.ts'
import { createLabelVisibility, stepLabelVisibility } from './label-visibility.ts'
import { drawHudReticle } from './reticle.ts'

const layout = { viewportWidth: 400, viewportHeight: 300 }
const box = (id: string, more: Partial<CalloutRequest> = {}): CalloutRequest => ({
  id,
  anchorX: 100,
  anchorY: 150,
  width: 80,
  height: 20,
  ...more,
})

test('a callout stands above its point, on the side with room, with a bent line to it', () => {
  const [placed] = placeCallout([box('a')], layout)
  // The box starts 20 right of the anchor and its bottom, 110 + 20, is 20 above it. The line meets
  // its left edge at half its height.
  expect(placed).toMatchObject({ side: 'right', boxX: 120, boxY: 110, attachX: 120, attachY: 120 })
  expect(placed).toMatchObject({ stemEndX: 100, stemEndY: 134, elbowX: 114, elbowY: 120 })
  // On the right the box would end at 350 + 20 + 80 = 450, beyond 400, so it starts at 350 - 20 -
  // 80 = 250.
  expect(placeCallout([box('a', { anchorX: 350 })], layout)[0]).toMatchObject({ side: 'left', boxX: 250 })
  expect(placeCallout([box('a', { width: 900 })], layout)[0]!.boxX).toBe(8)
})

test('callouts step aside for each other, the one with the highest priority last', () => {
  const requests = [box('low'), box('hidden', { visible: false }), box('high', { priority: 1 }), box('middle')]
  const placed = placeCallout(requests, layout)
  // Results keep the order of the requests, without the hidden one. Only 'high' gets the place at
  // 110; the others are 26 away, their height of 20 and a gap of 6.
  expect(placed.map(({ id, boxX, boxY }) => [id, boxX, boxY])).toEqual([
    ['low', 120, 136],
    ['high', 120, 110],
    ['middle', 120, 84],
  ])
  const crowd = Array.from({ length: 30 }, (_, i) => box(`c${i}`, { anchorX: 150 + i, anchorY: 140 + i }))
  const boxes = placeCallout(crowd, layout)
  const overlapping = boxes.filter((a, i) =>
    boxes.some((b, j) => i < j && Math.abs(a.boxX - b.boxX) < 80 && Math.abs(a.boxY - b.boxY) < 20),
  )
  expect(overlapping).toEqual([])
})

test('a panel is as large as its texts', () => {
  const list = new HudDrawList(1)
  const sizeOf = (texts: { title: string; subtitle?: string }) => {
    const { width, height } = drawCalloutPanel(list, { ...texts, anchorX: 50, anchorY: 90 }).placement!
    return [width, height]
  }
  expect(sizeOf({ title: 'a' })).toEqual([92, 22])
  expect(sizeOf({ title: 'a', subtitle: 'a longer line of text' })).toEqual([168, 37])
  expect(drawCalloutPanel(list, { title: 'a', alpha: 0.004 })).toEqual({ drawn: false })
})

test('nothing is drawn around what lies behind the camera', () => {
  const list = new HudDrawList(1)
  const seen = { viewProj: mat4Perspective(mat4Identity(), 1, 1, 0.1, 100), viewport: { width: 200, height: 100 } }
  const at = (z: number) => drawHudReticle(list, { ...seen, worldPos: [0, 0, z] })
  // The second reticle's point is in front, but without a camera it can't be projected. The stroke
  // count is read last, after both calls.
  expect([at(5).drawn, drawHudReticle(list, { worldPos: [0, 0, -5] }).drawn, list.strokeCount]).toEqual([
    false,
    false,
    0,
  ])
  expect(at(-5)).toEqual({ drawn: true, screenX: 100, screenY: 50 })
  // The reticle pushes 84 strokes: 4 × 10 for the brackets, 32 for the ring, 8 for the crosses and
  // 4 for the diamond.
  expect(list.strokeCount).toBeGreaterThan(80)
})

test('a label that flickers stays as it is, and others fade', () => {
  const label = createLabelVisibility()
  expect(stepLabelVisibility(label, true, 0.016)).toMatchObject({ shown: true, alpha: 1 })
  // Each even step agrees again and sets the count back to 0, so it never reaches the 2 needed.
  for (let i = 0; i <= 10; i++) stepLabelVisibility(label, i % 2 === 0, 0.016)
  expect(label.shown).toBe(true)
  stepLabelVisibility(label, false, 0.05)
  // The second refusal in a row hides the label and takes 0.05 / 0.15 off its alpha. The next step
  // lasts over a second, so it needs no confirmation.
  expect(stepLabelVisibility(label, false, 0.05)).toMatchObject({ shown: false, alpha: expect.closeTo(2 / 3) })
  expect(stepLabelVisibility(label, true, 1.5)).toMatchObject({ shown: true, alpha: 1 })
})
