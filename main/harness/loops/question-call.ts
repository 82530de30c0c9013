import { listOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'

export type QuestionVerdict =
  { readonly allowed: true } | { readonly allowed: false; readonly reason: string; readonly errorMessage: string }

interface Asker {
  readonly isSubagentSession?: boolean
  readonly isAutonomousTurn?: boolean
  /** Tools that the agent finds only by `get_dynamic_tools`, and may be asking for. */
  readonly hiddenTools?: readonly string[]
}

const shortestQuestion = 6
/** So many words make a question that a person can answer with yes or no. */
const wholeQuestion = 4

const placeholderQuestion =
  /^(placeholder|test|testing|todo|tbd|question|n\/a|none|continue|proceed|should i continue|what next)\??$|^\?+$/i
const placeholderLabel = /^(placeholder|dummy|todo|tbd|n\/a|test(\s*\d+)?|(option|choice)\s*\d+)$/i
const trivialLabels: readonly string[] = 'continue skip cancel proceed stop ok abort yes no'.split(' ')

const harnessTools = [
  /\b(todo_?write|switch_?mode|(call|get)_dynamic_tools?)/i,
  /\b(subagent|mcp)\s+tool/i,
  /\bwhere\s+is\s+the\s+[\w.-]+\s+tool/i,
  /\bhow\s+(do|can|should)\s+i\s+(call|invoke|use|access)\b.*\b(tool|mcp|subagent|todowrite|todo|skill)\b/is,
]

/** Whether a question of the agent is worth a person's time. */
export function validateQuestionToolCall(payload: unknown, asker: Asker = {}): QuestionVerdict {
  const reason = objection(payload, asker)
  if (!reason) return { allowed: true }
  const { hiddenTools = [] } = asker
  const tools = hiddenTools.map((name) => `\`${name}\``).join(', ')
  const note = ` Note: secondary tools (${tools}) are offloaded from static schemas — call \`get_dynamic_tools({ namespace: "vantrel" })\` to inspect schemas and \`call_dynamic_tool\` to invoke them.`
  const errorMessage = `This question was not shown to the user because ${reason}.${tools && note}`
  return { allowed: false, reason, errorMessage }
}

function objection(payload: unknown, { isSubagentSession, isAutonomousTurn }: Asker): string | undefined {
  if (isSubagentSession) return 'interactive `question` calls are disallowed inside background subagent sessions'
  if (isAutonomousTurn) return 'interactive `question` calls cannot interrupt an autonomous background wakeup turn'
  const record = recordOf(payload)
  if (!record) return 'the `question` payload must be an object containing a non-empty `questions` array'
  const { questions } = record
  if (!Array.isArray(questions) || questions.length === 0) return '`questions` is empty or missing'
  return questions.map(objectionToQuestion).find(Boolean)
}

function objectionToQuestion(entry: unknown): string | undefined {
  const question = recordOf(entry)
  if (!question) return 'each entry in `questions` must be a structured question object'
  const text = trimmedTextOf(question.question) ?? ''
  // Japanese asks in five characters and one word what takes English four words.
  const isEnglish = /^[\0-\x7F]+$/.test(text)
  if (!text || (isEnglish && text.length < shortestQuestion) || placeholderQuestion.test(text)) {
    return 'the question text is empty, too short, or a generic placeholder'
  }
  if (isAboutHarness(text)) {
    return 'the question asks about internal or offloaded harness tools rather than user product intent'
  }

  const options = listOf(question.options, readOption)
  const labels = options.map(({ label }) => label.toLowerCase())
  if (new Set(labels).size < 2) return 'each question must provide at least 2 distinct non-empty options'
  if (labels.some((label) => placeholderLabel.test(label))) return 'one or more option labels are generic placeholders'
  if (options.some((option) => isAboutHarness(option.text))) {
    return 'question options reference internal tool invocation mechanics rather than user choices'
  }
  const isWhole = !isEnglish || (text.includes('?') && text.split(/\s+/).length >= wholeQuestion)
  if (!isWhole && labels.length === 2 && labels.every((label) => trivialLabels.includes(label))) {
    return 'options use a trivial Continue/Skip/Yes/No pair instead of concrete product choices'
  }
}

function readOption(option: unknown): { readonly label: string; readonly text: string } | undefined {
  const label = trimmedTextOf(option) ?? trimmedTextOf(recordOf(option)?.label)
  const description = trimmedTextOf(recordOf(option)?.description) ?? ''
  return label === undefined ? undefined : { label, text: `${label} ${description}` }
}

const isAboutHarness = (text: string) => harnessTools.some((pattern) => pattern.test(text))
