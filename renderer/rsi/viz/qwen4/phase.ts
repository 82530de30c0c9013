import type { Qwen4TelemetryFrame } from '#shared/contracts/qwen4-telemetry.ts'

/** The model reads, thinks or writes. */
export const isWorking = ({ phase }: Qwen4TelemetryFrame): boolean =>
  phase !== 'idle' && phase !== 'booting' && phase !== 'error'
