/*
 * Turns a JSON Schema into the text of a TypeScript type. `render` picks the form by the first
 * keyword that it finds, from `$ref` down to a plain `type`, and calls itself for the parts. A
 * `Place` goes along with the definitions in reach, the names being expanded and the depth, and
 * the last two end the recursion. What can't be told becomes `unknown`: an intersection leaves it
 * out, while a union with such a choice becomes `unknown` as a whole.
 */
import type { JsonSchema } from '#platform/engine/index.ts'
import { listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { memberComment } from './member-comment.ts'

/**
 * The root has depth 0, so depth 8 is still written out and depth 9 is `unknown`.
 */
const deepest = 8
/**
 * `union` and `intersection` find unknown parts by comparing with this very text.
 */
const any = 'unknown'
const nonFinite: readonly unknown[] = ['NaN', 'Infinity', '-Infinity']
/**
 * These say nothing about which values are valid, so `simpleType` may ignore them beside a `not`.
 */
const annotations: readonly string[] = ['title', 'description', 'default', 'examples', 'readOnly', 'writeOnly']

interface Place {
  /**
   * Gathered from the schemas around this one. An inner definition hides an outer one of the same
   * name.
   */
  readonly definitions: Readonly<Record<string, unknown>>
  /** Named schemas that this one stands in. */
  readonly within: readonly string[]
  /**
   * Sets the indentation as well as the limit. Following a `$ref` to its definition does not raise
   * it.
   */
  readonly depth: number
}

/** A schema as a type that a person would write. */
export const typeText = (schema: JsonSchema): string => render(schema, { definitions: {}, within: [], depth: 0 })

/** A name as it stands in a type or path. */
export const isIdentifier = (name: string): boolean => /^[a-z_$][\w$]*$/i.test(name)

/** The schema that a schema refers to by name. */
export function definitionOf(
  schema: JsonSchema,
  definitions: JsonSchema,
): { readonly name: string; readonly schema: JsonSchema } | undefined {
  // Takes only names directly below the two usual places, such as `#/$defs/Tree`. With another
  // reference `name` stays undefined, and so does the result.
  const [, name] = /^#\/(?:\$defs|definitions)\/([^/]+)$/.exec(textOf(schema.$ref) ?? '') ?? []
  const found = name === undefined ? undefined : recordOf(definitions[name])
  return name !== undefined && found ? { name, schema: found } : undefined
}

/**
 * `$defs` is spread last and wins where a name is in both.
 */
export const definitionsIn = (schema: JsonSchema): JsonSchema => ({
  ...recordOf(schema.definitions),
  ...recordOf(schema.$defs),
})

function render(value: unknown, place: Place): string {
  // What is no record counts as an empty schema and ends as `unknown`, so an array without `items`
  // is `Array<unknown>`.
  const schema = recordOf(value) ?? {}
  if (place.depth > deepest) return any
  const here: Place = { ...place, definitions: { ...place.definitions, ...definitionsIn(schema) } }
  const inside: Place = { ...here, depth: here.depth + 1 }
  // Renders the keywords that stand beside the one being handled. That one has to be taken out, or
  // `render` would choose the same branch again.
  const rest = (...names: readonly string[]) => render(without(schema, ...names), inside)

  if ('$ref' in schema) {
    const definition = definitionOf(schema, here.definitions)
    // A name that is being expanded already would never end: in `Tree` the member `left` comes
    // back to `Tree` and is written as `unknown`.
    if (!definition || here.within.includes(definition.name)) return any
    const within = [...here.within, definition.name]
    // The definition takes the place of the reference, so it is rendered at the same depth and its
    // indentation fits. Without other keywords the rest is `unknown` and drops out.
    return intersection([render(definition.schema, { ...here, within }), rest('$ref')])
  }
  // `JSON.stringify` gives undefined for what JSON can't express, and the fallback keeps the
  // result a string.
  if ('const' in schema) return JSON.stringify(schema.const) ?? any
  if (Array.isArray(schema.enum)) return schema.enum.map((option) => JSON.stringify(option)).join(' | ')
  const choices = [schema.anyOf, schema.oneOf].find(Array.isArray)
  if (choices) return union(choices, inside, rest('anyOf', 'oneOf'))
  if (Array.isArray(schema.allOf)) {
    // `intersection` would leave an unresolved part out and make the type look fully known. With a
    // missing `Gone` beside a string the answer is therefore `unknown` and not `string`.
    if (schema.allOf.some((part) => isRecursive(part, here))) return any
    return intersection([rest('allOf'), ...schema.allOf.map((part) => render(part, inside))])
  }
  // Each type keeps the other keywords and stays at this depth, as it is the same schema:
  // `['string', 'null']` gives `string | null`.
  if (Array.isArray(schema.type)) return schema.type.map((type) => render({ ...schema, type }, here)).join(' | ')
  return simpleType(schema, here, inside)
}

function simpleType(schema: JsonSchema, here: Place, inside: Place): string {
  switch (schema.type) {
    case 'string':
    case 'number':
    case 'boolean':
    case 'null':
      return schema.type
    case 'integer':
      return 'number'
    case 'array':
      return `Array<${render(schema.items, inside)}>`
  }
  // Having `properties` is enough to be an object, even without a `type`.
  if (schema.type === 'object' || recordOf(schema.properties)) return objectType(schema, here, inside)
  // A schema that only excludes null accepts everything else, for which `{}` is the usual type.
  // One more keyword that is no annotation makes it `unknown`.
  const kind = recordOf(schema.not)
  const isAnything =
    kind && Object.keys(kind).length === 1 && kind.type === 'null' && isOnly(schema, ['not', ...annotations])
  return isAnything ? '{}' : any
}

function objectType(schema: JsonSchema, { depth }: Place, inside: Place): string {
  // Members stand one step deeper than their closing brace, which gets this indentation less two
  // spaces.
  const indent = '  '.repeat(depth + 1)
  const required = listOf(schema.required, textOf)
  const members = Object.entries(recordOf(schema.properties) ?? {}).map(([name, member]) => {
    const written = isIdentifier(name) ? name : JSON.stringify(name)
    const mark = required.includes(name) ? '' : '?'
    return `${memberComment(member, indent)}${indent}${written}${mark}: ${render(member, inside)},\n`
  })
  // Only a schema becomes an index signature. A plain `true` adds no member, so an object without
  // properties stays `{}`.
  const others = recordOf(schema.additionalProperties)
  if (others) members.push(`${memberComment(others, indent)}${indent}[key: string]: ${render(others, inside)},\n`)
  return members.length > 0 ? `{\n${members.join('')}${indent.slice(2)}}` : '{}'
}

/**
 * `rest` is the text of the keywords beside the choices and is joined with `&`. One unknown choice
 * makes the whole unknown, since the value might then be anything.
 */
function union(choices: readonly unknown[], inside: Place, rest: string): string {
  const schemas = choices.map((choice) => recordOf(choice) ?? {})
  const isNumber = ({ type }: JsonSchema) => type === 'number'
  // Some libraries write a number this way, since JSON can't hold all of them.
  const kept = schemas.some(isNumber) ? schemas.filter((schema) => !isNonFinite(schema)) : schemas
  // A number beside a string that can only be "NaN" leaves one kept schema, and the text is just
  // `number`.
  if (kept.length > 0 && kept.every(isNumber)) return 'number'
  const [first, second] = kept
  const isAnyRecord = kept.length === 2 && first?.type === 'object' && !first.properties && second?.type === 'array'
  if (isAnyRecord && !second.items) return '{}'
  const texts = kept.map((schema) => render(schema, inside))
  return texts.includes(any) ? any : intersection([texts.join(' | '), rest])
}

/**
 * The length is checked because `every` also holds for an empty list. A string that allows other
 * words as well is no such number and stays.
 */
const isNonFinite = (schema: JsonSchema) =>
  schema.type === 'string' &&
  Array.isArray(schema.enum) &&
  schema.enum.length > 0 &&
  schema.enum.every((option) => nonFinite.includes(option))

/**
 * An unknown part adds nothing and is left out, and if none is known the result is `unknown`.
 * Since `&` binds tighter than `|`, a union gets brackets, as in `(string | null) & string`. An
 * object with a union in a member gets them too, which doesn't change its meaning.
 */
function intersection(texts: readonly string[]): string {
  const known = texts.filter((text) => text !== any)
  if (known.length < 2) return known[0] ?? any
  return known.map((text) => (text.includes(' | ') ? `(${text})` : text)).join(' & ')
}

/** Whether a schema comes back to itself, or refers to what isn't there. */
function isRecursive(value: unknown, { definitions, within }: Place, seen = new Set<unknown>()): boolean {
  const schema = recordOf(value)
  // Each schema object is visited once per walk, which also ends loops between the objects
  // themselves.
  if (!schema || seen.has(schema)) return false
  seen.add(schema)
  if ('$ref' in schema) {
    const definition = definitionOf(schema, definitions)
    if (!definition || within.includes(definition.name)) return true
    // `within` has grown, so a schema that was fine before may now lead back to a name in it, and
    // the walk starts with an empty set. It still ends, since each such step adds another name.
    // The depth is not read here.
    const inside = { definitions, within: [...within, definition.name], depth: 0 }
    if (isRecursive(definition.schema, inside, new Set())) return true
  }
  const parts = [schema.anyOf, schema.oneOf, schema.allOf].flatMap((list) => (Array.isArray(list) ? list : []))
  const members = Object.values(recordOf(schema.properties) ?? {})
  return [...parts, ...members, schema.items, schema.additionalProperties].some((part) =>
    isRecursive(part, { definitions, within, depth: 0 }, seen),
  )
}

/**
 * Gives a copy, so the caller's schema keeps all its keywords.
 */
const without = (schema: JsonSchema, ...names: readonly string[]): JsonSchema =>
  Object.fromEntries(Object.entries(schema).filter(([name]) => !names.includes(name)))

const isOnly = (schema: JsonSchema, names: readonly string[]) =>
  Object.keys(schema).every((name) => names.includes(name))
