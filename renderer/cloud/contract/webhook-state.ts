import { Schema } from 'effect'
import { group, internalMutation, internalQuery } from './define.ts'
import { flag, maybe, nullable, number, record, text } from './fields.ts'

/** Which calls from outside were handled, and how often a pull request was mended without a person. */

const pullRequest = { ...text('repoSlug'), ...number('prNumber') }

export const webhookState = group('webhookState', {
  tables: {},
  functions: {
    claimDeliveryInternal: internalMutation(
      { ...text('deliveryId'), ...maybe({ ...text('eventName'), ...number('ttlMs') }) },
      record({ ...flag('claimed duplicate'), ...text('deliveryId'), ...number('receivedMs expiresAtMs') }),
    ),
    hasDeliveryInternal: internalQuery(text('deliveryId'), Schema.Boolean),
    tryIncrementPrFixIterationInternal: internalMutation(
      { ...pullRequest, ...maybe({ ...number('maxIterations'), ...text('projectId reason') }) },
      record({ ...flag('allowed'), ...number('currentIterations nextIteration limit') }),
    ),
    getPrFixIterationInternal: internalQuery(
      pullRequest,
      record({ ...number('iterations'), ...nullable(number('updatedMs')) }),
    ),
    resetPrFixIterationInternal: internalMutation(pullRequest, record(flag('reset'))),
  },
})
