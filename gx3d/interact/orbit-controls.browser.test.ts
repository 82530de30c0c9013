/*
 * Tries the orbit controls and picking together on a real canvas in a browser, by dispatching
 * pointer, wheel and key events and reading the rig's state and the picks. The helper builds a
 * page with a canvas, a button and a field, draws one frame of a box, and attaches both services
 * to one scope. Closing that scope after each test takes the listeners off again. Assertions read
 * the rig's target values, which show where the view is heading without waiting for a flight to
 * end.
 */
import { Effect, Exit, Scope } from 'effect'
import { afterEach, expect, test, vi } from 'vitest'
import { BoxGeometry } from '../core/mesh-shapes.ts'
import { World } from '../core/world.ts'
import { makeCanvas2dBackend } from '../software/layer.ts'
import { makeCameraRig } from './camera-rig.ts'
import { attachOrbitControls, type OrbitControlsOptions } from './orbit-controls.ts'
import { makePickService, type PickEvent } from './pick-service.ts'

let close = () => {}
afterEach(() => close())

/** A box in the middle of a canvas that is shown half as large as it is drawn. */
function pane(options: OrbitControlsOptions = {}) {
  const scope = Scope.makeUnsafe()
  const run = <A, E>(effect: Effect.Effect<A, E, Scope.Scope>) => Effect.runSync(Scope.provide(effect, scope))
  const canvas = document.createElement('canvas')
  canvas.width = 200
  canvas.height = 100
  canvas.style.cssText = 'position: fixed; left: 10px; top: 20px; width: 100px; height: 50px'
  const button = document.createElement('button')
  const field = document.createElement('input')
  document.body.replaceChildren(canvas, button, field)
  close = () => Effect.runSync(Scope.close(scope, Exit.void))

  const backend = run(makeCanvas2dBackend(canvas))
  const world = World.make({ clearColor: [0, 0, 0, 1] })
  const box = run(backend.uploadGeometry(BoxGeometry.create()))
  run(world.spawnScoped({ transform: { position: [0, 0, 5] }, camera: {} }))
  const entity = run(world.spawnScoped({ mesh: { geometryHandleId: box.id, shaderHandleId: 0, tint: [1, 1, 1, 1] } }))
  // The 2 is the picture's width over its height, 200 / 100.
  backend.renderFrame(world.stepFrame(0.1, 2))

  const view = { theta: 0, phi: 1, radius: 10, target: [0, 0, 0] } as const
  const rig = makeCameraRig({ bookmarks: [{ id: 'home', label: 'Home', ...view }] })
  // Attached before picking, because listeners on one element run in the order they were added;
  // the double click test rests on this.
  run(attachOrbitControls(canvas, rig, options))
  const picked: PickEvent[] = []
  const service = run(makePickService(world, backend))
  run(service.attachDomPicking(canvas, { onPickEvent: (event) => picked.push(event) }))
  return { canvas, button, field, rig, picked, entity, state: () => rig.getState() }
}

const pointer = (canvas: HTMLCanvasElement, type: string, x: number, y: number, more: PointerEventInit = {}) => {
  // Adds the canvas's place in the page, so x and y count from its corner in CSS pixels.
  const event = { clientX: 10 + x, clientY: 20 + y, pointerId: 1, bubbles: true, cancelable: true, ...more }
  canvas.dispatchEvent(type === 'dblclick' ? new MouseEvent(type, event) : new PointerEvent(type, event))
}
/**
 * True when a listener has prevented the default, which is how the controls mark a key they have
 * used; dispatchEvent returns false then.
 */
const press = (target: EventTarget, key: string, more: KeyboardEventInit = {}) =>
  !target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more }))

test('a drag turns the view, with Shift it moves it, and neither picks anything', () => {
  const { canvas, state, picked } = pane()
  pointer(canvas, 'pointerdown', 50, 25)
  pointer(canvas, 'pointermove', 60, 25)
  // 10 px times the default 0.0065 is 0.065 rad, with the sign turned.
  expect(state().targetTheta).toBeCloseTo(-0.065)
  pointer(canvas, 'pointermove', 60, 45, { shiftKey: true })
  expect(state().targetFocus[1]).toBeGreaterThan(1)
  pointer(canvas, 'pointerup', 60, 45)
  // Without Shift this move would turn the view if the drag were still going on.
  pointer(canvas, 'pointermove', 0, 0)
  expect(state().targetTheta).toBeCloseTo(-0.065)
  expect(picked).toEqual([])
})

