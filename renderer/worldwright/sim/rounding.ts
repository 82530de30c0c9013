/**
 * Positions and heights are rounded the same way on every device, or worlds drift apart. Halves go up, toward positive
 * infinity, and there is no negative zero.
 */
const roundTo = (value: number, steps: number) => Math.round(value * steps) / steps + 0

/** Coordinates of pieces and of the history. */
export const roundToHundredths = (value: number) => roundTo(value, 100)

/** Heights of the ground. */
export const roundToThousandths = (value: number) => roundTo(value, 1000)

/** Positions and speeds of players. What is no number becomes 0. */
export const roundSim = (value: number) => (Number.isFinite(value) ? roundTo(value, 100_000) : 0)
