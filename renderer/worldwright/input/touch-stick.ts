/*
 * Turns a finger's distance from the middle of the stick into movement, and moves the knob along
 * with it. The listeners are on the document and the elements are looked up each time, because the
 * stick may be drawn anew while the listeners stay. A touch counts only if it began on the stick;
 * from then on its identifier finds it among the others, wherever it goes.
 */
import { clampNumber } from '#gx3d/core/numbers.ts'
import type { WorldwrightInputController } from './input-controller.ts'

/** How far the knob goes, as a share of the stick's width. */
const REACH = 0.42

/** Lets a finger on the screen's stick move the player. The stick comes and goes with the touch controls. */
export function followTouchStick(input: WorldwrightInputController): void {
  let finger: number | undefined
  const zone = () => document.getElementById('touch-stick-zone')
  const moveTo = (dx: number, dz: number, radius: number) => {
    input.setTouchStick(dx / radius, dz / radius)
    const knob = document.getElementById('touch-stick-knob')
    if (knob) knob.style.transform = `translate(calc(-50% + ${dx}px), calc(-50% + ${dz}px))`
  }
  const follow = ({ clientX, clientY }: Touch) => {
    const box = zone()?.getBoundingClientRect()
    if (!box) return
    const radius = box.width * REACH
    const within = (distance: number) => clampNumber(distance, -radius, radius)
    // For a stick 100 pixels wide the radius is 42: a finger 21 to the right of the middle gives
    // 0.5, and one 60 away is held at 42 and gives 1.
    moveTo(within(clientX - box.x - box.width / 2), within(clientY - box.y - box.height / 2), radius)
  }
  const letGo = ({ changedTouches }: TouchEvent) => {
    // Another finger that lifts, such as one on a button, must not stop the walk.
    if (![...changedTouches].some(({ identifier }) => identifier === finger)) return
    finger = undefined
    // The radius of 1 only avoids dividing 0 by 0.
    moveTo(0, 0, 1)
  }

  document.addEventListener(
    'touchstart',
    ({ changedTouches }) => {
      for (const touch of changedTouches) {
        if (!(touch.target instanceof Node && zone()?.contains(touch.target))) continue
        finger = touch.identifier
        follow(touch)
      }
    },
    { passive: true },
  )
  document.addEventListener(
    'touchmove',
    ({ changedTouches }) => {
      const touch = [...changedTouches].find(({ identifier }) => identifier === finger)
      if (touch) follow(touch)
    },
    { passive: true },
  )
  document.addEventListener('touchend', letGo)
  document.addEventListener('touchcancel', letGo)
}
