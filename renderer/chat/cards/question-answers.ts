/*
 * Turns what is filled into a question form into answers that can be sent, or into one message
 * about what is wrong. `initialAnswers` makes the first state from the defaults; from then on the
 * functions read that state and return new values without changing it. `checkAnswers` walks the
 * fields that `visibleQuestionFields` lets through, looks for a fault in each and then takes its
 * answer. The order of the fields matters, as a condition sees just the answers before it.
 */
import type { QuestionField, QuestionFieldCondition } from '#shared/contracts/questions.ts'
import { collapseMarkdown } from '../../base/one-line.ts'

/** What a person has filled in so far, by the key of the field. */
export interface QuestionAnswers {
  /**
   * Raw text of string and number fields, and also the value of an option picked in a string
   * field.
   */
  readonly textValues: Readonly<Record<string, string>>
  /** The answer beside the options is chosen. */
  readonly customMode: Readonly<Record<string, boolean>>
  /**
   * The person's own words: in place of an option for a string field, in addition to the ticked
   * ones for a multiselect.
   */
  readonly customText: Readonly<Record<string, string>>
  readonly boolValues: Readonly<Record<string, boolean>>
  /**
   * The ticked options, without the person's own entry, which `questionFieldAnswer` adds.
   */
  readonly multiValues: Readonly<Record<string, readonly string[]>>
}

export type QuestionAnswer = string | number | boolean | readonly string[]

/** The form as it opens. */
export function initialAnswers(fields: readonly QuestionField[]): QuestionAnswers {
  // The published type is readonly, so the records are typed as writable while they are filled.
  const answers = { textValues: {}, customMode: {}, customText: {}, boolValues: {}, multiValues: {} } as {
    [Kind in keyof QuestionAnswers]: Record<string, QuestionAnswers[Kind][string]>
  }
  for (const { key, type, custom, options, ...field } of fields) {
    const { defaultArray = [], defaultBoolean = false, defaultNumber, defaultString = '' } = field
    if (type === 'boolean') answers.boolValues[key] = defaultBoolean
    else if (type === 'external') answers.boolValues[key] = false
    else if (type === 'multiselect') answers.multiValues[key] = defaultArray
    else if (type !== 'string') answers.textValues[key] = Number.isFinite(defaultNumber) ? String(defaultNumber) : ''
    else if (defaultString && custom && options && !options.some(({ value }) => value === defaultString)) {
      // A default that isn't among the options opens as the person's own answer, if one is
      // allowed: with the option 's' and the default 'huge', the custom choice is on and holds
      // 'huge'. Otherwise the default goes to `textValues`, listed or not.
      answers.customMode[key] = true
      answers.customText[key] = defaultString
    } else answers.textValues[key] = defaultString
  }
  return answers
}

/** Those that are shown, given what was answered before them. */
export function visibleQuestionFields(
  fields: readonly QuestionField[],
  answers: QuestionAnswers,
): readonly QuestionField[] {
  // Filled while the filter runs, in the order of the fields. A condition on a later field finds
  // nothing here and so fails.
  const given = new Map<string, QuestionAnswer | undefined>()
  return fields.filter((field) => {
    const { key, hidden, when = [] } = field
    if (hidden) {
      // The default of a hidden field counts for the conditions of later ones. `??` lets false and
      // 0 through as real values.
      given.set(key, field.defaultBoolean ?? field.defaultNumber ?? field.defaultString ?? field.defaultArray)
      return false
    }
    // Leaves before the answer is recorded, so fields that depend on this one disappear too. What
    // was typed into it stays in the state but counts for nothing.
    if (!when.every((condition) => holds(condition, given.get(condition.key)))) return false
    given.set(key, questionFieldAnswer(field, answers))
    return true
  })
}

/** What the person has answered; nothing for a field that they left empty. */
export function questionFieldAnswer(field: QuestionField, answers: QuestionAnswers): QuestionAnswer | undefined {
  const { key, type, custom } = field
  // A box that was not touched is an answer as well: false, not undefined.
  if (type === 'boolean' || type === 'external') return answers.boolValues[key] === true
  if (type === 'multiselect') {
    const chosen = answers.multiValues[key] ?? []
    const own = custom ? (answers.customText[key]?.trim() ?? '') : ''
    // An own entry equal to a ticked value isn't added twice: ['s'] with 's' stays ['s'], with
    // 'xl' it becomes ['s', 'xl'].
    const all = own && !chosen.includes(own) ? [...chosen, own] : chosen
    return all.length > 0 ? all : undefined
  }
  const text = typedText(field, answers)
  if (type === 'string') return text || undefined
  // The text is tested first because `Number('')` is 0, which would make an empty field an answer.
  // '2.5' gives 2.5; text that is no number gives undefined.
  return text && Number.isFinite(Number(text)) ? Number(text) : undefined
}

/** The answers as a record, or what is wrong with the first one that won't do. */
export function checkAnswers(
  fields: readonly QuestionField[],
  answers: QuestionAnswers,
): { readonly answers: Readonly<Record<string, QuestionAnswer>> } | { readonly error: string } {
  const given: Record<string, QuestionAnswer> = {}
  for (const field of visibleQuestionFields(fields, answers)) {
    // The fault must be looked for before the answer is taken: 'abc' in an optional number field
    // has no answer, and would be dropped without a word.
    const error = findFault(field, answers)
    if (error) return { error }
    const answer = questionFieldAnswer(field, answers)
    // Compared with undefined so that false and 0 are kept.
    if (answer !== undefined) given[field.key] = answer
  }
  return { answers: given }
}

