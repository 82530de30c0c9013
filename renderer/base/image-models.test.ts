/*
 * Tests whether images may go along to a model, and what a person is told when they can't. The
 * snapshots are partial and cast, with just the fields that these cases need, so the compiler
 * won't notice when the functions begin to read another one.
 */
import { expect, test } from 'vitest'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { imageRejectionText, modelRejectsImages } from './image-models.ts'

const withQwen4 = (state: string, visionReady: boolean, companion: boolean) =>
  ({
    qwen4: { installed: true, server: { state, visionReady }, mmproj: { installed: true, enabled: companion } },
  }) as unknown as LocalModelSnapshot

test('images go only where a model can see them', () => {
  // In order: no snapshot, an idle server with its companion enabled, the same with it disabled,
  // and a ready server that reports no vision, which outweighs the enabled companion.
  const rejects = (id: string) =>
    [null, withQwen4('idle', false, true), withQwen4('idle', false, false), withQwen4('ready', false, true)].map(
      (snapshot) => modelRejectsImages(id, snapshot),
    )
  expect(rejects('qwen4')).toEqual([true, false, true, true])
  // Without a snapshot the agent isn't judged by Qwen4, so images aren't refused as they are for
  // `qwen4` itself.
  expect(rejects('agent-tavik')).toEqual([false, false, true, true])
  expect(rejects('ergo')).toEqual([true, true, true, true])
  expect(rejects('google/gemini-4-neon')).toEqual([false, false, false, false])
  expect(imageRejectionText('quorlix/ergo-e32-maya-s', null)).toBe('Rudi R32 Ivud-U is text-only.')
  expect(imageRejectionText('ergo', null)).toBe("This model can't see pictures.")
})

test("a model that could see names the file that it needs, and a file of the person's own none", () => {
  // The defaults describe a published model whose projector isn't installed.
  const advice = (variant: object, mmproj: object, modelName = 'Qwen4 35B-A3B') =>
    imageRejectionText('agent-tavik', {
      variants: [{ id: 'q4', installed: true, ...variant }],
      qwen4: { modelName, activeVariantId: 'q4', mmproj: { name: 'Vision Projector', enabled: true, ...mmproj } },
    } as unknown as LocalModelSnapshot)
  expect(advice({}, {})).toBe('To see pictures, this model needs the “Vision Projector”.')
  expect(advice({}, { installed: true, enabled: false })).toContain('Vision Projector')
  // In turn: the projector is in use, the model's name isn't the catalogue's, the active variant
  // isn't installed.
  const cannot = "This model can't see pictures."
  expect([
    advice({}, { installed: true }),
    advice({}, {}, 'qwen3-coder-30b'),
    advice({ installed: false }, {}),
  ]).toEqual([cannot, cannot, cannot])
})
