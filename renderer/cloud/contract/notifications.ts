/*
 * Declares how devices register and how a change in a conversation becomes messages to them; the
 * group has no tables of its own. Clients register devices, rotate tokens and set preferences. A
 * transition is enqueued and yields a `dispatchId`, by which the context is loaded, the dispatch
 * action is run and its outcome is recorded. A completion function takes the result of the queued
 * work, and further functions list dispatches and clear old ones.
 */
import { Schema } from 'effect'
import { PushDevice, PushPreferences, PushSettings } from '../records/push.ts'
import { group, internalAction, internalMutation, internalQuery, mutation, query, refusal, twinsOf } from './define.ts'
import { either, flag, list, maybe, nullable, number, oneOf, orNull, record, text } from './fields.ts'
import { workResult } from './work-result.ts'

/** What the account's phones are told, and how it gets there. */

const PushPlatform = oneOf('ios android')
/**
 * Apple's push service has separate environments, and a device token works only in the one it was
 * issued for, so this has to be kept together with the token.
 */
const ApsEnvironment = oneOf('sandbox production')
/**
 * The event that sets off a message, where the phase below is the state to show. The lists overlap
 * but don't match: `approval_pending` is a trigger and `waiting_for_approval` a phase, so one has
 * to be translated into the other.
 */
const NotificationTriggerKind = either(
  oneOf('approval_pending waiting_on_user ready_for_review resolved'),
  oneOf('turn_started turn_completed turn_failed turn_cancelled'),
)
const NotificationPhase = either(
  oneOf('running waiting_for_approval waiting_on_user ready_for_review'),
  oneOf('completed failed cancelled resolved'),
)
/**
 * Used for the dispatch as a whole. A single delivery has a `status` too, but that one is a number
 * or null.
 */
const DispatchStatus = oneOf('coalescing queued dispatched suppressed failed')

/** Null removes the time zone. */
const NotificationPreferencesPatch = record(maybe({ ...PushPreferences.fields, ...nullable(text('timezone')) }))
/**
 * Bare fields, so that each use can decide whether they may be null or missing. Registration and
 * rotation allow both: a missing token says nothing about it, while null is sent as a value.
 * `liveActivityId` travels with the tokens though it is an id.
 */
const tokens = text('pushToken liveActivityPushToStartToken liveActivityUpdateToken liveActivityId')

const InvalidPushRegistrationError = refusal('InvalidPushRegistrationError', text('reason'))

/**
 * Only registration and rotation can be refused, as they are the ones that take tokens. Removing a
 * device answers with `removed`, so a device that isn't there needs no error. The object stands
 * apart from the group because `twinsOf` needs it as well.
 */
const functions = {
  getSettings: query({}, PushSettings),
  registerDevice: mutation(
    {
      ...text('deviceId'),
      platform: PushPlatform,
      ...maybe({
        ...text('deviceName appVersion bundleId'),
        apsEnvironment: ApsEnvironment,
        ...nullable(tokens),
        preferences: NotificationPreferencesPatch,
      }),
    },
    PushDevice,
    InvalidPushRegistrationError,
  ),
  rotateTokens: mutation(
    {
      ...text('deviceId'),
      ...maybe({ ...nullable(tokens), apsEnvironment: ApsEnvironment, ...text('bundleId appVersion') }),
    },
    PushDevice,
    InvalidPushRegistrationError,
  ),
  /** Without a device those of the account. */
  updatePreferences: mutation({ ...maybe(text('deviceId')), preferences: NotificationPreferencesPatch }, PushSettings),
  unregisterDevice: mutation(text('deviceId'), record(flag('removed'))),
}

/** What happened, and the message that tells of it. */
const dispatch = {
  triggerKind: NotificationTriggerKind,
  phase: NotificationPhase,
  ...text('dedupeKey deepLink title body'),
  ...maybe({ deliveryMode: oneOf('standard opaque_wake'), ...nullable(number('eventSeq')) }),
  status: DispatchStatus,
}

/**
 * One attempt at one device. A phone can get several for the same dispatch, since an alert and a
 * live activity are different kinds. `tokenInvalidated` is reported per attempt, and
 * `deviceUpdates` below has flags to pass that on for each type of token.
 */
const PushDelivery = record({
  ...text('deviceId'),
  platform: PushPlatform,
  kind: oneOf('push_notification live_activity_start live_activity_update live_activity_end'),
  transport: oneOf('apns fcm dry_run'),
  ...flag('ok'),
  ...nullable({ ...number('status'), ...text('reason') }),
  ...flag('tokenInvalidated'),
  ...text('payloadJson'),
})

/**
 * The result of the dispatch action and also the return value that the completion function expects
 * inside its work result, so a change here affects both.
 */
const DispatchOutcome = record({
  ...text('dispatchId'),
  status: DispatchStatus,
  ...nullable(text('suppressionReason')),
  ...number('alertCount liveActivityCount deliveriesCount'),
})

/**
 * What the sender needs to know of a device. Nullable fields are always present, so a device
 * without a live activity shows null there. The last aggregate and its delivery time let a sender
 * compare new content with what went out before.
 */