/** What is asked, as Markdown. */
export const questionOf = ({ title, description, key }: QuestionField): string => title ?? description ?? key

/** The same where it can't be drawn. */
export const questionFieldLabel = (field: QuestionField): string => collapseMarkdown(questionOf(field))

/** The address of a step that is done elsewhere, if one may be led there. */
export function safeExternalUrl(url: string | undefined): string | null {
  // `URL.parse` gives null where the constructor would throw, so a missing or malformed address
  // ends as null. Plain HTTP is let through for the machine itself; `hostname` keeps the brackets
  // of an IPv6 address, hence those in the list.
  const parsed = URL.parse(url ?? '')
  const isSafe =
    parsed?.protocol === 'https:' ||
    (parsed?.protocol === 'http:' && ['127.0.0.1', 'localhost', '[::1]'].includes(parsed.hostname))
  return parsed && isSafe ? parsed.href : null
}

/** An empty answer meets no condition. */
function holds({ op, value }: QuestionFieldCondition, answer: QuestionAnswer | undefined): boolean {
  if (answer === undefined || answer === '') return false
  // Strict comparison, so the type counts: 3 meets 'eq' 3 but not 'eq' '3'. For 'neq' the right
  // side is false, and the condition holds when the values differ.
  if (typeof answer !== 'object') return (answer === value) === (op === 'eq')
  // For a list, 'eq' means that it contains the value and 'neq' that it doesn't. Its entries are
  // strings, so the value is made one first.
  return answer.length > 0 && answer.includes(String(value)) === (op === 'eq')
}

function typedText({ key, custom, options }: QuestionField, { customMode, customText, textValues }: QuestionAnswers) {
  // The custom choice counts just where there are options and an own answer is allowed; else the
  // plain text is read.
  const isOwn = options !== undefined && custom === true && customMode[key] === true
  return (isOwn ? customText[key] : textValues[key])?.trim() ?? ''
}

/**
 * Numbers are judged by their typed text and not by the answer, since an invalid one has already
 * become undefined there. A boolean has no fault even when required, as false is an answer.
 */
function findFault(field: QuestionField, answers: QuestionAnswers): string | undefined {
  const label = questionFieldLabel(field)
  const answer = questionFieldAnswer(field, answers)
  switch (field.type) {
    case 'boolean':
      return
    case 'external':
      return answer === true ? undefined : `Confirm completion for "${label}" before continuing.`
    case 'multiselect':
      return findListFault(field, label, Array.isArray(answer) ? answer.length : 0)
    case 'string':
      return findTextFault(field, label, typedText(field, answers))
    default:
      return findNumberFault(field, label, typedText(field, answers))
  }
}

function findListFault({ required, minItems, maxItems }: QuestionField, label: string, count: number) {
  const options = (limit: number) => (limit === 1 ? '1 option' : `${limit} options`)
  // An optional list may stay empty whatever `minItems` says; the limits apply once something is
  // chosen.
  if (count === 0) return required ? `Select at least one option for "${label}".` : undefined
  if (minItems !== undefined && count < minItems) return `Select at least ${options(minItems)} for "${label}".`
  if (maxItems !== undefined && count > maxItems) return `Select at most ${options(maxItems)} for "${label}".`
}

function findNumberFault({ type, required, minimum, maximum }: QuestionField, label: string, text: string) {
  // Empty text is dealt with first, because it would convert to 0 and pass as a valid number.
  if (!text) return required ? `${label} is required.` : undefined
  const number = Number(text)
  const isValid = type === 'integer' ? Number.isInteger(number) : Number.isFinite(number)
  if (!isValid) return `${label} must be a valid ${type}.`
  if (minimum !== undefined && number < minimum) return `${label} must be at least ${minimum}.`
  if (maximum !== undefined && number > maximum) return `${label} must be at most ${maximum}.`
}

function findTextFault(field: QuestionField, label: string, text: string) {
  const { custom, maxLength, minLength, options, pattern, required } = field
  if (!text) {
    if (!required) return
    return options ? `Choose an option for "${label}".` : `${label} is required.`
  }
  // Without `custom`, the text must be the value of an option, not its label.
  if (options && !custom && !options.some(({ value }) => value === text)) {
    return `Select one of the listed options for "${label}".`
  }
  // Lengths are those of the trimmed text in UTF-16 units, so many emoji count as two or more.
  if (minLength !== undefined && text.length < minLength) return `${label} must be at least ${minLength} characters.`
  if (maxLength !== undefined && text.length > maxLength) return `${label} must be at most ${maxLength} characters.`
  if (pattern && !matches(pattern, text)) return `${label} does not match the required format.`
}

/** An agent may write a pattern that is none; then any text will do. */
function matches(pattern: string, text: string): boolean {
  try {
    // The pattern may match anywhere in the text unless it brings its own anchors: '[a-z]' accepts
    // 'big', '^[a-z]$' doesn't.
    return new RegExp(pattern).test(text)
  } catch {
    return true
  }
}
