import path from 'node:path'
import { isQwen4ModelId } from '#shared/models/model-ids.ts'
import type { ForeignModel } from './chat-model.ts'
import type { Qwen4Health } from './health.ts'

/** What answers in the place of Qwen4: it itself, a file of the person's own, or a server of another make. */
export interface ServedModel {
  readonly isQwen4: boolean
  /** False for a model that can only talk. */
  readonly takesTools: boolean
  readonly foreign?: ForeignModel
}

/** What counts until a server has told. */
export const expectedModel: ServedModel = { isQwen4: true, takesTools: true }

const architectureOfQwen4 = 'qwen4exp'

/** A file's name can't tell: whatever people import gets the same one. */
export function servedModel(
  { architecture = architectureOfQwen4, takesTools = true }: Pick<Qwen4Health, 'architecture' | 'takesTools'>,
  foreign?: ForeignModel,
): ServedModel {
  if (!foreign) return { isQwen4: architecture === architectureOfQwen4, takesTools }
  const name = path.basename(foreign.name ?? '')
  return { isQwen4: isQwen4ModelId(name), takesTools: foreign.takesTools, foreign }
}
