/*
 * Checks what the Qwen4 and surgery scenes draw, without a canvas or a host. The build helper
 * spawns a scene's sections in a test world; its look function updates them with data, steps the
 * world and reads the resulting batches by label. The tests then compare heights, colours and
 * anchors with fixed numbers, and two more look at the letters that callouts need and at the hash
 * behind seeming chance.
 */
import { expect, test } from 'vitest'
import { INSTANCE_FLOATS } from '#gx3d/core/instanced-batch.ts'
import { STROKE } from '#gx3d/core/strokes.ts'
import { rounded, stage } from '#gx3d/kit/stage.fixture.ts'
import { getGlyphAtlas, lookupGlyph } from '#gx3d/text/glyph-atlas.ts'
import { buildReferenceSurgerySnapshot } from '#shared/surgery/snapshot.ts'
import { frameAt } from './qwen4/frame.fixture.ts'
import { qwen4Scene } from './qwen4/scene.ts'
import type { SceneBuild, SceneMoment, SceneSection } from './scene-section.ts'
import { hashStepSeed } from './step-seed.ts'
import { surgeryScene } from './surgery/scene.ts'

/** A scene without a host. `look` shows it the data and gives what is drawn. */
function build<Data, Entity>(scene: { readonly build: SceneBuild<readonly SceneSection<Data, Entity>[]> }) {
  const { spawn, world } = stage()
  const sections = spawn(scene.build)
  const look = (data: Data, moment: Partial<SceneMoment> = {}) => {
    // By default time stands still and nothing is selected, so a picture depends on the data and
    // on what the test passes in moment.
    const now = { elapsed: 0, dt: 0, selectedKey: null, selectedLayer: 1, ...moment }
    for (const section of sections) section.update(data, now)
    const { instancedBatches, strokeBatches } = world.stepFrame(0)
    return {
      /** Their heights. */
      boxes(label: string) {
        const { data, count } = instancedBatches.find((batch) => batch.label === label)!
        // A box takes INSTANCE_FLOATS numbers and its height is the sixth of them, so that of box
        // 2 is at 2 * INSTANCE_FLOATS + 5.
        return rounded(Array.from({ length: count }, (_, box) => data[box * INSTANCE_FLOATS + 5]!))
      },
      stroke: (label: string) => strokeBatches.find((batch) => batch.label === label),
    }
  }
  return { entities: sections.flatMap(({ entities }) => entities), look }
}

// Boxes past draftK stay at 0.22, as all four do when mtpActive is false. With draftK 3 and
// avgAccept 1, one box stands at 0.84, two at 0.48 and the fourth at 0.22.
test.each([
  ['not installed', { mtpActive: false }, [0.22, 0.22, 0.22, 0.22]],
  ['right more often than not', { draftK: 2, avgAccept: 1.4 }, [0.84, 0.84, 0.22, 0.22]],
  ['right once in three words', { draftK: 3, avgAccept: 1 }, [0.84, 0.48, 0.48, 0.22]],
])('the head that guesses ahead is %s', (_, counters, heights) => {
  const { look } = build(qwen4Scene)
  expect(look(frameAt('streaming', counters)).boxes('qwen4.mtp.draft-track')).toEqual(heights)
})

test('the selected layer stands out, and a fault is red', () => {
  const { look } = build(qwen4Scene)
  // The index counts from 0, as the layers do here: the slice from 5 to 10 has box 7 in its
  // middle, at 1.36.
  const layersWith = (selectedLayer: number) => look(frameAt('idle'), { selectedLayer }).boxes('qwen4.hybrid.layers40')
  // The layers around the selected one rise a little with it.
  expect(layersWith(7).slice(5, 10)).toEqual([0.515, 0.581, 1.36, 0.581, 0.515])
  expect(layersWith(40)[39]).toBe(1.081)
  const redOf = (phase: 'error' | 'streaming') =>
    look(frameAt(phase)).stroke('qwen4.hc.stream.0.stroke')!.data[STROKE.red]
  expect([redOf('error'), redOf('streaming')]).toEqual([expect.closeTo(0.949), expect.closeTo(0.24)])
})

test('gates stand evenly around the core, however many there are', () => {
  const { entities, look } = build(surgeryScene)
  const snapshot = buildReferenceSurgerySnapshot()
  // Measured on the ground, by x and z alone; a difference in height does not count.
  const gap = (from: number, to: number) => {
    const [a, b] = [from, to].map((gate) => entities.find(({ gateNumber }) => gateNumber === gate)!.anchor)
    return Math.hypot(a![0] - b![0], a![2] - b![2])
  }
  look(snapshot)
  // Six gates on a ring are 60 degrees apart, where the straight gap equals the radius, here 3.45.
  // The pair 6 and 1 closes the ring.
  expect([gap(1, 2), gap(6, 1)]).toEqual([expect.closeTo(3.45), expect.closeTo(3.45)])
  const seventh = { ...snapshot.gates[5]!, gateNumber: 7, status: 'fail' } as const
  // The list of entities was gathered at build, so gate 7 must have its entity before any data
  // names it.
  const seen = look({ ...snapshot, gates: [...snapshot.gates, seventh] })
  expect(gap(6, 7)).toBeCloseTo(gap(7, 1))
  expect(seen.stroke('surgery.gates.conduit.7.stroke')!.data[STROKE.red]).toBeCloseTo(0.949)
})

test('the HUD has all letters of the callouts', () => {
  const frames = [frameAt('idle', { mtpActive: false, visionReady: false }), frameAt('streaming', { imageCount: 1 })]
  // Qwen4's summarize is taken off its entity and called bare, so it must not rely on this.
  const texts = [
    ...build(qwen4Scene).entities.flatMap(({ label, summarize }) => [label, ...frames.map(summarize)]),
    ...build(surgeryScene).entities.flatMap((entity) => [
      entity.label,
      entity.summarize(buildReferenceSurgerySnapshot()),
      entity.summarize({ ...buildReferenceSurgerySnapshot(), gates: [] }),
    ]),
  ].flatMap((text) => (typeof text === 'string' ? text : [text.subtitle, text.value]))
  // A letter is missing when the lookup answers with the glyph of another one.
  const missing = [...texts.join('')].filter((char) => lookupGlyph(getGlyphAtlas(), char.codePointAt(0)!).char !== char)
  expect(missing).toEqual([])
})

test('what looks drawn by lot is always the same', () => {
  // The first number is above 2_147_483_647, so the hash has to stay unsigned.
  expect([hashStepSeed(0, 0), hashStepSeed(1, 1)]).toEqual([2_872_998_923, 2_079_792_286])
})
