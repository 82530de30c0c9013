import { messageOf } from '#shared/text/message-of.ts'
import { readGgufHeader } from '../../../models/gguf/header.ts'
import type { LoraModuleTarget } from '../../../models/surgery/target-audit.ts'

/** How much an adapter changes what it changes, compared with the model's own weights. */
export interface RelativeDeltas {
  readonly mean: number
  readonly max: number
}

const factor = '.lora_a'
/** Of a factor that is written as one row. */
const usualRank = 32

/**
 * The modules that a GGUF adapter changes, by name. Its file doesn't tell how much: one of them gets the largest delta, the
 * others the mean. Fails for what is no such file.
 */
export function readLoraModules(bytes: Buffer, name: string, { max, mean }: RelativeDeltas): LoraModuleTarget[] {
  const { bytes: start, tensorCount } = readHeader(bytes, name)
  let at = start
  const number = (width: 4 | 8) => {
    at += width
    return width === 4 ? bytes.readUInt32LE(at - width) : Number(bytes.readBigUInt64LE(at - width))
  }
  const ranks = new Map<string, number>()
  for (let tensor = 0; tensor < tensorCount; tensor++) {
    const length = number(8)
    if (length > bytes.length - at) throw new Error(`${name} ends within its list of tensors.`)
    at += length
    const tensorName = bytes.toString('utf8', at - length, at)
    const dimensions = number(4)
    if (dimensions > 8) throw new Error(`${name} has a tensor of ${dimensions} dimensions.`)
    const shape = Array.from({ length: dimensions }, () => number(8))
    at += 12 // its type, and where its numbers begin
    if (tensorName.endsWith(factor)) ranks.set(tensorName.slice(0, -factor.length), shape[1] ?? usualRank)
  }
  const modules = [...ranks].sort(([one], [other]) => one.localeCompare(other))
  return modules.map(([key, rank], index) => ({ key, rank, relDelta: index === modules.length - 1 ? max : mean }))
}

function readHeader(bytes: Buffer, name: string) {
  try {
    return readGgufHeader(bytes, name)
  } catch (cause) {
    throw new Error(`Invalid GGUF v3 LoRA header: ${messageOf(cause)}`, { cause })
  }
}
