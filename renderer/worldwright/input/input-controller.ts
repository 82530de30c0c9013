/*
 * Merges keys, pointer, gamepad and touch into one state of movement and view, and calls the
 * attached actions for single acts. Keys, stick and gamepad each keep their own share, and after a
 * change the movement is added up anew from all of them, so letting go of one leaves the others in
 * force. The view has no such shares: each turn is added to it. Call attach before expecting
 * events or acts, pollGamepad in every frame, and dispose at the end, after which attach works
 * again.
 */
import { clampNumber } from '#gx3d/core/numbers.ts'
import { isEditableTarget } from '#gx3d/interact/orbit-controls.ts'
import { isModalOpen } from '#platform/page/index.ts'
import { typedKey } from '#shared/text/typed-key.ts'
import { WorldwrightGamepadButtons as buttons, readGamepad } from './gamepad.ts'

export interface InputActions {
  onPlace(): void
  onBreak(): void
  onOpenChest(): void
  onInspect(): void
  onSelectSlot(slot: number): void
}

/** Of the view: from just above the ground to nearly straight down. */
const PITCH = { lowest: 0.05, highest: 1.35 }
/**
 * Radians for each pixel: 100 pixels to the right turn the view by -0.65.
 */
const DRAG_YAW = 0.0065
const DRAG_PITCH = 0.0045
/** Of a stick that is pushed all the way, in radians a second. */
const STICK_YAW = 2.8
const STICK_PITCH = 1.8
/**
 * A frame after a long pause would swing the view around: 2 seconds at full push turn it by 0.7,
 * not by 5.6.
 */
const LONGEST_POLL_S = 0.25
const SLOTS = 6

/** Joins keys, pointer, gamepad and touch to one movement, and to actions. */
export class WorldwrightInputController {
  /**
   * The same object for the controller's whole life, changed in place, so a reader may hold on to
   * it.
   */
  readonly state = { moveX: 0, moveZ: 0, jump: false, yaw: 0, pitch: 0.42 }
  selectedSlot = 0
  #actions?: InputActions
  readonly #keys = new Set<string>()
  #touch = { x: 0, z: 0, jump: false }
  #pad = { x: 0, z: 0, jump: false, isConnected: false }
  /**
   * Buttons whose press has already acted; each has to be let go before it acts again.
   */
  readonly #heldButtons = new Set<number>()
  /** Of one pointer: another finger may hold the stick. */
  #drag?: { pointerId: number; x: number; y: number }
  #listeners = new AbortController()

