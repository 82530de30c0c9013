/*
 * Builds software backends for two targets: bare memory, or a canvas that is shown through a 2D
 * context. Both hand `makeSoftwareBackend` a byte array to draw into. The canvas version adds a
 * sink that copies the bytes to the canvas and replaces them on resize.
 */
import { Effect, Layer } from 'effect'
import { type Backend, type BackendOptions, GpuBackend } from '../core/backend.ts'
import { GpuUnavailableError } from '../core/errors.ts'
import { makeSoftwareBackend, wholeSide } from './backend.ts'

/** Draws into memory, for tests and for pictures that nobody sees. */
export const softwareBackendLayer = (options: BackendOptions = {}): Layer.Layer<GpuBackend> =>
  Layer.sync(GpuBackend, () => {
    const width = wholeSide(options.width ?? 160)
    const height = wholeSide(options.height ?? 120)
    return makeSoftwareBackend('software', width, height, new Uint8ClampedArray(width * height * 4), options)
  })

/** Draws on the processor and shows it on a canvas. Fails when that has another kind of context already. */
export const makeCanvas2dBackend = (
  canvas: HTMLCanvasElement,
  options: BackendOptions = {},
): Effect.Effect<Backend, GpuUnavailableError> =>
  Effect.suspend(() => {
    const context = canvas.getContext('2d')
    if (!context) {
      const reason = "canvas.getContext('2d') returned null"
      return Effect.fail(new GpuUnavailableError({ backend: 'canvas2d', reason }))
    }
    // Canvas and image change size together, so that `putImageData` at the corner covers the
    // canvas exactly.
    const makeImage = (width: number, height: number) => {
      canvas.width = width
      canvas.height = height
      return context.createImageData(width, height)
    }
    // A canvas width of 0 falls back to 640 because of `||`, whereas a 0 in the options goes on to
    // `wholeSide`.
    const width = wholeSide(options.width ?? (canvas.width || 640))
    const height = wholeSide(options.height ?? (canvas.height || 480))
    // Reassigned on resize. `present` reads the variable at each call and so shows the newest
    // image.
    let image = makeImage(width, height)
    const sink = {
      present: () => context.putImageData(image, 0, 0),
      resize: (newWidth: number, newHeight: number) => {
        image = makeImage(newWidth, newHeight)
        // The backend must draw into this new array from now on, as the old one is no longer
        // shown.
        return image.data
      },
    }
    return Effect.succeed(makeSoftwareBackend('canvas2d', width, height, image.data, options, sink))
  })

export const canvas2dBackendLayer = (
  canvas: HTMLCanvasElement,
  options?: BackendOptions,
): Layer.Layer<GpuBackend, GpuUnavailableError> => Layer.effect(GpuBackend, makeCanvas2dBackend(canvas, options))
