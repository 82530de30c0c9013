/*
 * Fixes the general scene types to this model's frames and focus names, and decides for the
 * sections which phases count as work.
 */
import type { Qwen4TelemetryFrame, Qwen4VizFocus } from '#shared/contracts/qwen4-telemetry.ts'
import type { SceneEntity, SceneSection } from '../scene-section.ts'

export type Qwen4SceneEntity = SceneEntity<Qwen4TelemetryFrame, Qwen4VizFocus>
export type Qwen4SceneSection = SceneSection<Qwen4TelemetryFrame, Qwen4SceneEntity>

/** The model reads, thinks or writes. */
export const isWorking = ({ phase }: Qwen4TelemetryFrame): boolean =>
  phase !== 'idle' && phase !== 'booting' && phase !== 'error'
