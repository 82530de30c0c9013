/*
 * Declares the backend calls that claim an outside delivery by its id and count the fix iterations
 * of one pull request. The group brings no tables of its own, only the shapes of arguments and
 * answers.
 */
import { Schema } from 'effect'
import { group, internalMutation, internalQuery } from './define.ts'
import { flag, maybe, nullable, number, record, text } from './fields.ts'

/** Which calls from outside were handled, and how often a pull request was mended without a person. */

const pullRequest = { ...text('repoSlug'), ...number('prNumber') }
const DeliveryClaim = record({
  ...flag('claimed duplicate'),
  ...text('deliveryId'),
  ...number('receivedMs expiresAtMs'),
})
/**
 * The answer gives both the count and the limit, so a refused step can be explained without a
 * second call.
 */
const PrFixIterationStep = record({ ...flag('allowed'), ...number('currentIterations nextIteration limit') })
/**
 * `updatedMs` may be null but isn't left out.
 */
const PrFixIterationCount = record({ ...number('iterations'), ...nullable(number('updatedMs')) })

/**
 * Fields inside `maybe` can be omitted by the caller, such as `ttlMs` and `maxIterations`.
 */
export const webhookState = group('webhookState', {
  tables: {},
  functions: {
    claimDeliveryInternal: internalMutation(
      { ...text('deliveryId'), ...maybe({ ...text('eventName'), ...number('ttlMs') }) },
      DeliveryClaim,
    ),
    hasDeliveryInternal: internalQuery(text('deliveryId'), Schema.Boolean),
    tryIncrementPrFixIterationInternal: internalMutation(
      { ...pullRequest, ...maybe({ ...number('maxIterations'), ...text('projectId reason') }) },
      PrFixIterationStep,
    ),
    getPrFixIterationInternal: internalQuery(pullRequest, PrFixIterationCount),
    resetPrFixIterationInternal: internalMutation(pullRequest, record(flag('reset'))),
  },
})
