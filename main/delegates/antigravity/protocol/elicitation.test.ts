/*
 * Checks both directions of the agent's questions: a requested schema becomes a form with fields
 * to show, and the person's answers to that form become the response. The response cases build
 * their form through the same helper, so they depend on the first direction too. Tables hold the
 * cases for patterns and answers.
 */
import { expect, test } from 'vitest'
import type { QuestionAnswer } from '../../runs.ts'
import { buildElicitationForm, buildElicitationResponse } from './elicitation.ts'

const formOf = (properties: object, required: string[] = []) =>
  buildElicitationForm({ message: 'Well?', requestedSchema: { type: 'object', properties, required } })

test('makes a form of what the agent asks', () => {
  // Two options share a title, and one has an empty value, which the form has to show as `""`.
  const choice = {
    type: 'string',
    oneOf: [
      { const: '', title: 'None' },
      { const: 'a', title: 'Both' },
      { const: 'b', title: 'Both' },
    ],
  }
  // The keys are out of order on purpose: q10 has to come after q2, which sorting as plain text
  // wouldn't give.
  const { fields, title } = formOf(
    {
      q10: choice,
      q2: { type: 'array', items: { enum: ['x', 'Other'] }, maxItems: 1 },
      q2_other: { type: 'string' },
      q1: { type: 'boolean', title: 'Sure?' },
      'q3 ': {},
      q4: { type: 'array', items: {} },
    },
    ['q10'],
  )
  expect(title).toBe('Well?')
  // Arrays must match in length here, so this also proves that `q3 ` and q4 give no field, and
  // that `q2_other` only makes q2 accept custom text.
  expect(fields.map(({ shown }) => shown)).toMatchObject([
    { key: 'q1', type: 'boolean', title: 'Sure?' },
    { key: 'q2', type: 'multiselect', custom: true, maxItems: 1 },
    {
      key: 'q10',
      type: 'string',
      required: true,
      options: [
        { value: '""', label: 'None' },
        { value: 'a', label: 'Both [a]' },
        { value: 'b', label: 'Both [b]' },
      ],
    },
  ])
  const url = 'https://example.com/'
  expect(buildElicitationForm({ mode: 'url', url }).fields).toMatchObject([{ shown: { type: 'external', url } }])
  expect(buildElicitationForm({}).fields).toMatchObject([{ shown: { key: 'response', type: 'string' } }])
})

test('tells choices apart that have the same title', () => {
  // Adding the value to the first title gives "A [x]", which the third already has, so that one
  // needs its own value as well.
  const oneOf = [
    { const: 'x', title: 'A' },
    { const: 'y', title: 'A' },
    { const: 'z', title: 'A [x]' },
  ]
  const [field] = formOf({ which: { type: 'string', oneOf } }).fields
  expect(field?.shown.options?.map(({ label }) => label)).toEqual(['A [x]', 'A [y]', 'A [x] [z]'])
})

// The third column is the length limit expected beside a pattern that is kept: 500 when the schema
// sets none, else its own, as with 7. Undefined means that the pattern must be left out, as for
// nested repeats, overlapping choices, repeats in a row and back references.
test.each([
  ['^[a-z+*]+@(?:one|two)\\.org$', undefined, 500],
  ['^\\d{4}-\\d{2}$', 7, 7],
  ['^(a+)+$', 30, undefined],
  ['(a|aa){30,}b', 30, undefined],
  ['a*a*a*b', 30, undefined],
  ['(a*)\\1b', 30, undefined],
])('lets the page test %s only if that is quick', (pattern, maxLength, limit) => {
  const [field] = formOf({ code: { type: 'string', pattern, maxLength } }).fields
  expect(field?.shown).toMatchObject(limit ? { pattern, maxLength: limit } : { maxLength })
  // A partial match can't show that a property is absent, so this line does.
  expect(field?.shown.pattern).toBe(limit && pattern)
})

const colour = { colour: { type: 'string', enum: ['', 'red', 'Other'] }, colour_other: { type: 'string' } }
const sizes = { size: { type: 'array', items: { enum: ['s', 'm', 'l'] }, maxItems: 2 } }

// No answers at all decline, while an unfit or missing required one cancels. Repeats are dropped
// before `maxItems` counts: s, s, l passes as two, but s, m, l is three. Text is converted to the
// type of the field, so "3" becomes 3 and "3.5" is no integer.
test.each<[object, QuestionAnswer | undefined, object]>([
  [colour, undefined, { action: 'decline' }],
  [colour, { colour: '""' }, { action: 'accept', content: { colour: '' } }],
  [colour, { colour: 'teal' }, { action: 'accept', content: { colour: 'Other', colour_other: 'teal' } }],
  [colour, {}, { action: 'cancel' }],
  [sizes, { size: ['s', 's', 'l'] }, { action: 'accept', content: { size: ['s', 'l'] } }],
  [sizes, { size: ['s', 'm', 'l'] }, { action: 'cancel' }],
  [sizes, { size: ['xl'] }, { action: 'cancel' }],
  [{ n: { type: 'integer' } }, { n: '3' }, { action: 'accept', content: { n: 3 } }],
  [{ n: { type: 'integer' } }, { n: '3.5' }, { action: 'cancel' }],
  [{ n: { type: 'boolean' } }, { n: 'false' }, { action: 'accept', content: { n: false } }],
])('answers %j with %j', (properties, answers, expected) => {
  // Only the first property is required, so `colour_other` may stay empty while an empty answer to
  // `colour` cancels.
  const [first = ''] = Object.keys(properties)
  expect(buildElicitationResponse(formOf(properties, [first]), answers)).toEqual(expected)
})
