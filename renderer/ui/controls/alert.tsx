/*
 * Draws a notice with a status ring, a title, a description and actions, leaving out the texts and
 * actions that aren't given. The colour decides both the ring and the role: a danger is an
 * `alert`, the rest are a `status`.
 */
import type { ComponentChildren } from 'preact'
import type { AttributesOf } from '../headless/parts.ts'
import { type RingTone, StatusRing } from '../primitives/status-ring.tsx'
import type { ControlColor } from '../tokens/controls.ts'

export interface AlertProps {
  readonly color?: ControlColor
  readonly title?: ComponentChildren
  readonly description?: ComponentChildren
  readonly actions?: ComponentChildren
  /**
   * Ends up in `data-actions-placement`, as `end` when left out; the order of the elements stays
   * the same.
   */
  readonly actionsPlacement?: 'end' | 'bottom'
  /** False leaves out the ring before the text. */
  readonly icon?: boolean
  readonly className?: string
  readonly testId?: string
  /**
   * Spread last, so they win over the class, role and data attributes set here.
   */
  readonly attrs?: AttributesOf<'div'>
}

/**
 * Colours that are missing here, such as the default `primary`, get the active ring instead of one
 * with a tone.
 */
const tones: Partial<Record<ControlColor, RingTone>> = {
  warning: 'warn',
  caution: 'warn',
  danger: 'alert',
  success: 'ok',
  info: 'info',
  discovery: 'info',
}

/** Something that a person should know before going on. */
export const Alert = ({ color = 'primary', title, description, actions, icon, ...props }: AlertProps) => {
  const tone = tones[color]
  return (
    <div
      class={props.className ? `vx-alert ${props.className}` : 'vx-alert'}
      role={color === 'danger' ? 'alert' : 'status'}
      data-color={color}
      data-actions-placement={props.actionsPlacement ?? 'end'}
      data-testid={props.testId}
      {...props.attrs}
    >
      {icon !== false && (
        <div class="vx-alert-indicator">
          {tone ? (
            <StatusRing state="semantic" tone={tone} decorative />
          ) : (
            <StatusRing state="active" activeForm="ring" decorative />
          )}
        </div>
      )}
      <div class="vx-alert-content">
        <div class="vx-alert-message">
          {title && <div class="vx-alert-title">{title}</div>}
          {description && <div class="vx-alert-description">{description}</div>}
        </div>
        {actions && <div class="vx-alert-actions">{actions}</div>}
      </div>
    </div>
  )
}
