/*
 * Draws a short label as a span and leaves its look to the style sheet, which can go by the class
 * and the data attributes. Without a colour or size it is a small `secondary` badge.
 */
import type { ComponentChildren } from 'preact'
import { type AttributesOf, presentAttr } from '../headless/parts.ts'

export interface BadgeProps {
  readonly color?: 'secondary' | 'success' | 'info' | 'warning' | 'danger'
  readonly size?: 'sm' | 'md' | 'lg'
  readonly pill?: boolean
  readonly className?: string
  readonly testId?: string
  /**
   * Spread last, so a `class` in here replaces `vx-badge` and `className` instead of joining them.
   */
  readonly attrs?: AttributesOf<'span'>
  readonly children?: ComponentChildren
}

/** A word or a number beside the thing that it tells about. */
export const Badge = ({ color = 'secondary', size = 'sm', pill, className, testId, attrs, children }: BadgeProps) => (
  <span
    class={className ? `vx-badge ${className}` : 'vx-badge'}
    data-color={color}
    data-variant="outline"
    data-size={size}
    data-pill={presentAttr(pill)}
    data-testid={testId}
    {...attrs}
  >
    {children}
  </span>
)
