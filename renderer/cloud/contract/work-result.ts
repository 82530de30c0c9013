import { Schema } from 'effect'
import { either, maybe, oneOf, record, text } from './fields.ts'

/** How work ended that the backend had queued. */
export const workResult = <const Success extends Schema.Struct.Fields>(success: Success) =>
  either(
    record({ kind: oneOf('success'), ...success }),
    record({ kind: oneOf('failed'), ...text('error'), ...maybe({ errorData: Schema.Unknown }) }),
    record({ kind: oneOf('canceled') }),
  )
