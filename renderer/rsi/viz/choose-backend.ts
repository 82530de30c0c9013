import { Effect, type Scope } from 'effect'
import type { Backend } from '#gx3d/core/backend.ts'
import type { RenderGraphPatch } from '#gx3d/core/render-graph.ts'
import { makeSoftwareBackend } from '#gx3d/software/backend.ts'
import { makeCanvas2dBackend } from '#gx3d/software/layer.ts'
import { makeWebGpuBackend } from '#gx3d/webgpu/backend.ts'
import type { PictureSize } from './picture-size.ts'

export interface BackendWishes {
  /** The picture's size when it has at most so many device pixels for each CSS pixel. */
  readonly sizeAt: (maxRatio: number) => PictureSize
  readonly bloom: { readonly threshold: number; readonly mix: number }
  readonly reducedMotion: boolean
  readonly forceCanvas2d: boolean
  /** The graphics card is gone, and the canvas with it. */
  readonly onLost: () => void
}

/** The processor has four times the work with twice the ratio. */
export const maxRatioOf = ({ kind }: Pick<Backend, 'kind'>): number => (kind === 'webgpu' ? 2 : 1)

/** The graphics card, else the processor, else a small picture that nobody sees. */
export function chooseBackend(
  canvas: HTMLCanvasElement,
  { sizeAt, bloom, reducedMotion, forceCanvas2d, onLost }: BackendWishes,
): Effect.Effect<Backend, never, Scope.Scope> {
  const tone: RenderGraphPatch = { exposure: 1.08, blackLift: 0.008, reducedMotion }
  const plain = { ...sizeAt(1), renderGraph: { ...tone, hdrEnabled: true, dpr: 1, bloom: { enabled: false } } }
  const onProcessor = Effect.catch(makeCanvas2dBackend(canvas, plain), () =>
    Effect.sync(() => makeSoftwareBackend('software', 160, 120, new Uint8ClampedArray(160 * 120 * 4), plain)),
  )
  if (forceCanvas2d) return onProcessor
  const { dpr, ...size } = sizeAt(2)
  const renderGraph = { ...tone, hdrEnabled: true, dpr, bloom: { ...bloom, enabled: !reducedMotion, knee: 0.35 } }
  return Effect.catch(makeWebGpuBackend(canvas, { ...size, renderGraph, onLost }), () => onProcessor)
}
