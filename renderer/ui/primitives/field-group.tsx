import type { ComponentChildren } from 'preact'

/** Fields under a common label. */
export const FieldGroup = ({ label, children }: { label: string; children?: ComponentChildren }) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset's legend can't be laid out like other elements
  <div class="vx-field-group" role="group" aria-label={label}>
    <span class="vx-field-group-label" aria-hidden="true">
      {label}
    </span>
    {children}
  </div>
)
