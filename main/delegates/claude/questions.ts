import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { QuestionAnswer, QuestionCard } from '../runs.ts'

/** With this tool Claude Code asks people. It looks for the answers in the arguments of the allowed call. */
export const questionTool = 'AskUserQuestion'

/** What Claude Code wants to know, as a card for people; undefined when no question can be read. */
export function questionCardOf(input: JsonRecord): QuestionCard | undefined {
  const questions = questionsOf(input)
  if (questions.length === 0) return
  const title = questions.flatMap(({ header }) => header ?? []).join(', ') || 'Questions'
  const fields = questions.map(({ question, options, isMultiple }, index) => ({
    key: keyOf(index),
    type: isMultiple ? ('multiselect' as const) : ('string' as const),
    title: question,
    required: true,
    custom: true,
    options,
  }))
  return { title, fields }
}

/** The arguments with what was chosen, by the text of each question. */
export const withAnswers = (input: JsonRecord, answers: QuestionAnswer): JsonRecord => ({
  ...input,
  answers: Object.fromEntries(
    questionsOf(input).map(({ question }, index) => [question, [answers[keyOf(index)] ?? []].flat().join(', ')]),
  ),
})

const keyOf = (index: number) => `q${index + 1}`

const questionsOf = ({ questions }: JsonRecord) =>
  listOf(questions, (told) => {
    const { header, multiSelect, options, question } = recordOf(told) ?? {}
    const text = textOf(question)
    if (!text?.trim()) return
    return {
      question: text,
      header: trimmedTextOf(header),
      isMultiple: multiSelect === true,
      options: listOf(options, optionOf),
    }
  })

function optionOf(told: unknown) {
  const option = recordOf(told)
  const label = trimmedTextOf(option?.label)
  return label ? { value: label, label, description: trimmedTextOf(option?.description) } : undefined
}
