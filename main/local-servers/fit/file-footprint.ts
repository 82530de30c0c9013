import { type ModelMemoryFootprint, normalizeModelArchitecture } from './model-memory.ts'

/** What the header of a GGUF file tells. */
export interface GgufGeometry
  extends Pick<
    ModelMemoryFootprint,
    | 'gpuResidentBytes'
    | 'pleMmapBytes'
    | 'blockCount'
    | 'attentionLayerCount'
    | 'headCountKv'
    | 'keyLength'
    | 'valueLength'
    | 'slidingWindow'
    | 'slidingWindowLayerCount'
    | 'ssmStateBytesPerSeq'
    | 'qsaCompressRatios'
    | 'indexerKeyLength'
  > {
  readonly architecture: string | null
  readonly totalFileBytes: number | null
}

/** `known` goes before what the file says, and adds what it can't say. */
export function toHardwareFitInput(
  file: GgufGeometry,
  known: Partial<Omit<ModelMemoryFootprint, 'architecture'>> = {},
): ModelMemoryFootprint {
  const { architecture, totalFileBytes, ...geometry } = file
  const name = architecture ?? ''
  return {
    ...geometry,
    architecture: name,
    sizeBytes: totalFileBytes ?? 0,
    mmprojDequantF32: normalizeModelArchitecture(name) === 'qwen4exp',
    ...known,
  }
}
