import { expect, test } from 'vitest'
import { typedKey } from './typed-key.ts'

test.each([
  ['k', 'KeyK', 'k'],
  ['л', 'KeyK', 'k'],
  ['Κ', 'KeyK', 'k'],
  ['ю', 'Period', '.'],
  ['Dead', 'Quote', "'"], // an accent on a US international keyboard
  ['Dead', 'BracketLeft', 'Dead'],
  ['z', 'KeyY', 'z'], // a German keyboard
  ['Enter', 'Enter', 'Enter'],
  ['é', 'Digit2', 'é'],
])('%j on %s is %j', (key, code, typed) => {
  expect(typedKey({ key, code })).toBe(typed)
})
