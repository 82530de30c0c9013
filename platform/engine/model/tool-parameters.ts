import { isDeepStrictEqual } from 'node:util'
import { Predicate, Schema } from 'effect'
import type { JsonSchema } from '../contract/common.ts'

const known = new WeakMap<object, JsonSchema>()

/** The input of a tool as the model is told of it. Some providers refuse all tools if one names no arguments. */
export function toolParameters(input: Schema.Top | JsonSchema): JsonSchema {
  let parameters = known.get(input)
  if (!parameters) {
    const told = concise(Schema.isSchema(input) ? documentOf(input) : input) as JsonSchema
    parameters = { type: 'object', properties: {}, ...told }
    known.set(input, parameters)
  }
  return parameters
}

function documentOf(input: Schema.Top): JsonSchema {
  const { schema, definitions } = Schema.toJsonSchemaDocument(input)
  return Object.keys(definitions).length > 0 ? { ...schema, $defs: definitions } : schema
}

/** Keywords whose members or entries are schemas. Everything else holds values, where any name may mean something. */
const namedSchemas = ['properties', 'patternProperties', '$defs', 'definitions']
const schemas = ['items', 'prefixItems', 'additionalProperties', 'anyOf', 'oneOf', 'allOf', 'not', 'if', 'then', 'else']

/** Leaves out what says nothing to a model but is read with every request. */
function concise(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(concise)
  if (!Predicate.isObject(schema)) return schema
  const required = Array.isArray(schema.required) ? schema.required : []
  const members = Object.entries(schema).flatMap(([keyword, value]): [string, unknown][] => {
    if (saysNothing(keyword, value)) return []
    if (schemas.includes(keyword)) return [[keyword, concise(value)]]
    if (!namedSchemas.includes(keyword) || !Predicate.isObject(value)) return [[keyword, value]]
    const mayBeLeftOut = (name: string) => keyword === 'properties' && !required.includes(name)
    const named = Object.entries(value).map(([name, member]) => [
      name,
      mayBeLeftOut(name) ? withoutNull(concise(member)) : concise(member),
    ])
    return [[keyword, Object.fromEntries(named)]]
  })
  return Object.fromEntries(members)
}

function saysNothing(keyword: string, value: unknown): boolean {
  // The bounds of what JavaScript can count.
  if (typeof value === 'number') return Math.abs(value) === Number.MAX_SAFE_INTEGER
  return (
    keyword === '$schema' ||
    keyword === 'title' ||
    (keyword === 'default' && value === null) ||
    (keyword === 'required' && Array.isArray(value) && value.length === 0) ||
    // So an object without a member is described.
    (keyword === 'not' && isDeepStrictEqual(value, { type: 'null' })) ||
    (keyword === 'additionalProperties' && value === true)
  )
}

/** An argument that may be left out need not be null. */
function withoutNull(property: unknown): unknown {
  if (!Predicate.isObject(property) || !Array.isArray(property.anyOf)) return property
  const { anyOf, ...rest } = property
  const others = anyOf.filter((choice) => choice?.type !== 'null')
  if (others.length === 0) return property
  return others.length === 1 ? { ...others[0], ...rest } : { ...rest, anyOf: others }
}
