import { Predicate, Schema } from 'effect'
import type { JsonSchema } from '../contract/common.ts'

const known = new WeakMap<Schema.Top, JsonSchema>()

/** The input of a tool as the model is told of it. */
export function toolParameters(input: Schema.Top | JsonSchema): JsonSchema {
  if (!Schema.isSchema(input)) return input
  let parameters = known.get(input)
  if (!parameters) {
    const { schema, definitions } = Schema.toJsonSchemaDocument(input)
    const whole = Object.keys(definitions).length > 0 ? { ...schema, $defs: definitions } : schema
    parameters = JSON.parse(JSON.stringify(whole, concise)) as JsonSchema
    known.set(input, parameters)
  }
  return parameters
}

/** Leaves out what says nothing to a model but is read with every request. */
function concise(key: string, value: unknown): unknown {
  if (key === 'additionalProperties' && value === true) return undefined
  // The bounds of what JavaScript can count.
  if (typeof value === 'number' && Math.abs(value) === Number.MAX_SAFE_INTEGER) return undefined
  if (!Predicate.isObject(value) || !Predicate.isObject(value.properties)) return value
  const required = Array.isArray(value.required) ? value.required : []
  const properties = Object.entries(value.properties).map(([name, property]) => [
    name,
    required.includes(name) ? property : withoutNull(property),
  ])
  return { ...value, properties: Object.fromEntries(properties) }
}

/** An argument that may be left out need not be null. */
function withoutNull(property: unknown): unknown {
  if (!Predicate.isObject(property) || !Array.isArray(property.anyOf)) return property
  const { anyOf, ...rest } = property
  const others = anyOf.filter((choice) => choice.type !== 'null')
  return others.length === 1 ? { ...others[0], ...rest } : { ...rest, anyOf: others }
}
