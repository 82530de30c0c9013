/*
 * Compares what a model needs with the memory of this computer and gives a verdict, its figures in
 * GiB and a sentence for the person. A CUDA card with memory of its own is judged by `checkCard`;
 * other GPUs share the computer's RAM and go to `checkSharedMemory`. Both settle a base and a
 * margin, let `budget` derive the figures, and then judge in a fixed order: what can never fit
 * comes before what is only short at the moment.
 */
import type { EngineProbeOutput } from '../../models/hardware/engine-probe.ts'
import type { ModelMemoryEstimate } from './model-memory.ts'

/** The memory of this computer. MB are 1024² bytes; 0 is not known. */
export type HardwareFitCapacity = Pick<
  EngineProbeOutput,
  'backend' | 'vramTotalMB' | 'vramFreeMB' | 'workingSetMB' | 'systemRamMB' | 'unifiedMemory'
>

export interface HardwareFitVerdict {
  readonly fits: boolean
  /** The last: it would fit if other programs left the GPU's memory alone. */
  readonly verdict: 'fits' | 'insufficient_capacity' | 'vram_contention_temporary'
  /**
   * `headroomGiB` is measured against this, not against the ceiling, so it's negative under
   * contention too.
   */
  readonly usableDeviceGiB: number
  /** What would be usable if no other program ran. */
  readonly capacityCeilingGiB: number
  /** Left to the screen. */
  readonly displayMarginGiB: number
  /** Negative when something is missing. */
  readonly headroomGiB: number
  /**
   * Also false without a GPU backend, where RAM isn't looked at.
   */
  readonly hostFits: boolean
  /** For the person. */
  readonly reason: string
}

type Needs = Pick<ModelMemoryEstimate, 'totalDeviceGiB' | 'hostCheckpointGiB'>

/** Whether a model that needs so much runs on this computer. */
export function checkHardwareFit(needs: Needs, capacity: HardwareFitCapacity): HardwareFitVerdict {
  const { backend, unifiedMemory } = capacity
  if (backend === 'none') {
    return {
      ...verdict('insufficient_capacity', 'No supported Metal or CUDA GPU backend detected.', false),
      usableDeviceGiB: 0,
      capacityCeilingGiB: 0,
      displayMarginGiB: 0,
      headroomGiB: -needs.totalDeviceGiB,
    }
  }
  return backend === 'cuda' && !unifiedMemory ? checkCard(needs, capacity) : checkSharedMemory(needs, capacity)
}

/**
 * 8192 MB are 8 GiB; a negative figure becomes 0, which stands for unknown.
 */
const gibOf = (megabytes: number) => Math.max(0, megabytes / 1024)
/**
 * Three percent, but at least a quarter: 24 GiB leave 0.72 to the screen, 6 GiB leave 0.25 instead
 * of 0.18. Unknown memory has no margin.
 */
const displayMargin = (gib: number) => (gib > 0 ? Math.max(0.25, 0.03 * gib) : 0)
const two = (gib: number) => gib.toFixed(2)

function checkCard({ totalDeviceGiB: needed, hostCheckpointGiB }: Needs, capacity: HardwareFitCapacity) {
  const ram = gibOf(capacity.systemRamMB)
  const vram = gibOf(capacity.vramTotalMB)
  const margin = displayMargin(vram)
  // A 24 GiB card with 10 GiB free has a ceiling of 23.28 and 10 usable. A model of 12 GiB is then
  // contention with a headroom of -2, and one of 24 GiB is beyond capacity.
  const { ceiling, usable, figures } = budget(needed, vram, margin, gibOf(capacity.vramFreeMB))
  // Unknown RAM doesn't count against the model. With 32 GiB the checkpoint may take up to 27.2.
  const hostFits = ram === 0 || hostCheckpointGiB <= 0.85 * ram
  const judge = (): Judgement => {
    if (!hostFits) {
      const reason = `Host checkpoint state (${two(hostCheckpointGiB)} GiB) exceeds available host RAM (${ram.toFixed(1)} GiB).`
      return verdict('insufficient_capacity', reason, false)
    }
    if (needed > ceiling) {
      const detail = `${vram.toFixed(1)} GiB VRAM minus ${two(margin)} GiB display reserve`
      const reason = `Requires ${two(needed)} GiB GPU memory, exceeding ${two(ceiling)} GiB usable capacity (${detail}).`
      return verdict('insufficient_capacity', reason)
    }
    if (needed > usable) {
      const problem = `hardware supports ${two(ceiling)} GiB, but other processes leave only ${two(usable)} GiB free right now`
      return verdict('vram_contention_temporary', `Requires ${two(needed)} GiB GPU memory; ${problem}.`)
    }
    return verdict('fits', `Fits in CUDA VRAM (${room(needed, usable)}).`)
  }
  return { ...judge(), ...figures }
}

