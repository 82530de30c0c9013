import { maybe, oneOf, text, textMap } from './fields.ts'

/** Whose something is: an account's, a team's or a project's. */
export const OwnerScope = oneOf('account team project')
export const owner = { ownerScope: OwnerScope, ...text('ownerId') }

/** Whatever its owner notes there. */
export const metadata = maybe({ metadata: textMap })
