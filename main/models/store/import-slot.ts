/*
 * Chooses which custom variant an imported file becomes, and refuses split models and files whose
 * header doesn't fit that variant.
 */
import path from 'node:path'
import { inspectGgufFile } from '../gguf/inspect-file.ts'
import { ModelVerificationError } from './errors.ts'
import { validateModelFileHeader } from './header-gate.ts'
import type { ModelPlaces } from './stored-model.ts'

const CUSTOM = { qwen4: 'qwen4-35b-a3b-custom', zuzurav: 'zuzurav-2-mini-custom' } as const

/** The variant that a file of the person's becomes. A `named` one takes only its own architecture. Fails for no such file. */
export async function findImportSlot(places: ModelPlaces, source: string, named?: string): Promise<string> {
  // The error needs an id even before a slot is chosen, so an unnamed import reports the Qwen4
  // one.
  const refuse = (message: string) => new ModelVerificationError({ variantId: named ?? CUSTOM.qwen4, message })
  const result = await inspectGgufFile(source)
  if (!result.ok) throw refuse(result.message)
  const { architecture, splitCount } = result.inspection
  if ((splitCount ?? 1) > 1) {
    throw refuse(`${path.basename(source)} is one of ${splitCount} parts of a model and can't run alone.`)
  }
  const slot = named ?? (architecture === 'zuzurav2_loop' ? CUSTOM.zuzurav : CUSTOM.qwen4)
  const isQwen4 = places.variant(slot).family === 'qwen4-35b-a3b'
  // An unnamed 'llama' file lands in the Qwen4 slot and passes as any chat model; with that slot
  // named, 'qwen4exp' is expected and it is refused.
  const expected = isQwen4 ? (named ? 'qwen4exp' : 'any chat model') : 'zuzurav2_loop'
  const refusal = await validateModelFileHeader(source, expected)
  if (refusal) throw refuse(refusal)
  return slot
}
