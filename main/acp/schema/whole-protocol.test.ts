import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { Schema } from 'effect'
import { expect, test } from 'vitest'
import { type JsonRecord, listOf, recordOf, textOf } from '#shared/json/fields.ts'
import * as v1 from './v1.ts'
import * as v2 from './v2.ts'

/** The fields of a record in all its forms, by their path: `required`, `optional` or `nullable`. */
type Fields = Map<string, string>

interface Form {
  readonly properties: JsonRecord
  readonly required: readonly string[]
  readonly items?: unknown
  readonly isNull?: boolean
}

/** By these one form of a record is told from the others. */
const tags = ['sessionUpdate', 'type', 'operation', 'mode', 'outcome', 'action']

/** Reads a JSON schema. */
class Reader {
  readonly #definitions: JsonRecord

  constructor(definitions: JsonRecord) {
    this.#definitions = definitions
  }

  /**
   * Walks down through lists and properties and collects into the one map `found`. A list `a` of
   * records with a field `b` gives the paths `.a` and `.a[].b`.
   */
  fields(schema: unknown, at = '', found: Fields = new Map()): Fields {
    for (const { items, properties, required } of this.#forms(schema)) {
      if (items) this.fields(items, `${at}[]`, found)
      // `object` is the JSON type that a form states about itself and tells no kinds apart, so
      // it's left out of the path.
      const kinds = tags.flatMap((tag) => valuesOf(properties[tag])).filter((kind) => kind !== 'object')
      // A record that serves two kinds is filed under both: one with the types `http` and `sse`
      // gives `(http).url` and `(sse).url`, and so matches a description that has a record for
      // each.
      const places = kinds.length > 0 ? kinds.map((kind) => `${at}(${kind})`) : [at]
      for (const [name, value] of Object.entries(properties)) {
        if (name === '_meta') continue
        const optional = this.#forms(value).some(({ isNull }) => isNull) ? 'nullable' : 'optional'
        for (const place of places) {
          // Being required wins, so a required field that may also be null counts as `required`.
          found.set(`${place}.${name}`, required.includes(name) ? 'required' : optional)
          this.fields(value, `${place}.${name}`, found)
        }
      }
    }
    return found
  }

  /** What a value can look like; the forms that the protocol leaves open aren't among them. */
  #forms(schema: unknown): readonly Form[] {
    const { $ref, additionalProperties, allOf, anyOf, items, not, oneOf, properties, required, type } =
      recordOf(schema) ?? {}
    // No forms at all, so the `flatMap` below drops this choice.
    if (recordOf(not)?.anyOf) return []
    // A map has no names to list, so the schema of its values is filed under `*`. `type` can be
    // one name or a list such as `['string', 'null']`, hence the `flat`.
    const own: Form = {
      properties: { ...recordOf(properties), ...(recordOf(additionalProperties) && { '*': additionalProperties }) },
      required: listOf(required, textOf),
      items,
      isNull: [type].flat().includes('null'),
    }
    const name = textOf($ref)?.split('/').at(-1)
    // A reference and each part of `allOf` count as a list with one choice, as they must hold;
    // `anyOf` and `oneOf` offer several.
    const parts = [...(name ? [[this.#definitions[name]]] : []), ...listOf(allOf, (part) => [part]), anyOf, oneOf]
    // Combines every form so far with every choice of the next part: two choices in `anyOf` and
    // three in `oneOf` make six forms. With no parts, `own` alone remains.
    return parts
      .filter(Array.isArray)
      .reduce<readonly Form[]>(
        (forms, choices) => forms.flatMap((form) => choices.flatMap((choice) => this.#forms(choice).map(join(form)))),
        [own],
      )
  }
}

function valuesOf(schema: unknown): readonly unknown[] {
  const { const: only, enum: several } = recordOf(schema) ?? {}
  return [only ?? several ?? []].flat()
}

const join =
  (one: Form) =>
  (other: Form): Form => ({
    properties: { ...one.properties, ...other.properties },
    required: [...one.required, ...other.required],
    items: one.items ?? other.items,
    isNull: one.isNull || other.isNull,
  })

/** Those of the protocol's own description, by method. */
function described(generation: 1 | 2): Map<string, Fields> {
  const file = import.meta.resolve(`@agentclientprotocol/sdk/schema/v${generation}/schema.unstable.json`)
  const definitions = recordOf(JSON.parse(readFileSync(fileURLToPath(file), 'utf8')).$defs) ?? {}
  const reader = new Reader(definitions)
  return new Map(
    Object.entries(definitions).flatMap(([name, definition]) => {
      // Only definitions that name a method count; the rest are reached through references.
      const { 'x-method': method, 'x-side': side } = recordOf(definition) ?? {}
      const part = name.endsWith('Response') ? 'result' : 'params'
      return method ? [[`${side} ${method} ${part}`, reader.fields(definition)]] : []
    }),
  )
}

/** Where we differ on purpose. */
const exceptions = [
  /^(?:protocol|proxy) /, // `connection.ts` takes requests back; we are no proxy
  /quota|(?:poolId|meterId|resetsAt):/, // agents tell of it in their own ways
  /(?:configOptions\[\]|set_config_option params )\.type:/, // a choice may name its type also in the first generation
  /\(usage_update\)\.(?:used|size): nullable/, // without them it says nothing
]

type Methods = Readonly<Record<string, { readonly params: Schema.Top; readonly result?: Schema.Top }>>

function ours(methods: Methods, side: string): [string, Fields][] {
  return Object.entries(methods).flatMap(([method, parts]) =>
    Object.entries(parts).map(([part, schema]): [string, Fields] => {
      // References in the root point into `definitions`, so the reader needs both.
      const { definitions, schema: root } = Schema.toJsonSchemaDocument(schema)
      return [`${side} ${method} ${part}`, new Reader(definitions).fields(root)]
    }),
  )
}

test.each([1, 2] as const)('knows the whole protocol, generation %d', (generation) => {
  const { agentMethods, clientMethods } = generation === 1 ? v1 : v2
  const known = new Map([...ours(agentMethods, 'agent'), ...ours(clientMethods, 'client')])
  const theirs = described(generation)
  // Takes the names of both sides, so that a method only we have shows up as well as a missing
  // one.
  const differences = [...new Set([...theirs.keys(), ...known.keys()])].flatMap((name) => {
    const [fields, own] = [theirs.get(name), known.get(name)]
    if (!fields || !own) return [`${name}: ${own ? 'only ours' : 'missing'}`]
    const paths = new Set([...fields.keys(), ...own.keys()])
    return [...paths].flatMap((path) =>
      fields.get(path) === own.get(path) ? [] : [`${name} ${path}: ${fields.get(path)}, ours: ${own.get(path)}`],
    )
  })
  // The exceptions match the text of these lines, so rewording a line above can make one stop
  // working.
  expect(differences.filter((each) => !exceptions.some((exception) => exception.test(each)))).toEqual([])
})
