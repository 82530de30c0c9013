import type { ComponentChildren } from 'preact'

export interface InfoSectionProps {
  readonly title: string
  readonly testId: string
  /** Stands at the end of the heading. */
  readonly aside?: ComponentChildren
  readonly children?: ComponentChildren
}

/** A part of the panel under its heading. */
export const InfoSection = ({ title, testId, aside, children }: InfoSectionProps) => (
  <section class="vx-info-section" aria-label={title} data-testid={testId}>
    <div class="vx-info-heading">
      <h2>{title}</h2>
      {aside}
    </div>
    {children}
  </section>
)