test('a click tells what is under it, in the pixels of the picture', () => {
  const { canvas, picked, entity } = pane()
  for (const x of [50, 5]) {
    pointer(canvas, 'pointerdown', x, 25)
    pointer(canvas, 'pointerup', x + 1, 25)
  }
  // The button comes up one pixel further right, which still makes a click: 51 * 2 = 102 and 6 * 2
  // = 12.
  expect(picked).toMatchObject([
    { kind: 'select', entityId: entity.id, xPx: 102, yPx: 50 },
    { kind: 'select', entityId: null, xPx: 12 },
  ])
})

test('a double click resets the view before the part under it hears of it', () => {
  const order: string[] = []
  const { canvas, picked, state, rig } = pane({ onReset: () => order.push(`reset, ${picked.length} picked`) })
  rig.zoomByFactor(2)
  pointer(canvas, 'dblclick', 50, 25)
  expect([order, picked[0]?.kind, state().targetRadius]).toEqual([['reset, 0 picked'], 'double_click', 10])
})

test('the wheel comes nearer and never scrolls the page', () => {
  const { canvas, state } = pane()
  const turn = (deltaY: number) => {
    const event = new WheelEvent('wheel', { deltaY, clientX: 60, clientY: 45, cancelable: true })
    canvas.dispatchEvent(event)
    return [event.defaultPrevented, state().targetRadius]
  }
  // A delta of 0 is prevented too, though it zooms nothing.
  expect(turn(0)).toEqual([true, 10])
  // exp(-100 * 0.0014) is about 0.869, which takes the radius from 10 to 8.69.
  expect(turn(-100)).toEqual([true, expect.closeTo(8.69, 2)])
})

test('keys are left to whoever else needs them', () => {
  const onToggleFreeze = vi.fn()
  const onScrubDelta = vi.fn()
  const { button, field, rig, state } = pane({ onToggleFreeze, onScrubDelta })
  rig.zoomByFactor(2)
  // There is no second bookmark, Ctrl rules out the next key, and the field is being typed in, so
  // the radius stays at 20.
  expect([press(window, '2'), press(window, '1', { ctrlKey: true }), press(field, '1')]).toEqual([false, false, false])
  expect([state().targetRadius, press(window, '1'), state().targetRadius]).toEqual([20, true, 10])

  expect([press(button, ' '), press(field, ' '), onToggleFreeze.mock.calls.length]).toEqual([false, false, 0])
  // The button's own listener runs before the event bubbles up to the window, where the controls
  // pass over a key that is already prevented.
  button.addEventListener('keydown', (event) => event.preventDefault())
  press(button, 'ArrowLeft')
  expect(onScrubDelta).not.toHaveBeenCalled()
  press(document.body, ' ')
  press(document.body, 'ArrowLeft', { shiftKey: true })
  // Left counts as -1, and Shift makes it ten times as much.
  expect([onToggleFreeze.mock.calls.length, onScrubDelta.mock.calls]).toEqual([1, [[-10]]])

  close()
  expect(press(window, '1')).toBe(false)
})

test('the picture is on the canvas, and one that is taken already says so', () => {
  const { canvas } = pane()
  const pixel = (x: number) => [...canvas.getContext('2d')!.getImageData(x, 50, 1, 1).data]
  // Here x counts pixels of the picture: 100 is in the middle, on the box, and 5 shows the opaque
  // black clear colour.
  expect([pixel(100)[2]! > 50, pixel(5)]).toEqual([true, [0, 0, 0, 255]])

  const taken = document.createElement('canvas')
  // A canvas keeps the kind of context it first gave out, so asking it for '2d' afterwards returns
  // null.
  taken.getContext('bitmaprenderer')
  expect(Effect.runSync(Effect.flip(makeCanvas2dBackend(taken)))).toMatchObject({
    _tag: 'GpuUnavailableError',
    backend: 'canvas2d',
    reason: "canvas.getContext('2d') returned null",
  })
})
