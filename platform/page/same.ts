/**
 * Whether two values are equal as plain data: arrays by their entries, plain objects by their fields (a field that is
 * `undefined` counts as missing). Everything else, functions included, is equal only to itself.
 */
export function same(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  if (Array.isArray(a)) {
    return Array.isArray(b) && a.length === b.length && a.every((entry, index) => same(entry, b[index]))
  }
  return isPlainObject(a) && isPlainObject(b) && hasFieldsOf(a, b) && hasFieldsOf(b, a)
}

const hasFieldsOf = (a: PlainObject, b: PlainObject) =>
  Object.keys(b).every((key) => same(Object.hasOwn(a, key) ? a[key] : undefined, b[key]))

type PlainObject = Readonly<Record<string, unknown>>

function isPlainObject(value: unknown): value is PlainObject {
  if (typeof value !== 'object' || value === null) return false
  const prototype = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}
