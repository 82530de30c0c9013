/*
 * Draws the surgery scene with WebGPU, destroys its device and follows which backend draws next.
 * The host then opens a canvas2d scene first and a webgpu one after it; holding back the adapter
 * keeps the first in place until it has been seen.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { buildReferenceSurgerySnapshot } from '#shared/surgery/snapshot.ts'
import { mountSurgeryVizScene } from './scene-host.ts'

test('where there is a graphics card, it draws the scene, and the processor does while a lost one starts anew', async () => {
  const container = document.body.appendChild(document.createElement('div'))
  container.style.cssText = 'width:400px;height:300px'
  // Spied on before mounting, since the device to be destroyed is the one that mounting asks for.
  const devices = vi.spyOn(GPUAdapter.prototype, 'requestDevice')
  const scene = await mountSurgeryVizScene(container, {
    data: buildReferenceSurgerySnapshot(),
    focus: 'gates',
    selectedLayer: 3,
    accent: 'cyan',
    isFrozen: false,
    showsLabels: true,
  })
  onTestFinished(() => scene.dispose())
  const { backend, drawCalls } = container.querySelector('canvas')!.dataset
  expect([backend, Number(drawCalls)]).toEqual(['webgpu', expect.toSatisfy((calls) => calls > 30)])

  const starts = Promise.withResolvers<void>()
  // Bound before the spy takes its place, so that the mock can still reach the real method.
  const requestAdapter = navigator.gpu.requestAdapter.bind(navigator.gpu)
  vi.spyOn(navigator.gpu, 'requestAdapter').mockImplementation((options) =>
    starts.promise.then(() => requestAdapter(options)),
  )
  const lost = await devices.mock.results[0]!.value
  lost.destroy()
  const drawnBy = () => [...container.querySelectorAll('canvas')].map((canvas) => canvas.dataset.backend)
  await expect.poll(drawnBy).toEqual(['canvas2d'])
  starts.resolve()
  await expect.poll(drawnBy).toEqual(['webgpu'])
})
