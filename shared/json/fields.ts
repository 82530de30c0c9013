/** Reads members of JSON that another process or party wrote. What has the wrong type counts as absent. */

export type JsonRecord = Readonly<Record<string, unknown>>

export function recordOf(value: unknown): JsonRecord | undefined {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as JsonRecord) : undefined
}

/** The record that a JSON text holds; undefined when it holds none. */
export function parseRecord(json: string): JsonRecord | undefined {
  try {
    return recordOf(JSON.parse(json))
  } catch {
    return undefined
  }
}

export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}

/** The trimmed text; undefined when nothing is left. */
export function trimmedTextOf(value: unknown): string | undefined {
  return textOf(value)?.trim() || undefined
}

/** Infinities and NaN count as absent too. */
export function numberOf(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

export function booleanOf(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined
}

/** The entries that `decode` can read, in their order. What is no list is an empty one. */
export function listOf<Item>(value: unknown, decode: (entry: unknown) => Item | null | undefined): Item[] {
  if (!Array.isArray(value)) return []
  return value.map((entry) => decode(entry)).filter((item) => item !== null && item !== undefined)
}

/** Whether a name from outside stands in a table. */
export const isIn = <Name extends string>(table: Readonly<Record<Name, unknown>>, name: string): name is Name =>
  Object.hasOwn(table, name)