/** The GPU uses the memory of the computer. */
function checkSharedMemory({ totalDeviceGiB: needed, hostCheckpointGiB }: Needs, capacity: HardwareFitCapacity) {
  const ram = gibOf(capacity.systemRamMB)
  const workingSet = gibOf(capacity.workingSetMB)
  const isCuda = capacity.backend === 'cuda'
  // The first that is known counts: the working set, then the total VRAM, then three quarters of
  // RAM, which is 12 GiB of 16.
  const base = workingSet || gibOf(capacity.vramTotalMB) || 0.75 * ram
  const margin = workingSet === 0 && isCuda ? displayMargin(base) : 0
  // Off CUDA the 0 means "not measured", so usable equals the ceiling and the contention branch
  // below can't be reached.
  const { ceiling, usable, figures } = budget(needed, base, margin, isCuda ? gibOf(capacity.vramFreeMB) : 0)
  // Model and checkpoint come out of the same RAM, so their sum is limited as well. With 32 GiB,
  // 20 for the GPU and 10 for the host each pass alone, but 30 is more than the 29.44 allowed
  // together.
  const hostFits = ram === 0 || (hostCheckpointGiB <= 0.85 * ram && needed + hostCheckpointGiB <= 0.92 * ram)
  const judge = (): Judgement => {
    if (needed > ceiling || !hostFits) {
      const reason = `Requires ${two(needed)} GiB unified GPU working set, exceeding ${two(ceiling)} GiB ceiling.`
      return verdict('insufficient_capacity', reason, hostFits)
    }
    if (needed > usable) {
      const problem = `${two(usable)} GiB currently free (${two(ceiling)} GiB ceiling)`
      return verdict('vram_contention_temporary', `Requires ${two(needed)} GiB unified memory; ${problem}.`)
    }
    return verdict('fits', `Fits in unified GPU working set (${room(needed, usable)}).`)
  }
  return { ...judge(), ...figures }
}

/** What counts as free is the whole ceiling when nobody has measured it. */
function budget(needed: number, total: number, margin: number, free: number) {
  const ceiling = Math.max(0, total - margin)
  // A free figure of 0 is read as unknown, not as full. One above the ceiling is cut, so the
  // margin holds even on an idle card.
  const usable = Math.min(ceiling, free || ceiling)
  const figures = {
    usableDeviceGiB: usable,
    capacityCeilingGiB: ceiling,
    displayMarginGiB: margin,
    headroomGiB: usable - needed,
  }
  return { ceiling, usable, figures }
}

/**
 * Used only for models that fit, so the plus sign never meets a negative number.
 */
const room = (needed: number, usable: number) =>
  `${two(needed)} GiB / ${two(usable)} GiB usable, +${two(usable - needed)} GiB headroom`

type Judgement = Pick<HardwareFitVerdict, 'fits' | 'verdict' | 'hostFits' | 'reason'>

/**
 * `fits` is derived from the code, so the two can't contradict each other. Callers pass `hostFits`
 * only where it may be false.
 */
const verdict = (code: HardwareFitVerdict['verdict'], reason: string, hostFits = true): Judgement => ({
  fits: code === 'fits',
  verdict: code,
  hostFits,
  reason,
})
