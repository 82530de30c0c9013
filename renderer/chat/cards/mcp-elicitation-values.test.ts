/*
 * Sends one field at a time through initialValues and then checkValues, so a row covers both how
 * the field opens and what is sent for it.
 */
import { expect, test } from 'vitest'
import type { ElicitationField } from '#shared/contracts/chat-session.ts'
import { checkValues, initialValues } from './mcp-elicitation-values.ts'

const field = (type: ElicitationField['type'], more: Partial<ElicitationField> = {}): ElicitationField => ({
  name: 'a',
  type,
  title: 'Size',
  ...more,
})
const enumValues = ['s', 'm']

// Where typed is null the field stays as it opened. An outcome that is a string is the expected
// error, an object the expected content. The blank optional integer gives {} and not 0.
test.each<[ElicitationField, typed: string | null, outcome: unknown]>([
  [field('string'), ' big ', { a: 'big' }],
  [field('string', { required: true }), ' ', 'Size is required.'],
  [field('integer'), '', {}],
  [field('integer'), '1e3', { a: 1000 }],
  [field('integer'), '2.5', 'Size must be a valid integer.'],
  [field('number'), 'Infinity', 'Size must be a valid number.'],
  [field('boolean'), null, { a: false }],
  [field('boolean', { defaultValue: 'true' }), null, { a: true }],
  [field('string', { enumValues }), null, { a: 's' }],
  [field('string', { enumValues, defaultValue: 'xl' }), null, 'Size must be one of the listed options.'],
])('%o with %j gives %o', (asked, typed, outcome) => {
  // The default "xl" passes through here unchecked, though it is no listed option; checkValues is
  // what refuses it.
  const opened = initialValues([asked])
  const filled = typed === null ? opened : { ...opened, values: { a: typed } }
  const expected = typeof outcome === 'string' ? { error: outcome } : { content: outcome }
  expect(checkValues([asked], filled)).toEqual(expected)
})
