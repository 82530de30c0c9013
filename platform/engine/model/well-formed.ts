import { Predicate } from 'effect'

/**
 * Half a character, which a text that was cut may end with, makes some servers refuse this and every later request. Gives
 * the value without such halves; what has none isn't copied.
 */
export function wellFormed<A>(value: A): A
export function wellFormed(value: unknown): unknown {
  if (Predicate.isString(value)) return value.isWellFormed() ? value : value.toWellFormed()
  if (!Predicate.isObjectOrArray(value)) return value
  let changed: Record<string, unknown> | undefined
  for (const key in value) {
    const member = value[key]
    const whole = wellFormed(member)
    if (whole === member) continue
    changed ??= (Array.isArray(value) ? [...value] : { ...value }) as Record<string, unknown>
    changed[key] = whole
  }
  return changed ?? value
}
