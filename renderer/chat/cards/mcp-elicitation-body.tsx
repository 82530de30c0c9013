/*
 * Draws the part of an elicitation card that a person acts on: a form, a consent page to open, or
 * a login with an optional callback address. `ElicitationBody` picks by `mode`, and for a form
 * each field becomes a checkbox, a row of options or a text input. The values live in the card's
 * model; controls read them from there and report changes through `send`. Submitting isn't done
 * here.
 */
import type { Here } from '#platform/page/index.ts'
import type { ElicitationField } from '#shared/contracts/chat-session.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { CheckboxControl } from '../../ui/controls/checkbox-control.tsx'
import { Input } from '../../ui/controls/input.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { Kbd } from '../../ui/primitives/kbd.tsx'
import { LinkButton } from '../../ui/primitives/link-button.tsx'
import { type McpElicitationCardShape, Msg } from './mcp-elicitation-shape.ts'
import { elicitationFieldLabel } from './mcp-elicitation-values.ts'
import { safeExternalUrl } from './question-answers.ts'

export interface ElicitationBodyProps extends Pick<Here<McpElicitationCardShape>, 'model' | 'props' | 'send'> {
  readonly disabled: boolean
}

/** What the person fills in, or the page that they are asked to visit. */
export const ElicitationBody = ({ model, props, disabled, send }: ElicitationBodyProps) => {
  const { mode, url, scopes = [], fields = [] } = props
  // A form's content is its fields alone; with none given it draws nothing.
  if (mode === 'form') {
    return (
      <>
        {fields.map((field) => (
          <FormField key={field.name} field={field} model={model} disabled={disabled} send={send} />
        ))}
      </>
    )
  }
  if (mode === 'url') {
    return (
      <PageLink
        url={url}
        label="Open consent page"
        blocked="Blocked unsafe non-HTTPS elicitation URL."
        disabled={disabled}
      />
    )
  }
  // Each mode other than "form" and "url" ends here. Without a `url` the link is left out, but a
  // callback address can still be pasted.
  return (
    <>
      <p class="vx-question-note">Approve access in your browser, or paste the callback URL below.</p>
      {url && (
        <PageLink
          url={url}
          label="Open login page"
          blocked="Blocked unsafe non-HTTPS OAuth authorization URL."
          disabled={disabled}
          testIds={{ open: 'mcp-oauth-open-link', copy: 'mcp-oauth-copy-link' }}
        />
      )}
      {scopes.length > 0 && <p class="vx-question-note">Scopes: {scopes.join(' ')}</p>}
      <Input
        type="url"
        size="sm"
        name="callbackUrl"
        value={model.callbackUrl}
        placeholder="Paste callback URL (optional)"
        ariaLabel="Callback URL"
        disabled={disabled}
        testId="mcp-oauth-callback-input"
        onInput={(value) => send(Msg.UpdatedCallbackUrl({ value }))}
      />
    </>
  )
}

interface PageLinkProps {
  readonly url: string | undefined
  readonly label: string
  /** Stands in its place when the address isn't one to lead people to. */
  readonly blocked: string
  readonly disabled: boolean
  /**
   * Left out by the consent page, whose link and copy button then get no test ids.
   */
  readonly testIds?: { readonly open: string; readonly copy: string }
}

const PageLink = ({ url, label, blocked, disabled, testIds }: PageLinkProps) => {
  const safeUrl = safeExternalUrl(url)
  // A refused address is neither linked nor offered for copying; only the text from `blocked`
  // appears.
  if (!safeUrl) return <Alert color="danger" description={blocked} />
  // Opening and copying both use the checked address, so they can't lead to different places.
  return (
    <div class="vx-elicitation-link">
      <LinkButton href={safeUrl} external color="secondary" variant="outline" size="sm" testId={testIds?.open}>
        <Icon name="external-link" />
        {label}
      </LinkButton>
      <CopyButton
        copyValue={safeUrl}
        label="Copy link"
        copiedLabel="Copied link"
        disabled={disabled}
        testId={testIds?.copy}
      />
    </div>
  )
}

