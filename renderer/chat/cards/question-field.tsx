/*
 * Draws a single field of the question form with the control that fits its type. The controls keep
 * no values here: they show what is in `answers` and send a message for each change, which returns
 * as new props. `Labelled` puts question and note above most controls, while a yes-or-no field has
 * its question as the label of its box. Names for assistive technology use the plain label, as
 * Markdown can't be drawn there.
 */
import type { ComponentChildren } from 'preact'
import type { Here } from '#platform/page/index.ts'
import type { QuestionField } from '#shared/contracts/questions.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { CheckboxControl } from '../../ui/controls/checkbox-control.tsx'
import { Input } from '../../ui/controls/input.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { LinkButton } from '../../ui/primitives/link-button.tsx'
import { MarkdownMessage } from '../transcript/markdown/markdown-message.tsx'
import { type QuestionAnswers, questionFieldLabel, questionOf, safeExternalUrl } from './question-answers.ts'
import { QuestionOptions } from './question-options.tsx'
import { Msg, type QuestionCardShape } from './question-shape.ts'

export interface QuestionFieldProps extends Pick<Here<QuestionCardShape>, 'send' | 'ref'> {
  readonly field: QuestionField
  readonly answers: QuestionAnswers
  readonly disabled: boolean
}

/** One field of a question, as its type asks for it. */
export const QuestionFieldView = (props: QuestionFieldProps) => {
  // Options make a choice of string fields alone; a number field that has them still gets a typed
  // input. A list of options that is empty also counts as having options.
  const { type, options } = props.field
  if (type === 'boolean') return <BooleanField {...props} />
  if (type === 'external') return <ExternalField {...props} />
  if (type === 'multiselect') return <MultiselectField {...props} />
  if (type === 'string' && options) {
    return (
      <Labelled field={props.field}>
        <QuestionOptions {...props} options={options} />
      </Labelled>
    )
  }
  return <TypedField {...props} />
}

/**
 * The checkbox brings its own label, so this field does without `Labelled` and has to add the star
 * of a required answer itself. The non-breaking space keeps the star on the line of the last word.
 */
const BooleanField = ({ field, answers, disabled, send }: QuestionFieldProps) => (
  <div class="vx-question-field">
    <CheckboxControl
      label={field.required ? `${questionOf(field)}\u00a0*` : questionOf(field)}
      description={noteOf(field) || undefined}
      checked={answers.boolValues[field.key] === true}
      disabled={disabled}
      testId={`question-field-bool-${field.key}`}
      onCheckedChange={(checked) => send(Msg.ToggledBooleanField({ key: field.key, checked }))}
    />
    <Description field={field} />
  </div>
)

/** A step that the person does elsewhere. */
const ExternalField = ({ field, answers, disabled, send }: QuestionFieldProps) => {
  const { key } = field
  // Null when the address may not be opened. Then a warning takes the place of the link and the
  // box is disabled, so the step can't be confirmed.
  const url = safeExternalUrl(field.url)
  // The star is switched off because `required` makes no difference here: `checkAnswers` demands
  // the confirmation either way.
  return (
    <Labelled field={{ ...field, required: false }}>
      {url ? (
        <LinkButton
          href={url}
          external
          color="secondary"
          variant="outline"
          size="sm"
          testId={`question-field-external-link-${key}`}
        >
          <Icon name="external-link" />
          Open link
        </LinkButton>
      ) : (
        <Alert color="danger" description="Blocked unsafe non-HTTPS external link." />
      )}
      <CheckboxControl
        label="I completed this step"
        checked={answers.boolValues[key] === true}
        disabled={disabled || !url}
        testId={`question-field-external-confirm-${key}`}
        onCheckedChange={(checked) => send(Msg.ToggledBooleanField({ key, checked }))}
      />
    </Labelled>
  )
}

const MultiselectField = ({ field, answers, disabled, send }: QuestionFieldProps) => {
  // The placeholder belongs to the input for an own answer, as the boxes have no use for one.
  const { key, custom, options = [], placeholder = 'Other (optional)…' } = field
  // The ticked values and the own text go out in separate messages and are joined when the answer
  // is read. An own text therefore counts without a box to tick. The group carries the question as
  // its name, so that the boxes are announced together with it.
  return (
    <Labelled field={field}>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a frame of its own */}
      <div class="contents" role="group" aria-label={questionFieldLabel(field)}>
        {options.map(({ value, label, description }) => (
          <div key={value}>
            <CheckboxControl
              label={label}
              description={description}
              checked={answers.multiValues[key]?.includes(value) === true}
              disabled={disabled}
              testId={`question-field-multi-${key}-${value}`}
              onCheckedChange={(checked) => send(Msg.ToggledMultiOption({ key, value, checked }))}
            />
            {description && <p class="vx-question-note">{description}</p>}
          </div>
        ))}
        {custom && (
          <Input
            size="sm"
            name={`${key}-custom`}
            value={answers.customText[key] ?? ''}
            placeholder={placeholder}
            ariaLabel={`${questionFieldLabel(field)} custom answer`}
            disabled={disabled}
            testId={`question-field-custom-${key}`}
            onInput={(value) => send(Msg.UpdatedCustomText({ key, value }))}
          />
        )}
      </div>
    </Labelled>
  )
}

const TypedField = ({ field, answers, disabled, send }: QuestionFieldProps) => {
  const { key } = field
  const label = questionFieldLabel(field)
  // The placeholder is the field's own, else its note, else "Enter" with the label, as in "Enter
  // Size". `||` is needed for the second step, because `noteOf` gives an empty string and not
  // undefined when there is no note.
  return (
    <Labelled field={field}>
      <Input
        size="sm"
        name={key}
        value={answers.textValues[key] ?? ''}
        placeholder={field.placeholder ?? (noteOf(field) || `Enter ${label}`)}
        ariaLabel={label}
        disabled={disabled}
        testId={`question-field-input-${key}`}
        attrs={{ type: inputType(field) as 'text' }} // for the compiler, each type is another element
        onInput={(value) => send(Msg.UpdatedTextField({ key, value }))}
      />
    </Labelled>
  )
}

function inputType({ type, format = '' }: QuestionField) {
  // 'integer' gets the same input as 'number'; that it has no fraction is checked on submit.
  if (type !== 'string') return 'number'
  // Formats without an entry, and a missing one, fall back to plain text. The result just picks
  // the kind of input: `checkAnswers` doesn't look at the format.
  return ({ email: 'email', uri: 'url', date: 'date' } as const)[format] ?? 'text'
}

/**
 * The class for a required field sits on the drawn Markdown and not on the wrapper, so the
 * stylesheet can set the star behind the last words of the question.
 */
const Labelled = ({ field, children }: { field: QuestionField; children: ComponentChildren }) => (
  <div class="vx-question-field">
    <MarkdownMessage
      className={field.required ? 'vx-question-label vx-question-required' : 'vx-question-label'}
      content={questionOf(field)}
    />
    <Description field={field} />
    {children}
  </div>
)

const Description = ({ field }: { field: QuestionField }) => {
  // Empty when there is no title, because `questionOf` has then used the description as the
  // question, and also when both say the same: 'Size' with ' Size ' gives no note.
  const note = noteOf(field)
  return note ? <MarkdownMessage className="vx-question-note" content={note} /> : null
}

/** Only what the label doesn't say already. */
const noteOf = ({ title, description = '' }: QuestionField) =>
  title && description.trim() !== title.trim() ? description.trim() : ''
