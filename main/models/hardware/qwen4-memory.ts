import type { LocalModelBackend } from '#shared/contracts/local-model.ts'
import type { ModelVariant } from '../catalogue/model-variant.ts'

/** How the server keeps what it has read of a conversation. */
export type KvCacheMode = 'kv_q8' | 'kv_q4'

/** What the Qwen4 server will hold in the memory of the GPU. */
export interface Qwen4GpuEstimate {
  readonly weightsBytes: number
  readonly gdnStateBytes: number
  /** The tables stay in the computer's memory. */
  readonly pleVramBytes: 0
  /** Only there while an image is read. */
  readonly mmprojSteadyVramBytes: 0
  readonly kvMode: KvCacheMode
  readonly kvBytes: number
  readonly totalGpuBytes: number
  /** With one decimal. */
  readonly totalGpuGiB: number
}

export interface Qwen4Serving {
  readonly backend: LocalModelBackend
  readonly vramGB: number
  readonly contextTokens: number
}

const MiB = 1024 ** 2
const GiB = 1024 ** 3
const gdnStateBytes = 30 * MiB
const usualResidentBytes = Math.round(23.06 * GiB)
/** What a server with large weights leaves on the disk. */
export const leftOnDiskBytes = 1459 * MiB

const fullContext = 262_144
const fullContextBytes: Readonly<Record<KvCacheMode, number>> = { kv_q8: 3.17 * GiB, kv_q4: 1.76 * GiB }

export function estimateQwen4GpuMemory(
  variant: Partial<Pick<ModelVariant, 'gpuResidentBytes' | 'expectedBytes'>>,
  serving: Qwen4Serving,
): Qwen4GpuEstimate {
  const residentBytes = variant.gpuResidentBytes || variant.expectedBytes || usualResidentBytes
  const weightsBytes = weightsOnGpu(residentBytes, serving.backend)
  const kvMode = selectKvCacheMode(serving)
  const kvBytes = estimateKvCacheBytes(serving.contextTokens, kvMode)
  const totalGpuBytes = weightsBytes + gdnStateBytes + kvBytes
  return {
    weightsBytes,
    gdnStateBytes,
    pleVramBytes: 0,
    mmprojSteadyVramBytes: 0,
    kvMode,
    kvBytes,
    totalGpuBytes,
    totalGpuGiB: Math.round((totalGpuBytes / GiB) * 10) / 10,
  }
}

/** As measured for the two smaller quantizations. */
function weightsOnGpu(residentBytes: number, backend: LocalModelBackend): number {
  if (residentBytes <= 14 * GiB) {
    return backend === 'cuda' ? Math.round(13.31 * GiB) : Math.max(0, residentBytes - 512 * MiB)
  }
  if (residentBytes <= 26 * GiB) return Math.round((backend === 'metal' ? 17.9 : 19.2) * GiB)
  return residentBytes - leftOnDiskBytes
}

/** A long conversation fits on a small card only when it's packed tighter. */
export function selectKvCacheMode({ backend, vramGB, contextTokens }: Qwen4Serving): KvCacheMode {
  return backend === 'cuda' && vramGB > 0 && vramGB <= 16 && contextTokens > 65_536 ? 'kv_q4' : 'kv_q8'
}

export function estimateKvCacheBytes(contextTokens: number, mode: KvCacheMode = 'kv_q8'): number {
  const tokens = Math.min(Math.max(Math.round(contextTokens), 4096), 1_048_576)
  return Math.round((tokens / fullContext) * fullContextBytes[mode])
}
