const TURN = 2 * Math.PI

/** The shorter way from one direction to another, in radians. */
export function shortestAngleDelta(from: number, to: number): number {
  const delta = (to - from) % TURN
  if (delta > Math.PI) return delta - TURN
  return delta < -Math.PI ? delta + TURN : delta
}

export const lerpAngle = (from: number, to: number, ratio: number) => from + shortestAngleDelta(from, to) * ratio
