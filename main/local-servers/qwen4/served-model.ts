import path from 'node:path'
import { isQwen4ModelId } from '#shared/models/model-ids.ts'
import { pickerModels } from '#shared/models/picker-models.ts'
import { type ForeignModel, shownName } from './chat-model.ts'
import type { Qwen4Health } from './health.ts'

/** What answers in the place of Qwen4: it itself, a file of the person's own, or a server of another make. */
export interface ServedModel {
  readonly isQwen4: boolean
  /** What people read of it. Absent for the program's own models and for a file on this computer. */
  readonly name?: string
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

/** A file's name can't tell: whatever people import gets the same one. `address` is where a server of another make answers. */
export function servedModel(health: Partial<Qwen4Health>, foreign?: ForeignModel, address = ''): ServedModel {
  if (foreign) {
    const isQwen4 = isQwen4ModelId(path.basename(foreign.name ?? ''))
    return { isQwen4, name: shownName(foreign.name) ?? hostOf(address), takesTools: foreign.takesTools, foreign }
  }
  const { architecture = architectureOfQwen4, takesTools = true, thinkingControl = thinkingSwitch } = health
  const isQwen4 = architecture === architectureOfQwen4
  return { isQwen4, takesTools, ...(!isQwen4 && thinkingControl !== thinkingSwitch && { thinksFreely: true }) }
}

/** What is told of whoever answers in the place of Qwen4; nothing while that itself does. */
export const otherThanQwen4 = (name: string | undefined): string | undefined =>
  name === pickerModels.qwen4.name ? undefined : name

/** A server of another make often doesn't tell how much its model holds, and then a usual size is taken. */
export const tellsNoSize = (model?: ServedModel): boolean => model?.foreign?.contextTokens === null

/** What stands for the name of a model that nobody has told. */
export const hostOf = (address: string): string => URL.parse(address)?.host || address
