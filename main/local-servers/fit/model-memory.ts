/** What is known of a model before it runs. Sizes are bytes; what isn't known is as usual for the architecture. */
export interface ModelMemoryFootprint {
  readonly architecture: string
  /** Of the weight files. */
  readonly sizeBytes?: Maybe
  /** The same, as a catalogue tells it. */
  readonly expectedBytes?: Maybe
  /** Weights that have to be in the memory of the GPU, when some can stay on the disk. */
  readonly gpuResidentBytes?: Maybe
  /** Tables that the server reads from the disk as it needs them. */
  readonly pleMmapBytes?: Maybe
  readonly loraBytes?: Maybe
  readonly mtpBytes?: Maybe
  readonly mmprojBytes?: Maybe
  /** The projector takes twice its size once it's loaded. */
  readonly mmprojDequantF32?: boolean

  readonly blockCount?: Maybe
  readonly attentionLayerCount?: Maybe
  /** For all layers, or for each. */
  readonly headCountKv?: number | readonly number[] | null
  readonly keyLength?: Maybe
  readonly valueLength?: Maybe
  /** 0 switches it off. */
  readonly slidingWindow?: Maybe
  readonly slidingWindowLayerCount?: Maybe
  /** What a sequence keeps besides its attention. */
  readonly ssmStateBytesPerSeq?: Maybe
  readonly qsaCompressRatios?: readonly number[] | null
  readonly indexerKeyLength?: Maybe
}

type Maybe = number | null

/** How the model will be served. */
export interface MemoryEstimateOptions {
  readonly ctxTokens?: number
  /** Conversations at the same time. */
  readonly parallel?: number
  readonly kvCacheDtype?: KvCacheDtype
  readonly kCacheDtype?: KvCacheDtype
  readonly vCacheDtype?: KvCacheDtype
  /** Copies of a sequence's state that the computer keeps, to go back to. */
  readonly hostCheckpoints?: number
}

/** Bytes of one cached number. */
const kvCacheBytesPerElement = { bf16: 2, f16: 2, q8_0: 34 / 32, q4_0: 18 / 32, iq4_nl: 18 / 32 } as const
export type KvCacheDtype = keyof typeof kvCacheBytesPerElement

const GiB = 1024 ** 3

export type ModelMemoryEstimate = ReturnType<typeof estimateModelMemoryFootprint>

/** The memory that a model will take, on the GPU ("device") and beside it ("host"). */
export function estimateModelMemoryFootprint(model: ModelMemoryFootprint, options: MemoryEstimateOptions = {}) {
  const architecture = normalizeModelArchitecture(model.architecture)
  const { kvCacheDtype = 'bf16', kCacheDtype = kvCacheDtype, vCacheDtype = kvCacheDtype } = options
  const ctxTokens = Math.max(1, Math.floor(options.ctxTokens ?? 32_768))
  const parallel = Math.max(1, Math.floor(options.parallel ?? 1))
  const { keyLength, valueLength, kvHeads, slidingWindow, slidingLayers, fullLayers } = attentionOf(model, architecture)

  const weightsBytes = positive(model.gpuResidentBytes) ?? amount(model.sizeBytes ?? model.expectedBytes)
  const gpuResidentWeightsBytes = weightsBytes + amount(model.loraBytes)
  const mtpBytes = amount(model.mtpBytes)
  const mmprojBytes = amount(model.mmprojBytes) * (model.mmprojDequantF32 ? 2 : 1)

  const headBytes = keyLength * kvCacheBytesPerElement[kCacheDtype] + valueLength * kvCacheBytesPerElement[vCacheDtype]
  const slidingWindowCells =
    slidingWindow > 0 ? Math.min(ctxTokens, Math.ceil((slidingWindow * parallel + 512) / 256) * 256) : 0
  const fullAttentionKvBytes = Math.round(fullLayers * kvHeads * headBytes * ctxTokens * parallel)
  const slidingWindowKvBytes = Math.round(slidingLayers * kvHeads * headBytes * slidingWindowCells)
  const qsaIndexerBytes = architecture === 'qwen4exp' ? indexerBytes(model, fullLayers, ctxTokens * parallel) : 0

  const stateBytes = atLeast0(model.ssmStateBytesPerSeq) ?? (architecture === 'qwen4exp' ? 66_846_720 : 0)
  const recurrentStateBytes = Math.round(stateBytes * parallel)
  const computeWorkspaceGiB = 0.35 + 0.015 * (gpuResidentWeightsBytes / GiB)
  const computeWorkspaceBytes = Math.round(computeWorkspaceGiB * GiB)

  const companionBytes = mtpBytes + mmprojBytes
  const attentionKvBytes = fullAttentionKvBytes + qsaIndexerBytes + slidingWindowKvBytes
  const totalDeviceBytes =
    gpuResidentWeightsBytes + companionBytes + attentionKvBytes + recurrentStateBytes + computeWorkspaceBytes

  const checkpointBytes = recurrentStateBytes + slidingWindowKvBytes
  const hostCheckpoints = Math.max(0, Math.floor(options.hostCheckpoints ?? 2))
  const hostCheckpointBytes = hostCheckpoints * checkpointBytes
  const pleMmapBytes = amount(model.pleMmapBytes)
  const totalHostBytes = pleMmapBytes + hostCheckpointBytes

  return {
    architecture,
    ctxTokens,
    parallel,
    kCacheDtype,
    vCacheDtype,
    slidingWindowCells,
    gpuResidentWeightsBytes,
    companionBytes,
    fullAttentionKvBytes,
    qsaIndexerBytes,
    slidingWindowKvBytes,
    recurrentStateBytes,
    computeWorkspaceBytes,
    totalDeviceBytes,
    pleMmapBytes,
    hostCheckpointBytes,
    totalHostBytes,
    gpuResidentWeightsGiB: gpuResidentWeightsBytes / GiB,
    companionGiB: companionBytes / GiB,
    mtpGiB: mtpBytes / GiB,
    mmprojGiB: mmprojBytes / GiB,
    fullAttentionKvGiB: fullAttentionKvBytes / GiB,
    qsaIndexerGiB: qsaIndexerBytes / GiB,
    slidingWindowKvGiB: slidingWindowKvBytes / GiB,
    attentionKvGiB: attentionKvBytes / GiB,
    recurrentStateGiB: recurrentStateBytes / GiB,
    computeWorkspaceGiB,
    totalDeviceGiB: totalDeviceBytes / GiB,
    pleMmapGiB: pleMmapBytes / GiB,
    hostCheckpointGiB: hostCheckpointBytes / GiB,
    totalHostGiB: totalHostBytes / GiB,
  }
}

