/** What a setting accepts. A rule gives the value in the form that is kept, or undefined for one that is refused. */
export type Rule<Value> = (given: unknown) => Value | undefined

/** Trimmed; may be empty. */
export const text: Rule<string> = (given) => (typeof given === 'string' ? given.trim() : undefined)

export const filledText: Rule<string> = (given) => text(given) || undefined

export const filledTexts: Rule<string[]> = (given) =>
  Array.isArray(given) ? given.map(filledText).filter((entry) => entry !== undefined) : undefined

export const flag: Rule<boolean> = (given) => (typeof given === 'boolean' ? given : undefined)

export const oneOf =
  <Value extends string>(...values: readonly Value[]): Rule<Value> =>
  (given) =>
    values.find((value) => value === given)

/** A number of so many decimals. What lies outside the bounds is moved to them, but for what is below `least`. */
export const number =
  (smallest: number, largest: number, { least = Number.NEGATIVE_INFINITY, decimals = 0 } = {}): Rule<number> =>
  (given) => {
    if (typeof given !== 'number' || !Number.isFinite(given) || given < least) return
    const scale = 10 ** decimals
    return Math.min(Math.max(Math.round(given * scale) / scale, smallest), largest)
  }
