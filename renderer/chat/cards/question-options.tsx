/*
 * Draws a single-choice question as a radio group and reports each choice through send, keeping
 * none itself: what is checked comes from answers. A digit key becomes a focus and a click on the
 * matching radio, so keyboard and mouse end in the same onChange. Where the field allows an answer
 * of one's own, a last radio is added, and while that one is chosen a text input stands below the
 * group.
 */
import type { QuestionFieldOption } from '#shared/contracts/questions.ts'
import { Input } from '../../ui/controls/input.tsx'
import { Kbd } from '../../ui/primitives/kbd.tsx'
import { questionFieldLabel } from './question-answers.ts'
import type { QuestionFieldProps } from './question-field.tsx'
import { Msg } from './question-shape.ts'

/** So many options can be chosen with a digit. */
const MOST_DIGITS = 9

interface QuestionOptionsProps extends QuestionFieldProps {
  readonly options: readonly QuestionFieldOption[]
}

/** One answer out of several, or one of the person's own. */
export const QuestionOptions = ({ field, options, answers, disabled, send, ref }: QuestionOptionsProps) => {
  const { key, custom } = field
  const groupLabel = questionFieldLabel(field)
  // While one's own answer is chosen, no listed option is drawn as checked, even if textValues
  // still holds the value of one.
  const isOwn = answers.customMode[key] === true
  return (
    <>
      <div
        class="vx-question-options"
        role="radiogroup"
        aria-label={groupLabel}
        onKeyDown={(event) => {
          // French keyboards have digits behind Shift, and a number pad can have arrows in their place.
          const digit = /^Digit([1-9])$/.exec(event.code)?.[1] ?? event.key
          // "3" gives 2; a key that is no digit from 1 to 9 gives options.length, which the next
          // line turns away. With four options, 5 gives 4 and does nothing either, so the radio
          // for one's own answer has no digit. The text input lies outside this group, so digits
          // typed there pick nothing.
          const place = /^[1-9]$/.test(digit) ? Number(digit) - 1 : options.length
          if (place >= options.length || disabled || event.defaultPrevented) return
          event.preventDefault()
          // The radios stand in the order of options, so the place in the list is also the place
          // among the inputs.
          const choice = event.currentTarget.querySelectorAll('input')[place]
          choice?.focus() // arrow keys go on from there
          choice?.click()
        }}
      >
        {options.map(({ value, label, description }, index) => (
          <label key={value} class="vx-question-option" data-testid={`question-field-option-${key}-${value}`}>
            <input
              type="radio"
              name={key}
              checked={!isOwn && answers.textValues[key] === value}
              disabled={disabled}
              onChange={() => send(Msg.PickedOption({ key, value }))}
            />
            <span class="vx-question-option-text">
              <span>{label}</span>
              {description && <small>{description}</small>}
            </span>
            {index < MOST_DIGITS && <Kbd>{index + 1}</Kbd>}
          </label>
        ))}
        {custom && (
          <label class="vx-question-option" data-testid={`question-field-option-${key}-other`}>
            <input
              type="radio"
              name={key}
              checked={isOwn}
              disabled={disabled}
              onChange={() => send(Msg.SelectedCustomOption({ key }))}
            />
            <span class="vx-question-option-text">
              <span>Other</span>
            </span>
          </label>
        )}
      </div>
      {custom && isOwn && (
        <Input
          size="sm"
          name={`${key}-custom`}
          value={answers.customText[key] ?? ''}
          placeholder={field.placeholder ?? 'Type your answer…'}
          ariaLabel={`${groupLabel} custom answer`}
          disabled={disabled}
          testId={`question-field-custom-${key}`}
          attrs={{ ref: ref(`${key}-custom`) }}
          onInput={(value) => send(Msg.UpdatedCustomText({ key, value }))}
        />
      )}
    </>
  )
}