interface FormFieldProps extends Pick<ElicitationBodyProps, 'model' | 'disabled' | 'send'> {
  readonly field: ElicitationField
}

const FormField = (props: FormFieldProps) => {
  const { field, model, disabled, send } = props
  const { name, type, description, required, enumValues = [] } = field
  const label = elicitationFieldLabel(field)
  // A checkbox brings its own label, so only the other kinds get a separate one. The star for a
  // required field hangs on a non-breaking space, which keeps it on the line of the last word. A
  // field with `enumValues` gets options whatever its type, unless it is boolean.
  return (
    <div class="vx-question-field">
      {type === 'boolean' ? (
        <CheckboxControl
          key={`chk_${name}`}
          label={label}
          description={description}
          checked={model.boolValues[name] === true}
          disabled={disabled}
          testId={`mcp-elicit-bool-${name}`}
          onCheckedChange={(checked) => send(Msg.ToggledBooleanField({ name, checked }))}
        />
      ) : (
        <>
          <span class="vx-question-label">{required ? `${label}\u00a0*` : label}</span>
          {enumValues.length > 0 ? <EnumOptions {...props} /> : <TextField {...props} />}
        </>
      )}
      {description && <p class="vx-question-note">{description}</p>}
    </div>
  )
}

const TextField = ({ field, model, disabled, send }: FormFieldProps) => {
  const { name, type, description, format } = field
  const label = elicitationFieldLabel(field)
  // Booleans and options were sorted out by `FormField`, so a type other than "string" is taken
  // for a number here. A field not yet touched shows an empty text, which keeps the input bound to
  // the model.
  return (
    <Input
      type={type !== 'string' ? 'number' : format === 'email' ? 'email' : 'text'}
      size="sm"
      name={name}
      value={model.values[name] ?? ''}
      placeholder={description || `Enter ${label}`}
      ariaLabel={label}
      disabled={disabled}
      testId={`mcp-elicit-input-${name}`}
      onInput={(value) => send(Msg.UpdatedTextField({ name, value }))}
    />
  )
}

/** So many options have a digit. */
const MOST_DIGITS = 9

const EnumOptions = ({ field, model, disabled, send }: FormFieldProps) => {
  const { name, enumValues = [], enumLabels = [] } = field
  // With nothing chosen the first option looks pressed, but that is display only: no message is
  // sent until the person picks.
  const chosen = model.values[name] || enumValues[0]
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a frame of its own
    <div
      class="vx-question-options"
      role="group"
      aria-label={elicitationFieldLabel(field)}
      onKeyDown={(event) => {
        // Key "3" picks the option at index 2. With three options "5" finds nothing and "0" never
        // matches, so both keys keep their usual effect.
        const value = /^[1-9]$/.test(event.key) ? enumValues[Number(event.key) - 1] : undefined
        // A key that another handler has already dealt with is left alone.
        if (value === undefined || disabled || event.defaultPrevented) return
        // Marks the key as used, so that handlers further up that check the same flag don't act on
        // it again.
        event.preventDefault()
        send(Msg.PickedEnumOption({ name, value }))
      }}
    >
      {enumValues.map((value, index) => (
        <button
          key={value}
          type="button"
          class="vx-question-option"
          aria-pressed={value === chosen}
          disabled={disabled}
          data-testid={`mcp-elicit-option-${name}-${value}`}
          onClick={() => send(Msg.PickedEnumOption({ name, value }))}
        >
          <span class="vx-elicitation-dot" />
          <span class="vx-question-option-text">
            <span>{enumLabels[index] ?? value}</span>
          </span>
          {index < MOST_DIGITS && <Kbd>{index + 1}</Kbd>}
        </button>
      ))}
    </div>
  )
}
