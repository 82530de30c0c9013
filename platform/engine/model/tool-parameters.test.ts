import { Schema } from 'effect'
import { expect, test } from 'vitest'
import { toolParameters } from './tool-parameters.ts'

test('a model is told of a tool in few words', () => {
  const input = Schema.Struct({
    path: Schema.String.annotate({ description: 'A file.' }),
    limit: Schema.optional(Schema.NullOr(Schema.Int)),
    mode: Schema.NullOr(Schema.Literals(['text', 'raw'])),
  })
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
