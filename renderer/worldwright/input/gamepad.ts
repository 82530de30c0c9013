import { clampNumber } from '#gx3d/core/numbers.ts'

/** Of the standard layout. */
export const WorldwrightGamepadButtons = {
  JUMP: 0,
  OPEN_CHEST: 2,
  INSPECT: 3,
  HOTBAR_PREV: 4,
  HOTBAR_NEXT: 5,
  BREAK: 6,
  PLACE: 7,
} as const

/** A resting stick is never quite in the middle. */
const DEAD_ZONE = 0.16

/** What the first connected gamepad says; nothing without one. */
export function readGamepad(pads: readonly (Gamepad | null)[]) {
  const pad = pads.find((pad) => pad?.connected)
  if (!pad) return undefined
  const [leftX, leftZ, rightX, rightY] = [0, 1, 2, 3].map((axis) => shaped(pad.axes[axis] ?? 0)) as Axes
  return {
    id: pad.id,
    leftX,
    leftZ,
    rightX,
    rightY,
    isPressed: (index: number, threshold?: number) => isGamepadButtonPressed(pad.buttons, index, threshold),
  }
}

type Axes = [leftX: number, leftZ: number, rightX: number, rightY: number]

/** Triggers count from a third of their way on. */
export function isGamepadButtonPressed(buttons: readonly GamepadButton[], index: number, threshold = 0.35): boolean {
  const button = buttons[index]
  return button !== undefined && (button.pressed || button.value >= threshold)
}

/** 0 in the dead zone, and from its edge on evenly up to 1. */
function shaped(value: number): number {
  const beyond = Math.abs(value) - DEAD_ZONE
  return beyond > 0 ? Math.sign(value) * clampNumber(beyond / (1 - DEAD_ZONE), 0, 1) : 0
}
