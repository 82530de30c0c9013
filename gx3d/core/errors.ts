import { Data } from 'effect'

/** A backend can't start here, or can't do what was asked of it at all. */
export class GpuUnavailableError extends Data.TaggedError('GpuUnavailableError')<{
  readonly backend: string
  readonly reason: string
}> {
  override get message() {
    return `${this.backend}: ${this.reason}`
  }
}

export class ShaderCompileError extends Data.TaggedError('ShaderCompileError')<{
  readonly label: string
  readonly diagnostics: readonly string[]
}> {
  override get message() {
    return this.diagnostics.join('; ')
  }
}

export class PipelineCompileError extends Data.TaggedError('PipelineCompileError')<{
  readonly label: string
  /** Which of the label's programs it was, or the step before it. */
  readonly stage: string
  readonly reason: string
}> {
  override get message() {
    return `${this.label} (${this.stage}): ${this.reason}`
  }
}

export class PickingError extends Data.TaggedError('PickingError')<{
  readonly backend: string
  readonly reason: string
}> {
  override get message() {
    return `${this.backend}: ${this.reason}`
  }
}

/** Nobody can tell what is at a place that is no number. */
export const nonFinitePick = (backend: string, xPx: number, yPx: number): PickingError =>
  new PickingError({ backend, reason: `Non-finite pick coordinates (${xPx}, ${yPx})` })

/** A resource would exceed the memory that the scene may take. Nothing has been created. */
export class OutOfVramError extends Data.TaggedError('OutOfVramError')<{
  readonly label: string
  readonly requestedBytes: number
  readonly budgetBytes: number
  /** What was taken before the request. */
  readonly allocatedBytes: number
}> {
  override get message() {
    return `${this.label} needs ${this.requestedBytes} bytes, and ${this.allocatedBytes} of ${this.budgetBytes} are taken`
  }
}

/** For loaders of models and pictures, which the pages bring themselves. */
export class AssetLoadError extends Data.TaggedError('AssetLoadError')<{
  readonly uri: string
  readonly reason: string
}> {
  override get message() {
    return `${this.uri}: ${this.reason}`
  }
}
