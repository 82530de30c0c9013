import { Schema } from 'effect'
import type { JsonSchema } from '#platform/engine/index.ts'
import { recordOf } from '#shared/json/fields.ts'

const anyObject: JsonSchema = { type: 'object', additionalProperties: true }
const emptyObject: JsonSchema = { type: 'object', properties: {}, additionalProperties: false }

/** The registry asks again for every request of a session, and the tools stay the same. */
const known = new WeakMap<object, JsonSchema>()

/** The input of a tool as a JSON Schema, whatever its author declared it with. */
export function toToolInputJsonSchema(input: unknown): JsonSchema {
  if (input === undefined || input === null) return emptyObject
  if (!isObject(input)) return anyObject
  let schema = known.get(input)
  if (!schema) {
    schema = exported(input)
    known.set(input, schema)
  }
  return schema
}

function exported(input: object): JsonSchema {
  try {
    if (Schema.isSchema(input)) {
      const { schema, definitions } = Schema.toJsonSchemaDocument(input, { onExcessProperty: 'error' })
      return Object.keys(definitions).length > 0 ? { ...schema, $defs: definitions } : schema
    }
    if (!('~standard' in input)) return recordOf(input) ?? anyObject
    return recordOf(jsonSchemaOf(input['~standard'])) ?? anyObject
  } catch {
    return anyObject
  }
}

/** Other schema libraries offer this under a name that they agreed on. */
function jsonSchemaOf(standard: unknown): unknown {
  const producer = recordOf(recordOf(standard)?.jsonSchema)
  return typeof producer?.input === 'function' ? producer.input({ target: 'draft-2020-12' }) : undefined
}

/** Schemas may be classes. */
const isObject = (value: unknown): value is object => typeof value === 'object' || typeof value === 'function'