/** The two architectures that the program serves have names of their own here; others keep theirs. */
export function normalizeModelArchitecture(name: string): string {
  const told = name.trim().toLowerCase()
  if (/qwen4exp|qwen4 35b/.test(told)) return 'qwen4exp'
  if (/zuzurav2_loop|zuzurav 2 mini/.test(told)) return 'zuzurav2_loop'
  return told || 'unknown'
}

/** What an architecture usually has. Without a number of sliding layers all of them have the window. */
const usual = {
  qwen4exp: { keyLength: 256, slidingWindow: 0, kvHeads: 2, attentionLayers: 10, slidingLayers: undefined },
  zuzurav2_loop: { keyLength: 128, slidingWindow: 1024, kvHeads: 8, attentionLayers: 24, slidingLayers: 20 },
  other: { keyLength: 128, slidingWindow: 0, kvHeads: 8, attentionLayers: 32, slidingLayers: undefined },
} as const

function attentionOf(model: ModelMemoryFootprint, architecture: string) {
  const known = usual[architecture as keyof typeof usual] ?? usual.other
  const heads = model.headCountKv
  /** Layers without heads have no attention. */
  const headsOfLayers = Array.isArray(heads) ? heads.filter((count) => count > 0) : undefined
  const countedLayers =
    architecture === 'qwen4exp' ? positive(positives(model.qsaCompressRatios).length) : atLeast0(model.blockCount)
  const attentionLayers =
    atLeast0(model.attentionLayerCount) ?? headsOfLayers?.length ?? countedLayers ?? known.attentionLayers

  const keyLength = positive(model.keyLength) ?? known.keyLength
  const slidingWindow = Math.max(0, model.slidingWindow ?? known.slidingWindow)
  const withWindow = atLeast0(model.slidingWindowLayerCount) ?? known.slidingLayers ?? attentionLayers
  const slidingLayers = slidingWindow > 0 ? Math.min(attentionLayers, withWindow) : 0
  return {
    keyLength,
    valueLength: positive(model.valueLength) ?? keyLength,
    kvHeads: headsOfLayers ? mean(headsOfLayers, 0) : (positive(heads as Maybe | undefined) ?? known.kvHeads),
    slidingWindow,
    slidingLayers,
    fullLayers: attentionLayers - slidingLayers,
  }
}

/** The index by which sparse attention finds what matters. */
function indexerBytes(model: ModelMemoryFootprint, layers: number, tokens: number): number {
  const ratio = Math.max(1, mean(positives(model.qsaCompressRatios), 4))
  return Math.round(layers * Math.ceil(tokens / ratio) * (positive(model.indexerKeyLength) ?? 128) * 2)
}

const positives = (numbers: readonly number[] | null | undefined) => (numbers ?? []).filter((number) => number > 0)
const positive = (value: Maybe | undefined) => (Number(value) > 0 ? Number(value) : undefined)
const atLeast0 = (value: Maybe | undefined) => (value != null && value >= 0 ? value : undefined)
const amount = (value: Maybe | undefined) => positive(value) ?? 0
const mean = (numbers: readonly number[], ofNone: number) =>
  numbers.length > 0 ? numbers.reduce((sum, number) => sum + number, 0) / numbers.length : ofNone
