/*
 * Shows a server's request as a card in one of three modes, form, url or oauth, and turns the
 * person's answer into an Accepted, Declined or Cancelled event. Input travels as messages into
 * update, which keeps it in the model; on accepting, contentOf turns the model into the content
 * that goes out as JSON. The caller owns the outcome and hands it back through the props
 * submitting, error and resolvedState. isLocked reads these props to stop further answers, and
 * once resolvedState is set just a receipt is drawn.
 */
import { component, set } from '#platform/page/index.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { Card } from '../../ui/primitives/card.tsx'
import { FoldButton } from './fold-button.tsx'
import { ElicitationBody } from './mcp-elicitation-body.tsx'
import { Event, type McpElicitationCardShape, Msg } from './mcp-elicitation-shape.ts'
import { checkValues, initialValues } from './mcp-elicitation-values.ts'
import { safeExternalUrl } from './question-answers.ts'
import { RequestError } from './request-error.tsx'
import './cards.css'
import './mcp-elicitation.css'

type Props = McpElicitationCardShape['props']
type Model = McpElicitationCardShape['model']

/** What an MCP server asks of the person before its tool goes on. Folds into one line once that is settled. */
export const McpElicitationCard = component<McpElicitationCardShape>('McpElicitationCard', {
  init: ({ fields = [] }) => ({
    ...initialValues(fields),
    callbackUrl: '',
    collapsed: false,
    validationError: null,
  }),
  update: {
    UpdatedTextField: setValue,
    PickedEnumOption: setValue,
    // Flags are kept apart from the texts because checkValues looks for boolean fields in
    // boolValues. An edit also drops the validation error, which may no longer hold.
    ToggledBooleanField: (model, { name, checked }) =>
      set(model, { boolValues: { ...model.boolValues, [name]: checked }, validationError: null }),
    UpdatedCallbackUrl: (model, { value }) => set(model, { callbackUrl: value, validationError: null }),
    // Folding touches nothing but this flag, so typed values and a validation error are still
    // there on unfolding.
    ToggledCollapsed: (model) => set(model, { collapsed: !model.collapsed }),
    // A failed check stays inside the card as validationError and sends no event. On success the
    // new model and the event are returned as a pair.
    ClickedAccept: (model, _, props) => {
      // Returning the same model without an event keeps a late submit from answering again while
      // an answer is under way or after the request is settled.
      if (isLocked(props)) return model
      const checked = contentOf(model, props)
      if ('error' in checked) return set(model, { validationError: checked.error })
      const { requestKey } = props
      const contentJson = JSON.stringify(checked.content)
      return [set(model, { validationError: null }), Event.Accepted({ requestKey, contentJson })]
    },
    // Declining and cancelling skip contentOf, so a half-filled form can't hold them back.
    ClickedDecline: (model, _, props) =>
      isLocked(props)
        ? model
        : [set(model, { validationError: null }), Event.Declined({ requestKey: props.requestKey })],
    ClickedCancel: (model, _, props) =>
      isLocked(props)
        ? model
        : [set(model, { validationError: null }), Event.Cancelled({ requestKey: props.requestKey })],
  },
  view: ({ model, props, send }) => {
    const { mode, message, serverName, resolvedState, testId = 'mcp-elicitation-card' } = props
    const heading = headingOf(props)
    // This comes before any use of collapsed, so a settled request shows its receipt whether or
    // not the card was folded.
    if (resolvedState) return <Receipt state={resolvedState} heading={heading} testId={testId} />
    const { collapsed } = model
    // The card's own check goes before the error from the props. Editing clears just the first, so
    // an error still passed in shows again.
    const error = model.validationError ?? props.error
    const toggle = () => send(Msg.ToggledCollapsed())
    return (
      <Card className="vx-request" testId={testId} attrs={{ 'aria-label': heading, 'data-mode': mode }}>
        <div class="vx-request-header">
          <button
            type="button"
            class="vx-elicitation-toggle"
            aria-expanded={!collapsed}
            data-testid="mcp-elicit-toggle"
            onClick={toggle}
          >
            <Icon name={modeIcons[mode]} />
            <strong>{heading}</strong>
            {serverName && !heading.includes(serverName) && <span>· {serverName}</span>}
            {collapsed && <span>— {message}</span>}
          </button>
          <FoldButton what="prompt" collapsed={collapsed} onToggle={toggle} />
        </div>
        {!collapsed && (
          <form
            class="vx-request-form"
            noValidate // the card tells what is wrong
            onSubmit={(event) => {
              // Without this the browser would submit the form itself and load a page. Listening
              // on the form rather than on the button lets Enter take the same path as a click.
              event.preventDefault()
              send(Msg.ClickedAccept())
            }}
          >
            <div class="vx-request-body">
              <p>{message}</p>
              <ElicitationBody model={model} props={props} disabled={isLocked(props)} send={send} />
            </div>
            <Actions
              props={props}
              error={error}
              acceptLabel={acceptLabel(model, props)}
              onCancel={() => send(Msg.ClickedCancel())}
              onDecline={() => send(Msg.ClickedDecline())}
            />
          </form>
        )}
      </Card>
    )
  },
})

