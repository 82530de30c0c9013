import type { LocalModelBackend } from '#shared/contracts/local-model.ts'
import { findModelVariant } from './catalogue.ts'
import type { ModelVariant } from './model-variant.ts'

interface Machine {
  readonly platform: string
  readonly ramGB: number
  /** Of an NVIDIA card. */
  readonly cudaVramGB?: number
}

/** The memory that a model can use. */
export interface MachineMemory {
  readonly backend: LocalModelBackend
  readonly ramGB: number
  readonly vramGB: number
  /** The GPU uses the memory of the computer. */
  readonly unifiedMemory?: boolean
  /** How much of it the GPU may have; 0 when it isn't known. */
  readonly workingSetMB?: number
}

/** From the largest to the smallest: what belongs to at least so many GB. */
type Steps<Value> = readonly (readonly [number, Value])[]

const pick = <Value>(gigabytes: number, steps: Steps<Value>, otherwise: Value): Value =>
  steps.find(([least]) => gigabytes >= least)?.[1] ?? otherwise

/** The best variant of Zuzurav 2 Mini that a computer can run. */
export function recommendZuzuravVariant({ platform, ramGB, cudaVramGB = 0 }: Machine): ModelVariant {
  const byRam: Steps<string> = [
    [32, 'zuzurav-2-mini'],
    [24, 'zuzurav-2-mini-uncensored-q4k'],
    [16, 'zuzurav-2-mini-uncensored-iq3s'],
  ]
  const hasCard = platform !== 'darwin' && cudaVramGB >= 8
  return variant(hasCard ? 'zuzurav-2-mini' : pick(ramGB, byRam, 'zuzurav-2-mini-uncensored-iq2m'))
}

/** The best variant of Qwen4 that a computer can run. Its tables need the computer's memory beside that of a card. */
export function recommendQwen4Variant({ platform, ramGB, cudaVramGB = 0 }: Machine): ModelVariant {
  const hasCard = platform !== 'darwin' && cudaVramGB > 0
  const hasRoom = (vramGB: number, leastRamGB: number) => cudaVramGB >= vramGB && ramGB >= leastRamGB
  if (hasCard ? hasRoom(48, 64) : ramGB >= 96) return variant('qwen4-35b-a3b-q8_0')
  if (hasCard ? hasRoom(24, 36) : ramGB >= 36) return variant('qwen4-35b-a3b-q4km')
  return variant('qwen4-35b-a3b-iq2xs')
}

const variant = (id: string) => findModelVariant(id)!

/** How long conversations with Zuzurav can be, in tokens. The engine knows better, when it has `reported` a size. */
export function recommendZuzuravContextTokens({ backend, ramGB, vramGB }: MachineMemory, reported = 0): number {
  if ([32_768, 16_384, 8192].includes(reported)) return reported
  const [large, medium] = backend === 'cuda' ? [12, 8] : [32, 24]
  const steps: Steps<number> = [
    [large, 32_768],
    [medium, 16_384],
  ]
  return pick(backend === 'cuda' ? vramGB : ramGB, steps, 8192)
}

const metalContext: Steps<number> = [
  [36, 262_144],
  [32, 131_072],
  [24, 65_536],
]

/** How long conversations with Qwen4 should be, in tokens. A larger size can be `requested`, as far as it's possible. */
export function recommendQwen4ContextTokens(memory: MachineMemory, requested = 0): number {
  const usual =
    memory.backend === 'cuda'
      ? pick(cudaBudget(memory), [[16, 262_144]], 32_768)
      : pick(metalBudget(memory), metalContext, 32_768)
  const isPossible =
    [262_144, 131_072, 65_536, 32_768].includes(requested) && requested <= maxQwen4ContextTokens(memory)
  return isPossible ? Math.max(requested, usual) : usual
}

/** How long they can be at most. */
export function maxQwen4ContextTokens(memory: MachineMemory, supported = true): number {
  if (!supported || memory.backend === 'none') return 32_768
  const [largest, large] = memory.backend === 'cuda' ? [48, 16] : [64, 24]
  const steps: Steps<number> = [
    [largest, 1_048_576],
    [large, 262_144],
  ]
  return pick(memory.backend === 'cuda' ? cudaBudget(memory) : metalBudget(memory), steps, 65_536)
}

/** Of a computer whose memory the GPU shares, it may have three quarters. */
const gpuShare = 0.75

function cudaBudget({ vramGB, ramGB, unifiedMemory, workingSetMB = 0 }: MachineMemory): number {
  if (!unifiedMemory) return vramGB
  return Math.round(workingSetMB > 0 ? workingSetMB / 1024 : ramGB * gpuShare)
}

/** Told as the size that a computer with this working set usually has. */
function metalBudget({ ramGB, workingSetMB = 0 }: MachineMemory): number {
  return workingSetMB > 0 ? Math.min(ramGB, Math.round(workingSetMB / gpuShare / 1024)) : ramGB
}
