import { booleanOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'

/** What a Qwen4 server that is ready says of itself. The members that can be absent are told only by some. */
export interface Qwen4Health {
  readonly engine: string | null
  readonly ctx: number | null
  readonly model: string | null
  readonly mtpReady?: boolean
  readonly visionReady?: boolean
  /** As the model's file names it. */
  readonly architecture?: string
  /** False for a model that can only talk. */
  readonly takesTools?: boolean
  /** How the model can be told not to think: by `enable_thinking`, or not at all. */
  readonly thinkingControl?: string
  readonly allocatedMb?: number
  /** Of the table that stays on disk. */
  readonly pleMmapMb?: number
}

export function parseQwen4Health(answer: unknown): Qwen4Health | null {
  const health = recordOf(answer)
  if (!health || (health.ok !== true && health.status !== 'ok')) return null
  return {
    engine: textOf(health.engine) ?? textOf(health.backend) ?? null,
    ctx: numberOf(health.ctx) ?? numberOf(health.max_ctx) ?? null,
    model: textOf(health.model) ?? null,
    mtpReady: booleanOf(health.mtp_ready),
    visionReady: booleanOf(health.vision_ready),
    architecture: textOf(health.architecture),
    takesTools: booleanOf(health.takes_tools),
    thinkingControl: textOf(health.thinking_control),
    allocatedMb: numberOf(health.allocated_mb),
    pleMmapMb: numberOf(health.ple_mmap_mb),
  }
}
