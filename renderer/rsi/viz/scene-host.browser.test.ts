/*
 * Mounts the Qwen4 scene in a browser page and drives it as a person would, with clicks, keys and
 * a container that changes its width. The mount helper puts spies in place of the callbacks and
 * cleans up when the test ends. What comes out is read from those spies and from the canvas: its
 * size, its filter and its dataset.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { frameAt } from './qwen4/frame.fixture.ts'
import { mountQwen4VizScene, type SceneOptions } from './scene-host.ts'

const view: Parameters<typeof mountQwen4VizScene>[1] = {
  data: frameAt('idle'),
  focus: 'overview',
  selectedLayer: 60,
  accent: 'cyan',
  isFrozen: false,
  showsLabels: false,
}

async function mount(options?: SceneOptions) {
  const container = document.body.appendChild(document.createElement('div'))
  // Fixed, because one test clicks at pixel 395, 270 and another expects 540 by 440 at the start.
  container.style.cssText = 'width:540px;height:440px'
  const events = { onSelect: vi.fn(), onToggleAccent: vi.fn(), onToggleFreeze: vi.fn() }
  const scene = await mountQwen4VizScene(container, view, events, options)
  onTestFinished(async () => {
    await scene.dispose()
    container.remove()
  })
  const canvas = container.querySelector('canvas')!
  // Reads the canvas found at mount, so the count can still be asked for after dispose has emptied
  // the container.
  return { container, canvas, events, scene, frames: () => Number(canvas.dataset.frames) }
}

test('a click names the part under it, and the camera goes there', async () => {
  const { canvas, events } = await mount({ forceCanvas2d: true })
  expect(canvas.dataset.backend).toBe('canvas2d')
  await userEvent.click(canvas, { position: { x: 2, y: 2 } }) // nothing is there until the camera moves
  await userEvent.click(canvas, { position: { x: 395, y: 270 } })
  // Once, after two clicks: the one in the corner hits no part, and then the host returns before
  // onSelect.
  await vi.waitFor(() => expect(events.onSelect).toHaveBeenCalledOnce())
  expect(events.onSelect).toHaveBeenCalledWith('moe_256', expect.objectContaining({ key: 'qwen4:moe_256' }))
  expect(document.activeElement).toBe(canvas)
})

test('keys change the view, the colours and whether it moves', async () => {
  const { canvas, events, scene } = await mount()
  // Three key presses, the space among them: one new view and one toggle of each kind must come
  // out.
  await userEvent.keyboard('6m ')
  expect(events.onSelect).toHaveBeenCalledExactlyOnceWith('mtp_nextn')
  expect([events.onToggleAccent, events.onToggleFreeze].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
  expect(canvas.style.filter).toBe('grayscale(1)')
  scene.show({ accent: 'cyan' })
  expect(canvas.style.filter).toBe('')
})

test('the picture follows its container and is gone with the scene', async () => {
  const { canvas, container, frames, scene } = await mount()
  expect([canvas.width, canvas.height]).toEqual([540, 440])
  container.style.width = '700px'
  await vi.waitFor(() => expect(canvas.width).toBe(700))
  await scene.dispose()
  const last = frames()
  scene.show({ focus: 'moe_256' })
  // At 30 pictures a second a loop that outlived its scene would raise the count by about three in
  // this time.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect([container.childElementCount, frames()]).toEqual([0, last])
})
