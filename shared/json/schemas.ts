import { Schema } from 'effect'

/** The plain fields of records that are decoded as a whole: what doesn't fit makes the record fail. */

export const text = Schema.String
export const texts = Schema.Array(text)
export const number = Schema.Number
export const flag = Schema.Boolean

export const maybeText = Schema.optional(text)
export const maybeTexts = Schema.optional(texts)
export const maybeNumber = Schema.optional(number)
export const maybeFlag = Schema.optional(flag)
