/** The values that a slider can have: from `min` on in steps, as far as they fit below `max`. */
export interface Scale {
  readonly min: number
  readonly max: number
  readonly step: number
}

/** The value of the scale that is closest. */
export function closestValue(value: number, { min, max, step }: Scale): number {
  const steps = Math.floor(roundTo(12, (max - min) / step)) // of 0.3 / 0.1, which is a little less than 3
  const at = Math.min(Math.max(0, Math.round((value - min) / step)), Math.max(0, steps))
  return roundTo(Math.max(decimalsOf(step), decimalsOf(min)), min + at * step)
}

/** The value after a step up or down. A distance that is no multiple of `step` still moves by one step or more. */
export function steppedValue(value: number, distance: number, scale: Scale): number {
  const next = closestValue(value + distance, scale)
  return next === value ? closestValue(value + Math.sign(distance) * scale.step, scale) : next
}

/** Where on the way from `min` to `max` a value lies, from 0 to 100. */
export const percentOf = (value: number, { min, max }: Scale): number =>
  max === min ? 0 : roundTo(3, ((value - min) / (max - min)) * 100)

export const roundTo = (decimals: number, value: number) => Number(value.toFixed(decimals))

function decimalsOf(value: number): number {
  const [digits = '', exponent = '0'] = String(value).split('e')
  return Math.max(0, (digits.split('.')[1] ?? '').length - Number(exponent))
}
