/*
 * Checks how a tool's input, given as an Effect schema or as plain JSON Schema, is shortened for
 * the model without changing what its arguments mean.
 */
import { Schema } from 'effect'
import { expect, test } from 'vitest'
import { toolParameters } from './tool-parameters.ts'

test('a model is told of a tool in few words', () => {
  const input = Schema.Struct({
    path: Schema.String.annotate({ description: 'A file.' }),
    limit: Schema.optional(Schema.NullOr(Schema.Int)),
    mode: Schema.NullOr(Schema.Literals(['text', 'raw'])),
  })
  // `limit` may be left out, so its null choice goes and the single remaining choice replaces the
  // `anyOf`. `mode` is required, so null stays the only way to give no value.
  expect(toolParameters(input)).toEqual({
    type: 'object',
    properties: {
      path: { type: 'string', description: 'A file.' },
      limit: { type: 'integer' },
      mode: { anyOf: [{ type: 'string', enum: ['text', 'raw'] }, { type: 'null' }] },
    },
    required: ['path', 'mode'],
  })
})

test('so it is of a tool of somebody else, whose arguments keep their names and values', () => {
  const input = {
    $schema: 'https://json-schema.org/draft/2020-12/schema',
    title: 'CreateIssue',
    type: 'object',
    properties: {
      title: { title: 'Title', type: 'string' },
      body: { title: 'Body', anyOf: [{ type: 'string' }, { type: 'null' }], default: null },
      labels: { type: 'array', items: { title: 'Label', type: 'string' }, default: [{ title: 'new' }] },
    },
    required: ['title'],
  }
  // `title` is dropped as a keyword but kept as the name of an argument. The default of `labels`
  // is a value, not a schema, so the `title` within it stays too.
  expect(toolParameters(input)).toEqual({
    type: 'object',
    properties: {
      title: { type: 'string' },
      body: { type: 'string' },
      labels: { type: 'array', items: { type: 'string' }, default: [{ title: 'new' }] },
    },
    required: ['title'],
  })
})

test.each([Schema.Struct({}), {}, { type: 'object', required: [] }])(
  'a tool without arguments says so in full',
  (input) => {
    expect(toolParameters(input)).toEqual({ type: 'object', properties: {} })
  },
)
