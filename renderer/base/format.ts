import type { LocalModelHardwareView } from '#shared/contracts/local-model.ts'

/** Sizes of models, downloads and swarms, counted in steps of 1000: `999 KB`, `12.3 MB`, `1.50 GB`. */
export function formatBytes(bytes: number): string {
  if (!isPositive(bytes)) return '0 B'
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(2)} GB`
  if (bytes >= 1e6) return `${(bytes / 1e6).toFixed(1)} MB`
  return bytes >= 1000 ? `${(bytes / 1000).toFixed(0)} KB` : `${Math.round(bytes)} B`
}

export function formatBytesPerSec(rate: number): string {
  if (!isPositive(rate)) return '0 MB/s'
  return rate >= 1e6 ? `${(rate / 1e6).toFixed(1)} MB/s` : `${Math.round(rate / 1000)} KB/s`
}

/** `1 win`, `2 wins` */
export function countOf(count: number, noun: string): string {
  const whole = Math.max(0, Math.trunc(count))
  return `${whole} ${noun}${whole === 1 ? '' : 's'}`
}

/** What seems to take longer has only stopped for a moment. */
const LONGEST_SECONDS = 30 * 24 * 3600

/** How long something will still take: `2h 5m`, `4m 10s`, `59s`; nothing when that isn't known. */
export function formatEtaSeconds(seconds: number | null): string {
  if (seconds === null || !isPositive(seconds) || seconds > LONGEST_SECONDS) return ''
  const whole = Math.ceil(seconds)
  const [h, m, s] = [Math.floor(whole / 3600), Math.floor((whole % 3600) / 60), whole % 60]
  if (h > 0) return `${h}h ${m}m`
  return m > 0 ? `${m}m ${s}s` : `${s}s`
}

/** An amount of money that is kept in millionths of a US dollar. */
export function formatUsdMicros(micros: number): string {
  const dollars = isPositive(micros) ? micros / 1e6 : 0
  return dollars > 0 && dollars < 0.01 ? '<$0.01' : `$${dollars.toFixed(2)}`
}

/** What of this machine runs the models, in one line. */
export function hardwareSummaryText({ backend, reason, ...hardware }: LocalModelHardwareView): string {
  const { deviceName, systemRamGB, gpuVramTotalGB } = hardware
  if (backend === 'metal') {
    const memory = systemRamGB > 0 ? `${systemRamGB} GB unified` : 'Unified memory'
    return [deviceName || 'Apple Silicon', memory, 'Quorlix Metal'].join(' · ')
  }
  if (backend === 'cuda') {
    const memory = gpuVramTotalGB > 0 ? `${gpuVramTotalGB} GB VRAM` : 'CUDA GPU'
    return [deviceName || 'NVIDIA GPU', memory, 'Quorlix CUDA'].join(' · ')
  }
  return reason || 'No supported local GPU detected.'
}

export function localEngineLabel(engine: string | null, backend: string): string {
  if (engine === 'quorlix-metal' || backend === 'metal') return 'Quorlix Metal'
  return engine === 'quorlix-cuda' || backend === 'cuda' ? 'Quorlix CUDA' : 'Quorlix'
}

const isPositive = (value: number) => Number.isFinite(value) && value > 0
