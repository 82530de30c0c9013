/*
 * Builds the schemas of what an agent may ask a person and of what comes back, with the parts that
 * differ between the two generations passed in as `Differences`. `choices` and `textLimits` shape
 * the properties, `schema` wraps these into the form, and `requestId` and `answer` end up in
 * `params` and `result`. The callers in v1.ts and v2.ts place the returned pair under
 * `elicitation/create`.
 */
import { Schema } from 'effect'
import { count, flag, integer, is, list, mapOf, nullable, number, openVariants, record, text } from './shape.ts'

/** What the agent asks the person: a form to fill in, or a page to open. */

interface Differences {
  /** Of a list of choices. */
  readonly choices: (item: Schema.Top) => Schema.Top
  /** How a text is limited, beside its length. */
  readonly textLimits: Schema.Struct.Fields
  /** How a form begins. */
  readonly schema: (properties: Schema.Top) => Schema.Struct.Fields
  /**
   * The first generation also lets it be null, but the key has to be there in both.
   */
  readonly requestId: Schema.Top
  /** What a person's answer can be. */
  readonly answer: Schema.Top
}

export function elicitation({ answer, choices, requestId, schema, textLimits }: Differences) {
  const about = { title: nullable(text), description: nullable(text) }
  const titled = choices(record({ const: text, title: text, description: nullable(text) }))
  // The bounds and the default share one kind, so an `integer` with `minimum: 1.5` fails.
  const range = (kind: Schema.Top) => ({ minimum: nullable(kind), maximum: nullable(kind), default: nullable(kind) })
  const property = openVariants(
    'type',
    record({
      type: is('string'),
      ...about,
      minLength: nullable(count),
      maxLength: nullable(count),
      ...textLimits,
      default: nullable(text),
      enum: nullable(choices(text)),
      oneOf: nullable(titled),
    }),
    record({ type: is('number'), ...about, ...range(number) }),
    record({ type: is('integer'), ...about, ...range(integer) }),
    record({ type: is('boolean'), ...about, default: nullable(flag) }),
    record({
      type: is('array'),
      ...about,
      minItems: nullable(count),
      maxItems: nullable(count),
      items: Schema.Union([
        openVariants('type', record({ type: is('string'), enum: choices(text) })),
        record({ anyOf: titled }),
      ]),
      default: nullable(list(text)),
    }),
  )
  const requestedSchema = record({ ...schema(mapOf(property)), ...about, required: nullable(list(text)) })
  const scopes: readonly Schema.Struct.Fields[] = [{ sessionId: text, toolCallId: nullable(text) }, { requestId }]
  // Two scopes times two modes make four records. As `form` and `url` are known modes, such a
  // question needs a `sessionId` or a `requestId`; one with an unknown mode passes without either.
  const params = openVariants(
    'mode',
    ...scopes.flatMap((scope) => [
      record({ mode: is('form'), message: text, requestedSchema, ...scope }),
      record({ mode: is('url'), message: text, elicitationId: text, url: text, ...scope }),
    ]),
  )
  const result = openVariants(
    'action',
    record({ action: is('accept'), content: nullable(mapOf(answer)) }),
    record({ action: is('decline') }),
    record({ action: is('cancel') }),
  )
  return { params, result }
}

export const AcpElicitationValue = Schema.Union([text, number, flag, list(text)])
