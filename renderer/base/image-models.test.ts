import { expect, test } from 'vitest'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { imageRejectionText, modelRejectsImages } from './image-models.ts'

const withQwen4 = (state: string, visionReady: boolean, companion: boolean) =>
  ({
    qwen4: { installed: true, server: { state, visionReady }, mmproj: { installed: true, enabled: companion } },
  }) as unknown as LocalModelSnapshot

test('images go only where a model can see them', () => {
  const rejects = (id: string) =>
    [null, withQwen4('idle', false, true), withQwen4('idle', false, false), withQwen4('ready', false, true)].map(
      (snapshot) => modelRejectsImages(id, snapshot),
    )
  expect(rejects('qwen4')).toEqual([true, false, true, true])
  expect(rejects('agent-tavik')).toEqual([false, false, true, true])
  expect(rejects('ergo')).toEqual([true, true, true, true])
  expect(rejects('google/gemini-4-neon')).toEqual([false, false, false, false])
  expect(imageRejectionText('quorlix/ergo-e32-maya-s')).toBe('Rudi R32 Ivud-U is text-only.')
})
