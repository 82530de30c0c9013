/*
 * Feeds the question decoders untidy input and checks what is kept, what is repaired and what
 * leaves no form at all.
 */
import { expect, test } from 'vitest'
import { decodeQuestionForm, decodeQuestionFormList } from './questions.ts'

/**
 * The padded id, the blank title and the `sessionID` spelling are there to be trimmed, replaced by
 * "Question" and accepted.
 */
const asked = (...fields: unknown[]) => ({ id: ' q1 ', sessionID: 's1', title: ' ', fields })

test('a form keeps what can be read and drops the rest', () => {
  const form = decodeQuestionForm(
    asked(
      {
        name: 'repo',
        type: 'date',
        title: ' Which? ',
        required: 'yes',
        minLength: 2,
        maxLength: Number.NaN,
        options: [' a ', ' ', 7, { value: 'b' }, { label: 'C' }, { value: '', label: 'x' }],
        when: [
          { key: 'other', op: 'eq', value: 0 },
          { key: 'other', op: 'ne', value: 0 },
          { key: 'other', op: 'neq', value: null },
        ],
        default: ['a', 3],
      },
      { key: 5, name: 'ignored' },
      'no field',
    ),
  )
  // `toEqual` passes over undefined keys, so the unreadable `required` and `maxLength` needn't be
  // listed.
  expect(form).toEqual({
    id: 'q1',
    sessionId: 's1',
    title: 'Question',
    fields: [
      {
        key: 'repo',
        type: 'string',
        title: 'Which?',
        minLength: 2,
        options: [
          { value: 'a', label: 'a' },
          { value: 'b', label: 'b' },
          { value: 'C', label: 'C' },
        ],
        when: [{ key: 'other', op: 'eq', value: 0 }],
        defaultArray: ['a'],
      },
    ],
  })
})

test('what makes no form is no question', () => {
  // In turn: no fields, a field without a key, an empty id, no record.
  expect(decodeQuestionFormList([asked(), asked({}), { ...asked({ key: 'a' }), id: '' }, null])).toEqual([])
  // A record with numbered keys doesn't count as a list.
  expect(decodeQuestionFormList({ 0: asked({ key: 'a' }) })).toEqual([])
})
