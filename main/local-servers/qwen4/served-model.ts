import path from 'node:path'
import { isQwen4ModelId } from '#shared/models/model-ids.ts'
import type { ForeignModel } from './chat-model.ts'
import type { Qwen4Health } from './health.ts'

/** What answers in the place of Qwen4: it itself, a file of the person's own, or a server of another make. */
export interface ServedModel {
  readonly isQwen4: boolean
  /** False for a model that can only talk. */
  readonly takesTools: boolean
  /** Nobody can tell it to answer without thinking: it would only begin anew. */
  readonly thinksFreely?: boolean
  readonly foreign?: ForeignModel
}

/** What counts until a server has told. */
export const expectedModel: ServedModel = { isQwen4: true, takesTools: true }

const architectureOfQwen4 = 'qwen4exp'
const thinkingSwitch = 'enable_thinking'

/** A file's name can't tell: whatever people import gets the same one. */
export function servedModel(health: Partial<Qwen4Health>, foreign?: ForeignModel): ServedModel {
  if (foreign) {
    const isQwen4 = isQwen4ModelId(path.basename(foreign.name ?? ''))
    return { isQwen4, takesTools: foreign.takesTools, foreign }
  }
  const { architecture = architectureOfQwen4, takesTools = true, thinkingControl = thinkingSwitch } = health
  const isQwen4 = architecture === architectureOfQwen4
  return { isQwen4, takesTools, ...(!isQwen4 && thinkingControl !== thinkingSwitch && { thinksFreely: true }) }
}