  /** Listens to the page's keys, and to the pointer over the picture, whichever canvas shows it. */
  attach(actions: InputActions): void {
    this.#actions = actions
    // Attaching twice without dispose in between would handle each event twice.
    const { signal } = this.#listeners
    addEventListener('keydown', (event) => this.#keyDown(event), { signal })
    // Has none of the checks that a key going down has: a key pressed before a dialog opened must
    // still come up.
    addEventListener('keyup', (event) => this.setKeyState(typedKey(event), false), { signal })
    // Keys that are let go elsewhere would stay held.
    addEventListener('blur', () => this.#letGo(), { signal })
    // On the window, so that a drag goes on when the pointer leaves the picture.
    addEventListener('pointermove', (event) => this.#turn(event), { signal })
    for (const end of ['pointerup', 'pointercancel'] as const) {
      addEventListener(end, ({ pointerId }) => this.#endDrag(pointerId), { signal })
    }
    addEventListener('gamepaddisconnected', () => this.clearGamepadState(), { signal })
    const isOverPicture = ({ target }: Event) => target instanceof HTMLCanvasElement
    addEventListener('contextmenu', (event) => isOverPicture(event) && event.preventDefault(), { signal })
    addEventListener(
      'pointerdown',
      (event) => {
        const { button, pointerId, clientX, clientY } = event
        if (!isOverPicture(event)) return
        // The first pointer keeps the drag until it ends; a later finger neither takes it over nor
        // moves its starting point.
        if (button === 2) actions.onBreak()
        else this.#drag ??= { pointerId, x: clientX, y: clientY }
      },
      { signal },
    )
  }

  dispose(): void {
    this.#listeners.abort()
    // A signal that was aborted stays so, and listeners added with it would never hear anything.
    this.#listeners = new AbortController()
    this.#heldButtons.clear()
    this.#actions = undefined
  }

  setSelectedSlot(slot: number): void {
    // Wraps around both ends. One remainder isn't enough, as it keeps the sign: -1 becomes (-1 +
    // 6) % 6 = 5, and 6 becomes 0. Nobody is told; cycleHotbar does that itself.
    this.selectedSlot = ((slot % SLOTS) + SLOTS) % SLOTS
  }

  cycleHotbar(direction: -1 | 1): void {
    this.setSelectedSlot(this.selectedSlot + direction)
    this.#actions?.onSelectSlot(this.selectedSlot)
  }

  setKeyState(key: string, isDown: boolean): void {
    // Lower case, so that a W pressed with Shift and let go without it is one key, and doesn't
    // stay held.
    if (isDown) this.#keys.add(key.toLowerCase())
    else this.#keys.delete(key.toLowerCase())
    this.#recompute()
  }

  /** From -1 to 1 each: right, and back. */
  setTouchStick(x: number, z: number): void {
    // Keeps the jump, which another finger may be holding; setTouchJump keeps the stick in the
    // same way.
    this.#touch = { ...this.#touch, x: clampNumber(x, -1, 1), z: clampNumber(z, -1, 1) }
    this.#recompute()
  }

  setTouchJump(jump: boolean): void {
    this.#touch = { ...this.#touch, jump }
    this.#recompute()
  }

  /** Gamepads have no events: they are asked in each frame, `seconds` after the last one. */
  pollGamepad(seconds: number, pads: readonly (Gamepad | null)[] = navigator.getGamepads?.() ?? []): void {
    const pad = readGamepad(pads)
    if (!pad) {
      // Clears once when the gamepad is gone; the frames after that have nothing to do.
      if (this.#pad.isConnected) this.clearGamepadState()
      return
    }
    const step = clampNumber(seconds, 0, LONGEST_POLL_S)
    // A rate times the elapsed time, so the view turns equally fast at any frame rate.
    this.#look(-pad.rightX * STICK_YAW * step, pad.rightY * STICK_PITCH * step)
    this.#pad = { x: pad.leftX, z: pad.leftZ, jump: pad.isPressed(buttons.JUMP, 0.5), isConnected: true }

    const actions = this.#actions
    // A dialog holds back the acts alone; stick, view and jump have been read already.
    if (actions && !isModalOpen()) {
      const acts: readonly [number, () => void][] = [
        [buttons.PLACE, () => actions.onPlace()],
        [buttons.BREAK, () => actions.onBreak()],
        [buttons.OPEN_CHEST, () => actions.onOpenChest()],
        [buttons.INSPECT, () => actions.onInspect()],
        [buttons.HOTBAR_PREV, () => this.cycleHotbar(-1)],
        [buttons.HOTBAR_NEXT, () => this.cycleHotbar(1)],
      ]
      // Acts when a button goes down: the first frame notes and calls it, later frames find it
      // noted, and the frame that sees it released forgets it.
      for (const [button, act] of acts) {
        if (!pad.isPressed(button)) this.#heldButtons.delete(button)
        else if (!this.#heldButtons.has(button)) {
          this.#heldButtons.add(button)
          act()
        }
      }
    }
    this.#recompute()
  }

  clearGamepadState(): void {
    this.#pad = { x: 0, z: 0, jump: false, isConnected: false }
    this.#heldButtons.clear()
    this.#recompute()
  }

  #keyDown(event: KeyboardEvent): void {
    // Together with these, keys belong to the browser and to the program's menu.
    if (event.ctrlKey || event.metaKey || event.altKey || isEditableTarget(event.target) || isModalOpen()) return
    const key = typedKey(event).toLowerCase()
    // Before the check for repeats, since a held key counts for movement.
    this.setKeyState(key, true)
    // It would press the button that was clicked last.
    if (key === ' ') event.preventDefault()
    if (event.repeat) return // who holds a key walks on, but builds once
    if (key === 'e' || key === 'b') this.#actions?.onPlace()
    if (key === 'x' || key === 'backspace') this.#actions?.onBreak()
    if (key === 'f') this.#actions?.onOpenChest()
    if (key === 'i') this.#actions?.onInspect()
    // Keys count from 1 and slots from 0. The pattern has to agree with SLOTS.
    if (/^[1-6]$/.test(key)) {
      this.selectedSlot = Number(key) - 1
      this.#actions?.onSelectSlot(this.selectedSlot)
    }
  }

  #letGo(): void {
    this.#keys.clear()
    this.#drag = undefined
    this.#recompute()
  }

  #turn({ pointerId, clientX, clientY }: PointerEvent): void {
    // Also true when nothing is being dragged, as undefined is no pointer's id.
    if (this.#drag?.pointerId !== pointerId) return
    this.#look((this.#drag.x - clientX) * DRAG_YAW, (clientY - this.#drag.y) * DRAG_PITCH)
    // The next move is measured from here, not from where the drag began, or distances would be
    // added again and again.
    this.#drag = { pointerId, x: clientX, y: clientY }
  }

  #endDrag(pointerId: number): void {
    if (this.#drag?.pointerId === pointerId) this.#drag = undefined
  }

  #look(yaw: number, pitch: number): void {
    this.state.yaw += yaw
    // From 0.42, dragging down 300 pixels adds 1.35 and stops at 1.35. The yaw has no limit and
    // keeps counting through full turns.
    this.state.pitch = clampNumber(this.state.pitch + pitch, PITCH.lowest, PITCH.highest)
  }

  #recompute(): void {
    // 1 if one or more of the keys are down, so D and the right arrow together don't count double,
    // and opposite keys cancel out.
    const held = (...keys: string[]) => Number(keys.some((key) => this.#keys.has(key)))
    const right = held('d', 'arrowright') - held('a', 'arrowleft')
    const back = held('s', 'arrowdown') - held('w', 'arrowup')
    // The sum may go past 1, as with a key and a half-pushed stick, 1 + 0.5; the limit keeps that
    // from being faster than the key alone.
    this.state.moveX = clampNumber(this.#touch.x + this.#pad.x + right, -1, 1)
    this.state.moveZ = clampNumber(this.#touch.z + this.#pad.z + back, -1, 1)
    this.state.jump = this.#keys.has(' ') || this.#touch.jump || this.#pad.jump
  }
}
