/*
 * Wraps its children in a section whose class and data attributes carry the framed look.
 */
import type { ComponentChildren } from 'preact'
import type { AttributesOf } from '../headless/parts.ts'

export interface CardProps {
  readonly className?: string
  readonly testId?: string
  /**
   * Spread last, so a `class` or `data-elevation` in here replaces the card's own.
   */
  readonly attrs?: AttributesOf<'section'>
  readonly children?: ComponentChildren
}

/** A framed part of a page that belongs together. */
export const Card = ({ className, testId, attrs, children }: CardProps) => (
  <section
    class={className ? `vx-card ${className}` : 'vx-card'}
    data-elevation="secondary"
    data-testid={testId}
    {...attrs}
  >
    {children}
  </section>
)
