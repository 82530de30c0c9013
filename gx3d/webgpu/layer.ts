import { Effect, Layer } from 'effect'
import { GpuBackend, type WebGpuBackendOptions } from '../core/backend.ts'
import type { GpuUnavailableError, OutOfVramError, PipelineCompileError } from '../core/errors.ts'
import { makeCanvas2dBackend } from '../software/layer.ts'
import { makeWebGpuBackend } from './backend.ts'

type StartError = GpuUnavailableError | OutOfVramError | PipelineCompileError

/** Draws on the graphics card, and fails where there is none. */
export const webGpuBackendLayer = (
  canvas: HTMLCanvasElement,
  options?: WebGpuBackendOptions,
): Layer.Layer<GpuBackend, StartError> => Layer.effect(GpuBackend, makeWebGpuBackend(canvas, options))

/** Draws on the graphics card, or on the processor where there is none. */
export const webGpuOrCanvas2dLayer = (
  canvas: HTMLCanvasElement,
  options?: WebGpuBackendOptions,
): Layer.Layer<GpuBackend, StartError> =>
  Layer.effect(
    GpuBackend,
    Effect.catchTag(makeWebGpuBackend(canvas, options), 'GpuUnavailableError', () =>
      makeCanvas2dBackend(canvas, options),
    ),
  )
