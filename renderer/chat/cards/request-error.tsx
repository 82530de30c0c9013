import { StatusRing } from '../../ui/primitives/status-ring.tsx'

/** Stands between a form's buttons, where it moves no field, however long the question is that it names. */
export const RequestError = ({ error }: { readonly error: string }) => (
  <p class="vx-request-error" role="alert" title={error}>
    <StatusRing state="semantic" tone="alert" decorative />
    <span>{error}</span>
  </p>
)
