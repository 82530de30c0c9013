/*
 * Defines the commands that change work items, surfaces, interactions and routing rules. Most are
 * given to `cloudCommand` as a route, a schema of the input and options that turn the decoded
 * answer into an `Ok` with a message for people. The bridge command is built on `hostCommand`
 * instead, because its input is JSON text that must be read before there is a body to send. The
 * query tags exported here are also put on the queries in `work-queries.ts`, and a command's
 * `invalidates` names those that its change touches.
 */
import { Effect, Schema } from 'effect'
import { hostCommand, queryTag, type Tagged, tagged } from '#platform/page/index.ts'
import {
  AttentionRoutingRule,
  DecisionInteraction,
  InteractionChannel,
  InteractionResumeMode,
} from '#shared/contracts/interactions.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { flag, maybe, nullable, number, oneOf, record, text } from '../../contract/fields.ts'
import { failureText } from '../../failure-text.ts'
import { HttpJsonError } from '../../http-json.ts'
import { askFor, segment } from '../ask-for.ts'
import { cloudCommand, type Failed } from '../cloud-command.ts'
import { readSurfaceRevision, SurfaceBridgeAction, SurfaceBridgeAnswer, type SurfaceRevision } from './surfaces.ts'
import { Disposition, WorkGraph, WorkItem } from './work-graph.ts'

/** Plans what is to be done in a project, and answers what its agents ask. */

export const ProjectWorkGraphTag = queryTag('vantrel/ProjectWorkGraph')
export const ProjectInteractionsTag = queryTag('vantrel/ProjectInteractions')
export const AttentionInboxTag = queryTag('vantrel/AttentionInbox')
export const AttentionRulesTag = queryTag('vantrel/AttentionRules')

interface Results {
  /** For people. */
  Ok: { message: string }
}
const Result = tagged<Results>()
interface SurfaceResults {
  /**
   * `revision` is null where no readable one came back. `createdItemId` is null after a bridge
   * action, which works on an item that already exists.
   */
  Ok: { message: string; revision: SurfaceRevision | null; createdItemId: string | null }
}
const SurfaceResult = tagged<SurfaceResults>()
export type SurfaceOutcome = Tagged<SurfaceResults> | Failed

/**
 * Gives back a function that ignores its arguments, so that it fits both `done` and `noop`.
 */
const said = (message: string) => () => Result.Ok({ message })
const untouchedSurface = (message: string) => SurfaceResult.Ok({ message, revision: null, createdItemId: null })

/**
 * Of these fields, just `channel`, `delivered`, `mode` and `recipient` reach people, through
 * `sentMessage`.
 */
const DeliveryReport = record({
  channel: InteractionChannel,
  ...flag('delivered'),
  mode: oneOf('live dry_run in_app held_tainted'),
  ...text('recipient'),
  ...maybe(text('subject externalMessageId oneClickBaseUrl replyTokenPreview error')),
})

/**
 * Shared by the commands that create, resolve or withdraw an interaction. Routing lists its own
 * tags, since it also touches the inbox and the rules.
 */
const ofInteraction = { leavesOutEmpty: true, invalidates: [ProjectInteractionsTag] } as const

