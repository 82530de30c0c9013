/*
 * Compares the text that `typeText` gives for small schemas with what is expected. The table
 * covers one form of schema per row, and the other tests cover the comments of members and the
 * limit on depth.
 */
import { expect, test } from 'vitest'
import type { JsonSchema } from '#platform/engine/index.ts'
import { typeText } from './type-text.ts'

/**
 * The minimum appears in the comment of the member below, but this maximum does not.
 */
const integer = { type: 'integer', minimum: 1, maximum: Number.MAX_SAFE_INTEGER }
/**
 * Refers to itself through `left`, so the second meeting with `Tree` has to end as `unknown`.
 */
const tree = { type: 'object', properties: { left: { $ref: '#/$defs/Tree' } } }
const nest = (levels: number): JsonSchema =>
  levels === 0 ? { type: 'string' } : { type: 'object', properties: { in: nest(levels - 1) } }

test.each([
  [{ type: 'object', properties: {}, additionalProperties: true }, '{}'],
  [{ anyOf: [{ type: 'number' }, { type: 'string', enum: ['NaN'] }] }, 'number'],
  [{ type: ['string', 'null'] }, 'string | null'],
  [{ type: 'array', items: { enum: ['a', 1] } }, 'Array<"a" | 1>'],
  [{ anyOf: [{ type: 'string' }, {}] }, 'unknown'],
  [{ anyOf: [{ type: 'string' }, { type: 'null' }], allOf: [{ type: 'string' }] }, '(string | null) & string'],
  [{ allOf: [{ $ref: '#/$defs/Gone' }, { type: 'string' }] }, 'unknown'],
  [{ $ref: '#/$defs/Tree', $defs: { Tree: tree } }, '{\n  left?: unknown,\n}'],
])('%j', (schema, text) => {
  expect(typeText(schema)).toBe(text)
})

test('members have comments with what a type cannot say', () => {
  const schema = {
    type: 'object',
    required: ['page-size'],
    properties: {
      'page-size': { ...integer, description: 'Max results.' },
      labels: { type: 'array', description: 'Two\nlines */', items: { type: 'string', pattern: '^a' } },
    },
    additionalProperties: { type: 'boolean', description: 'More' },
  }
  expect(typeText(schema)).toBe(`{
  /** Max results. @integer @minimum 1 */
  "page-size": number,
  /**
   * Two
   * lines * /
   * Each item: @pattern ^a
   */
  labels?: Array<string>,
  /** More */
  [key: string]: boolean,
}`)
})

test('what lies too deep stays untold', () => {
  // The string of `nest(8)` lies at depth 8, the last that is rendered. In `nest(10)` the member
  // at depth 9 is still an object and becomes `unknown`.
  expect(typeText(nest(8))).toContain('in?: string')
  expect(typeText(nest(10))).toContain(`${'  '.repeat(9)}in?: unknown`)
})
