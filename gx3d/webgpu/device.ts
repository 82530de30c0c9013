import { Effect, type Scope } from 'effect'
import { messageOf } from '#shared/text/message-of.ts'
import type { WebGpuBackendOptions } from '../core/backend.ts'
import { GpuUnavailableError } from '../core/errors.ts'

export interface OpenDevice {
  readonly device: GPUDevice
  /** What canvases take. */
  readonly format: GPUTextureFormat
  /** Calls back once when the device is gone before its scope has closed, also if that has happened already. */
  readonly whenLost: (listener: () => void) => void
  readonly isLost: () => boolean
}

export const unavailable = (reason: string): GpuUnavailableError =>
  new GpuUnavailableError({ backend: 'webgpu', reason })

/** Opens the graphics card for as long as the scope is open. */
export const openDevice = ({
  gpu,
  powerPreference = 'high-performance',
}: Pick<WebGpuBackendOptions, 'gpu' | 'powerPreference'>): Effect.Effect<
  OpenDevice,
  GpuUnavailableError,
  Scope.Scope
> =>
  Effect.gen(function* () {
    const entry: GPU | undefined = gpu ?? globalThis.navigator?.gpu
    if (!entry) return yield* unavailable('navigator.gpu is not available in this runtime')
    const adapter = yield* Effect.tryPromise({
      try: () => entry.requestAdapter({ powerPreference }),
      catch: (error) => unavailable(`requestAdapter failed: ${messageOf(error)}`),
    })
    if (!adapter) return yield* unavailable('No WebGPU adapter found')
    return yield* Effect.acquireRelease(
      Effect.map(
        Effect.tryPromise({
          try: () => adapter.requestDevice(),
          catch: (error) => unavailable(`requestDevice failed: ${messageOf(error)}`),
        }),
        (device) => watch(device, entry.getPreferredCanvasFormat()),
      ),
      ({ close }) => Effect.sync(close),
    )
  })

/** A lost device still takes all calls, and draws nothing. Its reason can't be trusted: it may name a `destroy` of ours. */
function watch(device: GPUDevice, format: GPUTextureFormat): OpenDevice & { readonly close: () => void } {
  let isClosed = false
  let isLost = false
  const lost = device.lost.then(() => {
    isLost = true
  })
  return {
    device,
    format,
    isLost: () => isLost,
    whenLost: (listener) => void lost.then(() => isClosed || listener()),
    close: () => {
      isClosed = true
      device.destroy()
    },
  }
}

/** Where the browser puts its windows together without the card, a canvas of WebGPU stays blank and nothing fails. */
export function showsPictures({ device, format }: OpenDevice): boolean {
  const [source, copy] = [document.createElement('canvas'), document.createElement('canvas')]
  for (const canvas of [source, copy]) canvas.width = canvas.height = 1
  const [drawn, read] = [source.getContext('webgpu'), copy.getContext('2d')]
  if (!drawn || !read) return false
  drawn.configure({ device, format, alphaMode: 'opaque' })
  const encoder = device.createCommandEncoder()
  const view = drawn.getCurrentTexture().createView()
  const white = { r: 1, g: 1, b: 1, a: 1 }
  encoder.beginRenderPass({ colorAttachments: [{ view, loadOp: 'clear', storeOp: 'store', clearValue: white }] }).end()
  device.queue.submit([encoder.finish()])
  read.drawImage(source, 0, 0)
  const isWhite = read.getImageData(0, 0, 1, 1).data[0]! > 0
  drawn.unconfigure()
  return isWhite
}