export const workCommands = {
  UpsertProjectWorkItem: cloudCommand(
    'vantrel/UpsertProjectWorkItem',
    'POST /api/projects/{projectId}/work',
    {
      ...text('projectId'),
      ...maybe({ ...text('workItemId'), ...number('expectedRevision') }),
      ...text('title'),
      ...maybe({ disposition: Disposition, ...number('timeboxEstimateDays') }),
    },
    {
      leavesOutEmpty: true,
      invalidates: [ProjectWorkGraphTag],
      failure: ['status', 'Failed to save work item'],
      answer: record({ item: WorkItem, graph: WorkGraph }),
      // Title and revision are those of the answered item, not of the input, so the message tells
      // what was stored: `Updated "Login" (r3).` The `graph` in the answer isn't used here.
      done: ({ item }) => Result.Ok({ message: `Updated "${item.title}" (r${item.revision}).` }),
      noop: said('Work item saved.'),
    },
  ),
  /** The surface itself hands in what it asks for, as JSON. Nothing else of it is sent. */
  ExecuteProjectSurfaceBridge: hostCommand<
    { readonly projectId: string; readonly itemId: string; readonly payloadJson: string },
    SurfaceOutcome
  >('vantrel/ExecuteProjectSurfaceBridge', { mode: 'queue', invalidates: [ProjectWorkGraphTag] }).hosts({
    // `readAction` runs first, so JSON that doesn't fit the schema ends in a failure before a
    // request is made. `Effect.match` then turns success and failure alike into a value: callers
    // look at `_tag` and have no error to catch.
    layerBrowser: ({ itemId, payloadJson, projectId }) =>
      readAction(payloadJson).pipe(
        Effect.flatMap((action) =>
          askFor(
            SurfaceBridgeAnswer,
            'POST',
            `/api/projects/${segment(projectId)}/library/${segment(itemId)}/bridge`,
            action,
          ),
        ),
        Effect.match({
          // The answer's schema requires `revision`, so its number can be read without a check.
          onSuccess: ({ revision }) =>
            SurfaceResult.Ok({ message: `Canvas updated to r${revision.revision}.`, revision, createdItemId: null }),
          // Gets the errors of reading the payload as well as those of the request, which is why
          // `readAction` gives its own the type `HttpJsonError`.
          onFailure: (error): SurfaceOutcome => ({
            _tag: 'Failed',
            message: failureText(error, 'status', 'Surface bridge action failed'),
          }),
        }),
      ),
    layerNoop: () => Effect.succeed<SurfaceOutcome>(untouchedSurface('Canvas updated.')),
  }),
  /** Asks the project's coordinator to draw one. */
  PublishProjectSurface: cloudCommand(
    'vantrel/PublishProjectSurface',
    'POST /api/projects/{projectId}/coordinator/message',
    text('projectId title prompt'),
    {
      invalidates: [ProjectWorkGraphTag],
      // The coordinator gets a line of chat, not fields. A title ` Plan ` with the prompt `Show
      // risks ` is sent as `/surface Plan :: Show risks`. The project is left out because the path
      // already names it.
      body: ({ title, prompt }) => ({ text: `/surface ${title.trim()} :: ${prompt.trim()}` }),
      failure: ['status', 'Failed to publish surface'],
      answer: Schema.Unknown,
      // `Schema.Unknown` lets an answer of whatever shape through, so each level is looked up with
      // care. If `surface`, its revision or its item is missing or malformed, the command still
      // succeeds, with null in that place. The title in the message is from the input.
      done(answer, { title }) {
        const surface = recordOf(recordOf(answer)?.surface)
        return SurfaceResult.Ok({
          message: `Published surface "${title.trim()}".`,
          revision: readSurfaceRevision(surface?.revision),
          createdItemId: textOf(recordOf(surface?.item)?.id) ?? null,
        })
      },
      noop: () => untouchedSurface('Surface published.'),
    },
  ),

  CreateProjectInteraction: cloudCommand(
    'vantrel/CreateProjectInteraction',
    'POST /api/projects/{projectId}/interactions',
    {
      ...text('projectId'),
      channel: InteractionChannel,
      ...maybe(text('recipientRef')),
      ...text('prompt'),
      resumeMode: InteractionResumeMode,
      ...maybe(text('targetId')),
    },
    {
      ...ofInteraction,
      failure: ['status', 'Failed to create interaction'],
      answer: record({ interaction: DecisionInteraction, delivery: DeliveryReport }),
      // The interaction supplies the id and the delivery report the rest, so `sentMessage` needs
      // both halves of the answer.
      done: ({ interaction, delivery }) => Result.Ok({ message: sentMessage(interaction, delivery) }),
      noop: said('Created interaction.'),
    },
  ),
  ResolveProjectInteraction: cloudCommand(
    'vantrel/ResolveProjectInteraction',
    'POST /api/projects/{projectId}/interactions/{interactionId}/resolve',
    { ...text('projectId interactionId'), ...maybe(text('choiceId freeformText')), ...flag('injectIntoSession') },
    {
      ...ofInteraction,
      failure: ['status', 'Failed to resolve interaction'],
      answer: record({
        interaction: DecisionInteraction,
        ...flag('resumedSession'),
        ...maybe(nullable(text('resumedConversationId appliedConstraintRule'))),
      }),
      // Goes by what the answer says happened, not by the `injectIntoSession` that was asked for.
      done: ({ resumedSession }) =>
        Result.Ok({
          message: resumedSession ? 'Fed decision into session and resumed execution.' : 'Interaction resolved.',
        }),
      noop: said('Interaction resolved.'),
    },
  ),
  WithdrawProjectInteraction: cloudCommand(
    'vantrel/WithdrawProjectInteraction',
    'POST /api/projects/{projectId}/interactions/{interactionId}/withdraw',
    text('projectId interactionId'),
    {
      ...ofInteraction,
      failure: ['status', 'Failed to withdraw interaction'],
      answer: record({ interaction: DecisionInteraction }),
      done: said('Interaction withdrawn.'),
      noop: said('Interaction withdrawn.'),
    },
  ),
  /** Hands it to another project, and with `saveAsRule` also all that follow from the sender. */
  RouteAttentionInteraction: cloudCommand(
    'vantrel/RouteAttentionInteraction',
    'POST /api/projections/attention/{interactionId}/route',
    {
      ...text('interactionId'),
      ...maybe(text('sourceProjectId')),
      ...text('targetProjectId'),
      ...maybe({ ...text('targetConversationId'), ...flag('saveAsRule'), ...text('senderPattern') }),
    },
    {
      leavesOutEmpty: true,
      invalidates: [AttentionInboxTag, AttentionRulesTag, ProjectInteractionsTag],
      failure: ['status', 'Failed to route ask'],
      answer: record({
        interaction: DecisionInteraction,
        ...text('routedProjectId'),
        ...maybe({ ...nullable(text('routedConversationId')), createdRule: AttentionRoutingRule }),
      }),
      // A rule counts as saved if the answer contains one. `saveAsRule` in the input doesn't
      // decide the message.
      done: ({ createdRule }) =>
        Result.Ok({
          message: createdRule ? 'Routed ask and saved standing routing rule.' : 'Routed ask to target session.',
        }),
      noop: said('Routed ask.'),
    },
  ),
  DeleteAttentionRoutingRule: cloudCommand(
    'vantrel/DeleteAttentionRoutingRule',
    'DELETE /api/projections/attention/rules/{ruleId}',
    text('ruleId'),
    {
      invalidates: [AttentionRulesTag],
      failure: ['status', 'Failed to delete rule'],
      answer: Schema.Unknown,
      done: said('Routing rule deleted.'),
      noop: said('Routing rule deleted.'),
    },
  ),
}

/**
 * Parses the text and checks its shape in one step. Status 0 stands for a failure without an HTTP
 * response; as an `HttpJsonError` it can go through the same `failureText` as a failed request.
 */
const readAction = (json: string) =>
  Effect.mapError(
    Schema.decodeUnknownEffect(Schema.fromJsonString(SurfaceBridgeAction))(json),
    (error) => new HttpJsonError({ message: messageOf(error), status: 0 }),
  )

/**
 * The channel is looked at before `delivered`, so an `in_app` card reads `Created decision card
 * (i1).` either way. Elsewhere an undelivered one names its mode in place of the channel: for the
 * recipient `ops` in a dry run it is `Created [ASK] for ops (dry_run).`
 */
function sentMessage({ interactionId }: DecisionInteraction, delivery: typeof DeliveryReport.Type): string {
  const { channel, delivered, mode, recipient } = delivery
  if (channel === 'in_app') return `Created decision card (${interactionId}).`
  return delivered ? `Sent [ASK] via ${channel} to ${recipient}.` : `Created [ASK] for ${recipient} (${mode}).`
}
