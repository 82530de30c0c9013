/*
 * Turns what a JSON Schema says beyond the type, such as description, default and limits, into a
 * JSDoc comment. Lines are gathered recursively, so that what holds for array items and additional
 * values stands in the comment of the member around them. The width handed down decides whether
 * facts may join a description of one line.
 */
import type { JsonSchema } from '#platform/engine/index.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'

const lineWidth = 120
/**
 * Seven characters, with the two spaces around the text.
 */
const commentMarks = '/**  */'.length

const limits = ['minimum', 'maximum', 'exclusiveMinimum', 'exclusiveMaximum', 'multipleOf'] as const
const sizes = ['minLength', 'maxLength', 'pattern', 'minItems', 'maxItems'] as const

/** What a schema says of a value beside its type, as a comment above the member; "" when that is nothing. */
export function memberComment(value: unknown, indent: string): string {
  // An end mark within a description would close the comment early, so it is split.
  const lines = linesOf(recordOf(value) ?? {}, indent.length).map((line) => line.replaceAll('*/', '* /'))
  const [first = ''] = lines
  if (lines.length === 0) return ''
  if (lines.length === 1 && indent.length + first.length + commentMarks <= lineWidth)
    return `${indent}/** ${first} */\n`
  return [`${indent}/**`, ...lines.map((line) => `${indent} * ${line}`.trimEnd()), `${indent} */`, ''].join('\n')
}

function linesOf(schema: JsonSchema, width: number): readonly string[] {
  const description = (textOf(schema.description) ?? '').split(/\r?\n/).map((line) => line.trimEnd())
  while (description[0] === '') description.shift()
  while (description.at(-1) === '') description.pop()
  const facts = annotationsOf(schema)
  const [only = ''] = description
  const joined = `${only.replace(/\.$/, '')}. ${facts}`
  const fits = description.length === 1 && !facts.includes('\n') && width + joined.length + commentMarks <= lineWidth
  const own = facts === '' ? description : fits ? [joined] : [...description, facts]
  const items = schema.type === 'array' ? labelled('Each item', schema.items, width) : []
  const hasMembers = Object.keys(recordOf(schema.properties) ?? {}).length > 0
  const label = hasMembers ? 'Each additional value' : 'Each value'
  return [...own, ...items, ...labelled(label, schema.additionalProperties, width)]
}

function labelled(label: string, value: unknown, width: number): readonly string[] {
  const schema = recordOf(value)
  // The label, a colon and a space stand before the first line, so "Each item" takes 11 characters
  // of the width.
  const lines = schema ? linesOf(schema, width + label.length + 2) : []
  return lines.map((line, index) => (index === 0 ? `${label}: ${line}` : line && `  ${line}`))
}

function annotationsOf(schema: JsonSchema): string {
  const isInteger = schema.type === 'integer'
  const fact = (name: string) => {
    const value = schema[name]
    // Every integer has these limits.
    const isUsual = isInteger && Math.abs(Number(value)) === Number.MAX_SAFE_INTEGER
    // Only undefined counts as absent, so a minimum of 0 is told.
    return value === undefined || isUsual ? '' : `@${name} ${value}`
  }
  // As JSON text, the defaults null, false and 0 pass the filter below, too.
  const usual = schema.default === undefined ? undefined : JSON.stringify(schema.default)
  return [
    schema.deprecated === true && '@deprecated',
    usual !== undefined && `@default ${usual}`,
    textOf(schema.format) && `@format ${schema.format}`,
    isInteger && '@integer',
    ...limits.map(fact),
    ...sizes.map(fact),
    schema.uniqueItems === true && '@uniqueItems true',
  ]
    .filter(Boolean)
    .join(' ')
}
