import { Effect } from 'effect'
import { command, component, set, tagged } from '#platform/page/index.ts'
import { Icon } from '../icons/icon.tsx'
import { Button, type ButtonLook } from './button.tsx'

const COPIED_SHOWN_MS = 1300

interface CopyButtonShape {
  props: {
    copyValue: string
    /** The same as HTML, for programs that take it; empty if there is none. It gets the button. */
    copyHtml?: (button: HTMLElement) => string
    /** Without a text of either kind, the button is an icon alone. */
    label?: string
    copiedLabel?: string
    disabled?: boolean
    ariaLabel?: string
    testId?: string
  } & Pick<ButtonLook, 'color' | 'variant' | 'size' | 'pill' | 'uniform'>
  model: { copied: boolean }
  messages: { ClickedCopy: { html: string }; WroteClipboard: {}; ResetCopied: {} }
  events: {}
}
const Msg = tagged<CopyButtonShape['messages']>()

/** Answers whether the text is on the clipboard: a page may be refused it. */
const WriteClipboard = command('ui/WriteClipboard', ({ text, html }: { text: string; html: string }) =>
  Effect.tryPromise(() =>
    html
      ? navigator.clipboard.write([new ClipboardItem({ 'text/plain': text, 'text/html': html })])
      : navigator.clipboard.writeText(text),
  ).pipe(Effect.isSuccess),
)

const WaitCopiedShown = command('ui/WaitCopiedShown', () => Effect.sleep(COPIED_SHOWN_MS), { mode: 'switch' })

/** Copies a text and says so for a moment. */
export const CopyButton = component<CopyButtonShape>('CopyButton', {
  init: () => ({ copied: false }),
  update: {
    ClickedCopy: (model, { html }, { copyValue: text }) => [
      model,
      WriteClipboard({ text, html }).as((written) => (written ? Msg.WroteClipboard() : null)),
    ],
    WroteClipboard: (model) => [set(model, { copied: true }), WaitCopiedShown().as(() => Msg.ResetCopied())],
    ResetCopied: (model) => set(model, { copied: false }),
  },
  view: ({ model: { copied }, props, send }) => {
    const hasText = Boolean(props.label || props.copiedLabel)
    const [label, copiedLabel] = [props.label ?? 'Copy', props.copiedLabel ?? 'Copied']
    const text = copied ? copiedLabel : label
    return (
      <Button
        color={props.color ?? 'secondary'}
        variant={props.variant ?? 'ghost'}
        size={props.size ?? 'sm'}
        pill={props.pill}
        uniform={props.uniform ?? !hasText}
        disabled={props.disabled}
        testId={props.testId}
        attrs={{
          'aria-label': copied ? text : (props.ariaLabel ?? text),
          'data-copied': copied ? '' : undefined,
          onClick: ({ currentTarget }) => send(Msg.ClickedCopy({ html: props.copyHtml?.(currentTarget) ?? '' })),
        }}
      >
        <Icon name={copied ? 'check' : 'copy'} size={14} />
        {hasText && (
          <span class="vx-copy-label" data-other={copied ? label : copiedLabel}>
            {text}
          </span>
        )}
      </Button>
    )
  },
})
