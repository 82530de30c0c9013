import { Schema } from 'effect'
import { ability, anything, count, is, list, nullable, oneOf, optional, record, text, word } from './shape.ts'

/**
 * What both sides say to each other, as far as we use it; here what is the same in both generations of the protocol.
 * These records describe, they don't filter: agents say more than the protocol knows, and it has to reach its readers.
 */

export const ProtocolVersion = count.check(Schema.isLessThanOrEqualTo(65_535))
export const ImplementationInfo = record({ name: text, title: nullable(text), version: text })

export const ResourceContents = Schema.Union([
  record({ uri: text, text, mimeType: nullable(text) }),
  record({ uri: text, blob: text, mimeType: nullable(text) }),
])

export const Usage = record({
  totalTokens: count,
  inputTokens: count,
  outputTokens: count,
  thoughtTokens: nullable(count),
  cachedReadTokens: nullable(count),
  cachedWriteTokens: nullable(count),
})

export const ConfigSelectOption = record({ value: text, name: text, description: nullable(text) })
/** What an option is about, whatever its id. */
export const ConfigOptionCategory = word('mode', 'model', 'model_config', 'speed', 'thought_level')

export const NamedValue = record({ name: text, value: text })

/** The page or form that the agent shows through us. */
export const ElicitationCapabilities = record({ form: ability, url: ability })
/** What a suggested prompt may hold. */
export const PromptSuggestionCapabilities = record({ image: ability, audio: ability, embeddedContext: ability })

/** One question of a form; the kinds differ in what else they have. */
export const ElicitationProperty = record({
  type: word('string', 'number', 'integer', 'boolean', 'array'),
  title: nullable(text),
  description: nullable(text),
  minLength: nullable(count),
  default: optional(anything),
  enum: nullable(list(text)),
  oneOf: nullable(list(record({ const: text, title: text }))),
  items: optional(anything),
  minItems: nullable(count),
  maxItems: nullable(count),
})
export const ElicitationResult = Schema.Union([
  record({ action: is('accept'), content: nullable(Schema.Record(text, anything)) }),
  record({ action: oneOf(['decline', 'cancel']) }),
])

export const PermissionResult = record({
  outcome: Schema.Union([record({ outcome: is('selected'), optionId: text }), record({ outcome: is('cancelled') })]),
})

export const OfSession = record({ sessionId: text })
export const OfMethod = record({ methodId: text })
export const Nothing = record({})