const DispatchDeviceTarget = record({
  ...text('deviceId'),
  platform: PushPlatform,
  ...nullable({
    ...text('bundleId'),
    apsEnvironment: ApsEnvironment,
    ...tokens,
    ...number('liveActivityArmedAtMs'),
    ...text('lastAggregateJson'),
    ...number('lastLiveActivityDeliveryMs'),
  }),
  preferences: PushPreferences,
})

/**
 * One conversation within the live activity. The context holds a list of these, so a single
 * activity can sum up several conversations.
 */
const LiveActivitySummary = record({
  ...text('conversationId'),
  ...nullable(text('projectId')),
  ...text('threadTitle'),
  ...nullable(text('projectTitle')),
  phase: NotificationPhase,
  ...text('status'),
  ...nullable(text('detail')),
  ...text('deepLink'),
  ...number('updatedAtMs'),
})

/**
 * Gathers the message, the devices and the activities into one answer, so the action can send
 * without further reads. Loading it may give null, which the action has to handle before it sends.
 */
const DispatchContext = record({
  ...text('dispatchId accountId conversationId'),
  ...nullable({ ...text('projectId turnId'), ...number('ticket') }),
  ...text('threadTitle'),
  ...nullable(text('projectTitle')),
  ...dispatch,
  ...nullable(text('workId')),
  devices: list(DispatchDeviceTarget),
  activities: list(LiveActivitySummary),
})

/**
 * The record as it is listed afterwards: it shares the message fields with the context but has
 * deliveries in place of devices. `dispatchedMs` is null as long as nothing has been sent.
 */
const NotificationDispatch = record({
  ...text('dispatchId accountId conversationId'),
  ...nullable(text('projectId turnId')),
  ...dispatch,
  ...nullable(text('suppressionReason')),
  ...number('coalescedCount alertCount liveActivityCount'),
  deliveries: list(PushDelivery),
  ...number('createdMs updatedMs'),
  ...nullable(number('dispatchedMs')),
})

/**
 * Carried with the queued work and handed back on completion, so the handler knows which dispatch
 * the `workId` belongs to.
 */
const DispatchWorkContext = record(text('dispatchId accountId conversationId'))

/**
 * Enqueuing may create nothing new: `action` tells whether the change was queued, merged, a
 * duplicate or without devices, and `dispatchId` can be null. The caller doesn't send `dedupeKey`
 * but can send a `discriminator`, so the key is made on the backend. Deliveries are recorded as
 * text in `deliveriesJson` yet listed as `PushDelivery` records, so the text has to hold that
 * shape. The clean-up counts dispatches and activities apart and sets `hasMore` when another round
 * is needed.
 */
export const notifications = group('notifications', {
  tables: {},
  functions: {
    ...functions,
    ...twinsOf(functions),
    enqueueStateTransitionInternal: internalMutation(
      {
        ...text('accountId conversationId'),
        ...maybe({ ...text('projectId turnId'), ...number('ticket') }),
        ...text('threadTitle'),
        ...maybe(text('projectTitle')),
        triggerKind: NotificationTriggerKind,
        ...maybe({ ...text('detail discriminator'), ...number('nowMs coalesceWindowMs') }),
      },
      record({
        action: oneOf('queued coalesced deduped no_devices'),
        ...nullable(text('dispatchId')),
        ...number('coalescedCount'),
      }),
    ),
    loadDispatchContextInternal: internalQuery(text('dispatchId'), orNull(DispatchContext)),
    dispatchNotificationActionInternal: internalAction(
      { ...text('dispatchId'), ...maybe(number('nowMs')) },
      DispatchOutcome,
    ),
    recordDispatchOutcomeInternal: internalMutation(
      {
        ...text('dispatchId'),
        status: DispatchStatus,
        ...maybe(nullable(text('suppressionReason'))),
        ...number('alertCount liveActivityCount'),
        ...text('deliveriesJson'),
        deviceUpdates: list(
          record({
            ...text('deviceId'),
            ...maybe({
              ...nullable(text('lastAggregateJson')),
              ...number('lastLiveActivityDeliveryMs liveActivityEndedAtMs'),
              ...flag('invalidatePushToken invalidateLiveActivityToken invalidatePushToStartToken'),
            }),
          }),
        ),
        ...number('dispatchedMs'),
      },
      Schema.Null,
    ),
    onDispatchWorkCompleteInternal: internalMutation(
      {
        ...text('workId'),
        context: DispatchWorkContext,
        result: workResult({ returnValue: DispatchOutcome }),
      },
      Schema.Null,
    ),
    listDispatchesInternal: internalQuery(
      { ...text('accountId'), ...maybe({ ...text('conversationId'), ...number('limit') }) },
      list(NotificationDispatch),
    ),
    cleanupStaleDispatchesInternal: internalMutation(
      maybe(number('nowMs batchSize')),
      record({ ...number('deletedDispatches deletedActivities'), ...flag('hasMore') }),
    ),
  },
})
