import { type JsonRecord, listOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'

/** What a tool's parameters are, by the tool's name and then by the parameter's. */
export type ToolParameterTypes = ReadonlyMap<string, ReadonlyMap<string, ParameterType>>

const types = ['string', 'number', 'integer', 'boolean', 'object', 'array'] as const
export type ParameterType = (typeof types)[number]

/** Reads the tools of a model request. */
export function indexToolParameterTypes(tools: unknown): ToolParameterTypes {
  return new Map(listOf(tools, readTool))
}

function readTool(entry: unknown): [string, ReadonlyMap<string, ParameterType>] | undefined {
  const tool = recordOf(recordOf(entry)?.function) ?? recordOf(entry)
  const name = trimmedTextOf(tool?.name)
  return name ? [name, typesOf(recordOf(recordOf(tool?.parameters)?.properties) ?? {})] : undefined
}

function typesOf(properties: JsonRecord): ReadonlyMap<string, ParameterType> {
  return new Map(
    Object.entries(properties).flatMap(([name, schema]) => {
      const type = [recordOf(schema)?.type].flat().map(readType).find(Boolean)
      return type ? [[name, type]] : []
    }),
  )
}

const readType = (value: unknown) => types.find((type) => type === trimmedTextOf(value)?.toLowerCase())

/** The value that a model meant when it wrote this text, which stays a text when it is nothing else. */
export function coerceToolParameter(raw: string, type?: ParameterType): unknown {
  const text = raw.replace(/^\r?\n/, '').replace(/\r?\n$/, '')
  const word = text.trim()
  switch (type) {
    case 'string':
      return text
    case 'boolean':
      return word === 'true' || (word === 'false' ? false : text)
    case 'number':
      return decimal(word) ?? text
    case 'integer':
      return truncated(decimal(word)) ?? text
    case 'object':
    case 'array':
      return word === 'null' ? null : (parseJson(word) ?? text)
    default:
      return guessed(word) ?? (word === 'null' ? null : text)
  }
}

/** Long rows of digits are rather ids than numbers. */
function guessed(word: string): unknown {
  if (word === 'true' || word === 'false') return word === 'true'
  if (/^(\{[\s\S]*\}|\[[\s\S]*\])$/.test(word)) return parseJson(word)
  const number = /e/i.test(word) ? undefined : decimal(word)
  return number === undefined || Number.isSafeInteger(number) || word.includes('.') ? number : undefined
}

function decimal(word: string): number | undefined {
  const number = /^-?(0|[1-9]\d*)(\.\d+)?(e[+-]?\d+)?$/i.test(word) ? Number(word) : Number.NaN
  return Number.isFinite(number) ? number : undefined
}

/** Never -0, which JSON doesn't know. */
const truncated = (number: number | undefined) => (number === undefined ? undefined : Math.trunc(number) + 0)

/** Undefined for a text that is no JSON. */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
