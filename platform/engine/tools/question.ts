/*
 * Lets the model put questions to the user as one form, and gives it the answers as text. Once
 * permission is granted, `fieldOf` turns each question into a form field, and the call waits until
 * the form is answered or dismissed. The answers come back by key, so `keyOf` ties a question to
 * its answer, and `textOf` writes it out.
 */
import { Effect, Schema } from 'effect'
import type { Json } from '../contract/common.ts'
import type { ToolContext, ToolDefinition } from '../contract/plugin.ts'
import type { QuestionField } from '../contract/records.ts'
import type { EngineParts } from '../parts.ts'
import { refusal } from './refusal.ts'

const Question = Schema.Struct({
  question: Schema.String,
  header: Schema.optional(Schema.String.annotate({ description: 'One or two words that say what it is about.' })),
  options: Schema.Array(
    Schema.Union([Schema.String, Schema.Struct({ label: Schema.String, description: Schema.optional(Schema.String) })]),
  ),
  multiple: Schema.optional(Schema.Boolean.annotate({ description: 'The user may choose several options.' })),
  custom: Schema.optional(
    Schema.Boolean.annotate({ description: 'False: the user may not write an answer of their own.' }),
  ),
})
type Question = typeof Question.Type

const Input = Schema.Struct({ questions: Schema.Array(Question).check(Schema.isMinLength(1)) })

export const questionTool = ({ forms, permission }: Pick<EngineParts, 'forms' | 'permission'>): ToolDefinition => ({
  name: 'question',
  description: 'Asks the user and waits for the answers. Ask only what you can neither find out nor decide yourself.',
  input: Input,
  execute: Effect.fnUntraced(function* ({ questions }: typeof Input.Type, { sessionID }: ToolContext) {
    // Comes first, so that without permission no form appears.
    yield* permission.assert({ sessionID, action: 'question', resources: [] })
    // Missing and empty headers drop out, as `flatMap` flattens the empty list. "Colour" and a
    // question without a header give "Colour".
    const title = questions.flatMap(({ header }) => header || []).join(', ') || 'Questions'
    // A form that fails ends the call with a refusal, which carries the user's message, if any, to
    // the model.
    const reply = yield* forms
      .ask({ sessionID, title, fields: questions.map(fieldOf) })
      .pipe(Effect.mapError(({ message }) => refusal(`The user dismissed the questions. ${message}`.trim())))
    // In the order of the questions, with null where the reply has no such key.
    const answers = questions.map((_, index) => reply[keyOf(index)] ?? null)
    return {
      content: questions.map(({ question }, index) => `${question} ${textOf(answers[index])}`).join('\n'),
      metadata: { answers },
    }
  }),
})

/**
 * Used both for building the fields and for reading the reply, so the two can't drift apart: index
 * 0 is "q1" in both.
 */
const keyOf = (index: number) => `q${index + 1}`

function fieldOf({ question, options, multiple, custom }: Question, index: number): QuestionField {
  return {
    key: keyOf(index),
    type: multiple ? 'multiselect' : 'string',
    title: question,
    required: true,
    custom: custom ?? true,
    options: options.map((option) => {
      // A plain string is an option without a description. The label is the value, too, so the
      // answer can be shown to the model as it comes.
      const { label, description } = typeof option === 'string' ? { label: option } : option
      return { value: label, label, ...(description && { description }) }
    }),
  }
}

/**
 * `['S', 'M']` becomes "S, M", and a missing answer is said outright.
 */
function textOf(answer: Json | undefined): string {
  if (answer === null || answer === undefined) return '(no answer)'
  return Array.isArray(answer) ? answer.join(', ') : String(answer)
}
