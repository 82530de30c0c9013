import { type JsonRecord, recordOf } from '#shared/json/fields.ts'

/** Undefined for a text that is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Undefined for every JSON but a record, too. */
export const parseJsonRecord = (text: string): JsonRecord | undefined => recordOf(parseJson(text))
