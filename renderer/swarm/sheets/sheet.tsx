import type { ComponentChildren } from 'preact'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Input, type InputProps } from '../../ui/controls/input.tsx'
import './sheet.css'

/** What the sheets tell the screen. */
export interface SheetEvents {
  /** With a notice when what it is for has been done. */
  readonly onClosed: (event: { readonly notice?: string }) => void
  readonly onChanged: (event: { readonly snapshot: LocalModelSnapshot }) => void
}

export const Field = ({ label, ...input }: InputProps & { label: string }) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: it holds the field
  <label class="vx-swarm-field">
    <span>{label}</span>
    <Input ariaLabel={label} {...input} />
  </label>
)

export const SheetError = ({ error }: { error: string | null | undefined }) =>
  error ? <Alert color="danger" description={error} testId="swarm-sheet-error" /> : null

export const SheetActions = ({ children }: { children: ComponentChildren }) => (
  <div class="vx-swarm-sheet-actions">{children}</div>
)

export const lastPart = (path: string) => path.split(/[/\\]/).at(-1) || path
