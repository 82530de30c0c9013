import { Schema } from 'effect'
import { SwarmXpStatus } from '#shared/contracts/swarm-xp.ts'
import { flag, maybe, number, record, text } from '../contract/fields.ts'

/** What the cloud answers when a person links a key, proves that they have a file, or takes the reward. */

/** Missing when it was refused. */
const status = maybe({ status: SwarmXpStatus })
const error = maybe(text('error'))

export const SwarmXpLinkAnswer = record({ ...flag('ok'), ...status, ...error })
export interface SwarmXpLinkAnswer extends Schema.Schema.Type<typeof SwarmXpLinkAnswer> {}

export const SwarmXpProofAnswer = record({
  ...flag('ok'),
  ...status,
  /** The signed event by which the award was given. */
  ...maybe({ awardedEvent: Schema.Unknown, ...number('burstMs') }),
  ...error,
})
export interface SwarmXpProofAnswer extends Schema.Schema.Type<typeof SwarmXpProofAnswer> {}

export const SwarmXpClaimAnswer = record({ ...status, ...maybe(number('grantedMicros')), ...error })
export interface SwarmXpClaimAnswer extends Schema.Schema.Type<typeof SwarmXpClaimAnswer> {}
