/*
 * Sends made-up key, pointer and gamepad input to a controller, and checks the actions it calls,
 * logged in order, and the movement and view it works out. Each test gets a freshly attached
 * controller. It has to be disposed afterwards, as its listeners are on the window and would go on
 * writing into the next test's log.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { registerModal } from '#platform/page/index.ts'
import { WorldwrightInputController } from './input-controller.ts'

let input: WorldwrightInputController
let acts: string[]
/**
 * The controller goes by the target of an event: the canvas counts as the picture, the input as a
 * place to type.
 */
const [canvas, field] = [document.createElement('canvas'), document.createElement('input')]
document.body.append(canvas, field)

beforeEach(() => {
  acts = []
  input = new WorldwrightInputController()
  input.attach({
    onPlace: () => acts.push('place'),
    onBreak: () => acts.push('break'),
    onOpenChest: () => acts.push('chest'),
    onInspect: () => acts.push('inspect'),
    onSelectSlot: (slot) => acts.push(`slot ${slot}`),
  })
})
afterEach(() => input.dispose())

/**
 * Gives false when the controller has prevented the browser's own response, which some checks rely
 * on.
 */
const key = (
  type: 'keydown' | 'keyup',
  name: string,
  more: KeyboardEventInit = {},
  target: EventTarget = document.body,
) => target.dispatchEvent(new KeyboardEvent(type, { key: name, bubbles: true, cancelable: true, ...more }))
const pointer = (type: string, x: number, more: PointerEventInit = {}) =>
  canvas.dispatchEvent(new PointerEvent(type, { clientX: x, pointerId: 1, bubbles: true, cancelable: true, ...more }))
const button = (value: number) => ({ pressed: value === 1, touched: false, value })
/**
 * Eight buttons, of which only the last, index 7, is ever pressed: the one that places.
 */
const pad = (place: number, ...axes: number[]) => [
  { connected: true, id: 'pad', axes, buttons: [0, 0, 0, 0, 0, 0, 0, place].map(button) } as unknown as Gamepad,
]

test('keys act and move, but not in a field, with Ctrl or behind a dialog', () => {
  for (const name of ['E', 'x', 'f', 'i', '3']) key('keydown', name)
  expect(acts).toEqual(['place', 'break', 'chest', 'inspect', 'slot 2'])
  // From here to the repeated key nothing may act, so the log stays at five.
  key('keydown', 'e', {}, field)
  key('keydown', 'x', { ctrlKey: true })
  const close = registerModal(canvas)
  key('keydown', 'e')
  input.pollGamepad(0.1, pad(1))
  close()
  input.clearGamepadState()
  key('keydown', 'e', { repeat: true })
  expect(acts).toHaveLength(5)

  key('keydown', 'w')
  key('keydown', 'd')
  expect(key('keydown', ' ')).toBe(false) // or the button that was clicked last is pressed again
  input.setTouchStick(-0.5, 0)
  // The key for right gives 1 and the stick -0.5, together 0.5.
  expect(input.state).toMatchObject({ moveX: 0.5, moveZ: -1, jump: true })
  // Letting go counts in a field too, or a player who moves on to typing would walk on.
  key('keyup', 'w', {}, field)
  expect(input.state.moveZ).toBe(0)
  dispatchEvent(new Event('blur'))
  // Losing the window lets go of the keys but not of the stick, whose -0.5 remains.
  expect(input.state).toMatchObject({ moveX: -0.5, jump: false })
})

test('a Russian keyboard builds and walks as an English one, and stops', () => {
  key('keydown', 'у', { code: 'KeyE' })
  key('keydown', 'Ц', { code: 'KeyW' })
  expect([acts, input.state.moveZ]).toEqual([['place'], -1])
  // Pressed as a capital and let go as a small letter, it still has to be the same key.
  key('keyup', 'ц', { code: 'KeyW' })
  expect(input.state.moveZ).toBe(0)
})

test('dragging the picture turns the view, with one finger only', () => {
  pointer('pointerdown', 100)
  pointer('pointerdown', 400, { pointerId: 2 })
  pointer('pointermove', 200)
  pointer('pointermove', 900, { pointerId: 2 })
  // 100 pixels to the right at 0.0065 each; the second finger's 500 add nothing.
  expect(input.state.yaw).toBeCloseTo(-0.65)
  pointer('pointerup', 200)
  pointer('pointermove', 300)
  expect(input.state.yaw).toBeCloseTo(-0.65)
  pointer('pointerdown', 0, { button: 2 })
  // The right button breaks, and the browser's own menu is prevented.
  expect([acts, pointer('contextmenu', 0)]).toEqual([['break'], false])
})

test('a gamepad acts once for each press, and stops with its cable', () => {
  input.pollGamepad(0.016, pad(1, 1, 0.05))
  // The same press again, still held: the log keeps its single entry.
  input.pollGamepad(0.016, pad(1, 1, 0.05))
  // A full push stays 1 despite the dead zone, (1 - 0.16) / 0.84, and 0.05 lies within it.
  expect([acts, input.state.moveX, input.state.moveZ]).toEqual([['place'], 1, 0])
  // The button has to be seen at rest before it can act again.
  input.pollGamepad(0.016, pad(0))
  input.pollGamepad(2, pad(1, 0, 0, 1))
  expect(acts).toHaveLength(2)
  expect(input.state.yaw).toBeCloseTo(-0.7) // as if a quarter of a second had passed
  input.pollGamepad(0.016, [])
  expect(input.state.moveX).toBe(0)
})
