import type { ComponentChildren } from 'preact'

/** A key of the keyboard, as it stands in a hint. */
export const Kbd = ({ className, children }: { className?: string; children?: ComponentChildren }) => (
  <kbd class={className ? `vx-kbd ${className}` : 'vx-kbd'}>{children}</kbd>
)
