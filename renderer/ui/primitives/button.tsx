import type { ComponentChildren } from 'preact'
import { type AttributesOf, presentAttr } from '../headless/parts.ts'
import type { ControlColor, ControlSize, ControlVariant } from '../tokens/controls.ts'
import { LoadingRing } from './status-ring.tsx'

export interface ButtonLook {
  readonly color?: ControlColor
  readonly variant?: ControlVariant
  readonly size?: ControlSize
  /** Round ends. */
  readonly pill?: boolean
  /** Square, for an icon alone. */
  readonly uniform?: boolean
  /** As wide as its surroundings. */
  readonly block?: boolean
  readonly className?: string
}

/** The look of a button, for elements that a widget makes its own: `menu.trigger(<button {...buttonAttrs({…})}>)`. */
export const buttonAttrs = ({
  color = 'primary',
  variant = 'solid',
  size = 'md',
  pill,
  uniform,
  block,
  className,
}: ButtonLook) => ({
  class: className ? `vx-btn ${className}` : 'vx-btn',
  'data-color': color,
  'data-variant': variant,
  'data-size': size,
  'data-pill': presentAttr(pill),
  'data-uniform': presentAttr(uniform),
  'data-block': presentAttr(block),
})

export interface ButtonProps extends ButtonLook {
  readonly type?: 'button' | 'submit' | 'reset'
  /** Shows that its work is under way, and takes no clicks meanwhile. */
  readonly loading?: boolean
  /** The chosen one among several. */
  readonly selected?: boolean
  readonly disabled?: boolean
  readonly testId?: string
  /** Further attributes; they win over all others. */
  readonly attrs?: AttributesOf<'button'>
  readonly onClick?: () => void
  readonly children?: ComponentChildren
}

export const Button = ({
  type = 'button',
  loading = false,
  selected,
  disabled = false,
  testId,
  attrs,
  onClick,
  children,
  ...look
}: ButtonProps) => {
  const blocked = disabled || loading
  return (
    <button
      type={type}
      {...buttonAttrs(look)}
      data-selected={presentAttr(selected)}
      data-loading={presentAttr(loading)}
      data-disabled={presentAttr(disabled && !loading)}
      data-testid={testId}
      aria-disabled={blocked ? 'true' : undefined}
      aria-busy={loading ? 'true' : undefined}
      disabled={blocked}
      onClick={blocked ? undefined : () => onClick?.()}
      {...attrs}
    >
      {loading && (
        <span class="vx-btn-working">
          <LoadingRing size={14} />
        </span>
      )}
      <span class="vx-btn-inner">{children}</span>
    </button>
  )
}