/**
 * Used twice over: update ignores answers by it, and the view disables its controls by it. Any
 * resolvedState locks, a declined one as much as an accepted one.
 */
const isLocked = ({ disabled = false, submitting = false, resolvedState }: Props) =>
  disabled || submitting || resolvedState !== undefined

/**
 * Serves typed text and picked options alike, since both stay strings in the model; numbers are
 * parsed no earlier than checkValues.
 */
function setValue(model: Model, { name, value }: { name: string; value: string }): Model {
  return set(model, { values: { ...model.values, [name]: value }, validationError: null })
}

/**
 * Only form mode can yield an error. The other two modes yield content whatever the model holds.
 */
function contentOf(model: Model, { mode, fields = [] }: Props) {
  const callbackUrl = model.callbackUrl.trim()
  if (mode === 'form') return checkValues(fields, model)
  // A pasted login address is sent trimmed as callbackUrl. If it is blank, or the mode is url, the
  // content is an empty object and contentJson becomes "{}".
  return { content: mode === 'oauth' && callbackUrl ? { callbackUrl } : {} }
}

/**
 * A title in the request wins over the wording by mode. An oauth request with neither title nor
 * server name reads "Log in to MCP server". The view searches this heading for the server name so
 * as not to show it twice.
 */
function headingOf({ title, mode, serverName = 'MCP server' }: Props): string {
  if (title) return title
  if (mode === 'oauth') return `Log in to ${serverName}`
  return mode === 'url' ? 'External Authorization Required' : 'Additional Input Required'
}

const modeIcons: Readonly<Record<Props['mode'], IconName>> = { oauth: 'lock', url: 'external-link', form: 'filter' }

/**
 * Trims as contentOf does, so "Finish login" appears just when an address will be sent; a field of
 * spaces still reads "Continue".
 */
function acceptLabel({ callbackUrl }: Model, { mode }: Props): string {
  if (mode === 'form') return 'Submit'
  return mode === 'oauth' && callbackUrl.trim() ? 'Finish login' : 'Continue'
}

interface ActionsProps {
  readonly props: Props
  readonly error: string | undefined
  readonly acceptLabel: string
  readonly onCancel: () => void
  readonly onDecline: () => void
}

/**
 * isBlocked disables the submit button alone, so a request with an unusable address can still be
 * cancelled or declined. In form mode the address plays no part. A disabled submit button also
 * keeps Enter from submitting the form.
 */
const Actions = ({ props, error, acceptLabel, onCancel, onDecline }: ActionsProps) => {
  const { mode, url, submitting } = props
  const disabled = isLocked(props)
  // A sign-in may go without an address, a visit may not.
  const isBlocked = (mode === 'url' || (mode === 'oauth' && Boolean(url))) && !safeExternalUrl(url)
  // Decline names its variant after this spread, so its outline replaces the ghost set here.
  const quiet = { color: 'secondary', variant: 'ghost', size: 'sm', disabled } as const
  return (
    <div class="vx-request-actions">
      <Button {...quiet} testId="mcp-elicit-cancel" onClick={onCancel}>
        Cancel
      </Button>
      <Button {...quiet} variant="outline" testId="mcp-elicit-decline" onClick={onDecline}>
        Decline
      </Button>
      {error && <RequestError error={error} />}
      <Button type="submit" size="sm" disabled={disabled || isBlocked} loading={submitting} testId="mcp-elicit-accept">
        {acceptLabel}
      </Button>
    </div>
  )
}

/**
 * The view passes resolvedState on as a key of this table, so a new way to end needs a label here
 * before the types agree.
 */
const outcomes = {
  signed_in: 'Logged in',
  accepted: 'Submitted',
  declined: 'Declined',
  cancelled: 'Cancelled',
} as const

interface ReceiptProps {
  readonly state: keyof typeof outcomes
  readonly heading: string
  readonly testId: string
}

/**
 * Gets no send, so nothing in it can be folded or answered again.
 */
const Receipt = ({ state, heading, testId }: ReceiptProps) => (
  <Card className="vx-request" testId={testId} attrs={{ 'data-resolved': state }}>
    <div class="vx-request-header">
      <Icon name={state === 'signed_in' || state === 'accepted' ? 'check-circle' : 'x'} />
      <span class="vx-request-title">{heading}</span>
      <span data-testid="mcp-elicit-resolved">{outcomes[state]}</span>
    </div>
  </Card>
)
