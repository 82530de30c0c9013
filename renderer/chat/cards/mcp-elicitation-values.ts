/*
 * Holds the rules of the card's form: how a field opens, and how the strings typed into it become
 * typed content. Both functions sort fields by isFlag, with flags in boolValues and all else as
 * text in values, so they must keep agreeing on it. Checking follows the order of the fields and
 * stops at the first bad one.
 */
import type { ElicitationField } from '#shared/contracts/chat-session.ts'
import type { McpElicitationCardShape } from './mcp-elicitation-shape.ts'

/** What a person has filled in, by the name of the field. */
type Values = Pick<McpElicitationCardShape['model'], 'values' | 'boolValues'>
type Content = Readonly<Record<string, string | number | boolean>>

/** The form as it opens. */
export function initialValues(fields: readonly ElicitationField[]): Values {
  // A text opens with its default, else the first option, else empty. A flag opens ticked just for
  // the exact default "true".
  const [flags, texts] = [fields.filter(isFlag), fields.filter((field) => !isFlag(field))]
  return {
    values: Object.fromEntries(texts.map((field) => [field.name, field.defaultValue ?? field.enumValues?.[0] ?? ''])),
    boolValues: Object.fromEntries(flags.map(({ name, defaultValue }) => [name, defaultValue === 'true'])),
  }
}

/** What the server gets, or what is wrong with the first field that can't be sent. */
export function checkValues(
  fields: readonly ElicitationField[],
  { values, boolValues }: Values,
): { readonly content: Content } | { readonly error: string } {
  const content: Record<string, Content[string]> = {}
  for (const field of fields) {
    const { name, type, required, enumValues = [] } = field
    const label = elicitationFieldLabel(field)
    // Blank text has to be caught before the number branch, because Number('') is 0. An optional
    // blank field is left out of the content instead.
    const text = values[name]?.trim() ?? ''
    // A flag is sent even when it is off, and required is not asked of it.
    if (isFlag(field)) content[name] = boolValues[name] === true
    else if (!text) {
      if (required) return { error: `${label} is required.` }
    } else if (type !== 'string') {
      // Number reads the whole text: "1e3" gives 1000, "12px" gives NaN and is refused. Infinity
      // is refused too, since JSON would turn it into null.
      const number = Number(text)
      if (!Number.isFinite(number) || (type === 'integer' && !Number.isInteger(number))) {
        return { error: `${label} must be a valid ${type}.` }
      }
      content[name] = number
    } else {
      // An empty list of options sets no limit.
      if (enumValues.length > 0 && !enumValues.includes(text)) {
        return { error: `${label} must be one of the listed options.` }
      }
      content[name] = text
    }
  }
  return { content }
}

export const elicitationFieldLabel = ({ title, name }: ElicitationField): string => title ?? name

const isFlag = ({ type }: ElicitationField) => type === 'boolean'
