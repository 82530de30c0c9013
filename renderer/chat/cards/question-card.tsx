/*
 * Runs the form in which a person answers an agent's questions. Inputs send messages, `update`
 * writes them into the answers, and the view draws the fields that those answers call for. A
 * submit is checked first: a fault is shown on the card, while good answers leave as a `Submitted`
 * event with JSON. Sending them is up to whoever receives the event, and `submitting`, `disabled`
 * and `error` come back as props.
 */
import { component, focus, once, set } from '#platform/page/index.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { Card } from '../../ui/primitives/card.tsx'
import { checkAnswers, initialAnswers, type QuestionAnswers, visibleQuestionFields } from './question-answers.ts'
import { QuestionFieldView } from './question-field.tsx'
import { Event, Msg, type QuestionCardShape } from './question-shape.ts'
import { RequestError } from './request-error.tsx'
import { RequestHeader } from './request-header.tsx'
import './cards.css'

type Model = QuestionCardShape['model']

/** What an agent wants to know before it goes on. */
export const QuestionCard = component<QuestionCardShape>('QuestionCard', {
  // `collapsed` is what is drawn; `waitsBehind` remembers that the card was folded because others
  // came first, and not by the person.
  init: ({ behind = false, fields }) => ({
    answers: initialAnswers(fields),
    collapsed: behind,
    waitsBehind: behind,
    validationError: null,
  }),
  // Active from the moment `behind` is gone while the card still waits. `CameFirst` clears
  // `waitsBehind`, which ends the subscription.
  subscriptions: ({ waitsBehind }, { behind }) => [
    waitsBehind && !behind && once('QuestionCard/CameFirst', Msg.CameFirst()),
  ],
  // What is half written is still there after a look at another chat.
  keep: { as: ({ questionId }) => questionId, restore: (model) => model },
  update: {
    UpdatedTextField: (model, { key, value }) => answer(model, 'textValues', key, value),
    // Picking an option leaves the own text in place, so it is still there if the person goes back
    // to it.
    PickedOption: (model, { key, value }) => answer(answer(model, 'textValues', key, value), 'customMode', key, false),
    // The focus follows, so that the person can type at once.
    SelectedCustomOption: (model, { key }) => [answer(model, 'customMode', key, true), focus(`${key}-custom`)],
    // Typing an own answer also chooses it. For a multiselect that switch has no effect, as its
    // answer is made without `customMode`.
    UpdatedCustomText: (model, { key, value }) =>
      answer(answer(model, 'customMode', key, true), 'customText', key, value),
    ToggledBooleanField: (model, { key, checked }) => answer(model, 'boolValues', key, checked),
    ToggledMultiOption: (model, { key, value, checked }) => {
      // The value is taken out before it may be added, so ticking it twice leaves one entry. The
      // one ticked last stands last: ['s', 'm'] with 's' ticked again gives ['m', 's'].
      const others = (model.answers.multiValues[key] ?? []).filter((chosen) => chosen !== value)
      return answer(model, 'multiValues', key, checked ? [...others, value] : others)
    },
    // Ends the waiting too; otherwise a card that the person has folded again would spring open
    // when its turn comes.
    ToggledCollapsed: (model) => set(model, { collapsed: !model.collapsed, waitsBehind: false }),
    CameFirst: (model) => set(model, { collapsed: false, waitsBehind: false }),
    ClickedSubmit: (model, _, props) => {
      // While an answer is under way, another submit changes nothing and sends no second event.
      if (isLocked(props)) return model
      const checked = checkAnswers(props.fields, model.answers)
      // The answers stay as they are and no event goes out, so the person can mend the one that is
      // named.
      if ('error' in checked) return set(model, { validationError: checked.error })
      const { questionId, sessionId } = props
      const answerJson = JSON.stringify(checked.answers)
      return [set(model, { validationError: null }), Event.Submitted({ questionId, sessionId, answerJson })]
    },
    // Needs no valid answers and sends none, but is held back by the same lock as submitting.
    ClickedCancel: (model, _, props) => {
      const { questionId, sessionId } = props
      return isLocked(props)
        ? model
        : [set(model, { validationError: null }), Event.Cancelled({ questionId, sessionId })]
    },
  },
  view: ({ model, props, send, ref }) => {
    const { submitting = false } = props
    const title = props.title.trim() || 'Question'
    // A fault found on the card comes before an error from outside; the latter shows again once
    // `answer` has cleared the fault.
    const error = model.validationError ?? props.error
    const disabled = isLocked(props)
    // Folding removes the form from the page, yet loses nothing, since the inputs take their
    // values from the model. The visible fields are worked out on each drawing, so a question
    // appears or goes as soon as an earlier answer changes.
    return (
      <Card
        className="vx-request"
        testId={props.testId ?? 'question-card'}
        attrs={{ 'aria-label': title, 'data-question-id': props.questionId }}
      >
        <RequestHeader title={title} collapsed={model.collapsed} onToggle={() => send(Msg.ToggledCollapsed())} />
        {!model.collapsed && (
          <form
            class="vx-request-form"
            noValidate // the card tells what is wrong
            onSubmit={(event) => {
              // Without this the browser would submit the form itself and load a page.
              event.preventDefault()
              send(Msg.ClickedSubmit())
            }}
          >
            <div class="vx-request-body">
              {visibleQuestionFields(props.fields, model.answers).map((field) => (
                <QuestionFieldView
                  key={field.key}
                  field={field}
                  disabled={disabled}
                  send={send}
                  ref={ref}
                  answers={model.answers}
                />
              ))}
            </div>
            <div class="vx-request-actions">
              <Button
                color="secondary"
                variant="ghost"
                size="sm"
                disabled={disabled}
                testId="question-card-cancel"
                onClick={() => send(Msg.ClickedCancel())}
              >
                Cancel
              </Button>
              {error && <RequestError error={error} />}
              <Button type="submit" size="sm" disabled={disabled} loading={submitting} testId="question-card-submit">
                {submitting ? 'Submitting…' : 'Submit'}
              </Button>
            </div>
          </form>
        )}
      </Card>
    )
  },
})

const isLocked = ({ disabled = false, submitting = false }: QuestionCardShape['props']) => disabled || submitting

/** A new answer also takes away what was wrong with the old one. */
function answer<Kind extends keyof QuestionAnswers>(
  model: Model,
  kind: Kind,
  key: string,
  value: QuestionAnswers[Kind][string],
): Model {
  // Copies the answers and the one record that changes, leaving the old model untouched. `Kind`
  // ties the value to its record, so a boolean can't end up among the texts.
  const answers = { ...model.answers, [kind]: { ...model.answers[kind], [key]: value } }
  return set(model, { answers, validationError: null })
}
