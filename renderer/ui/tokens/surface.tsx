import type { ComponentChildren } from 'preact'

export interface SurfaceProps {
  readonly className?: string
  /** Accepted for callers that name one; a surface is always dark. */
  readonly theme?: string
  readonly children?: ComponentChildren
}

/** A part of the page with the theme's own ground and text colour, whatever lies around it. */
export const Surface = ({ className, children }: SurfaceProps) => (
  <div class={className ? `vx-surface ${className}` : 'vx-surface'} data-theme="dark" data-theme-mode="dark">
    {children}
  </div>
)
