/*
 * Declares the commands of a cloud session as data: a name, a route, the fields it takes and how
 * it reports failure. Starting a turn, approving and steering are kept writes, whose requests are
 * built by the helpers of the outbox. The other writes send their fields to a route, where a name
 * in braces stands for the argument of the same name. Launching several models is the one command
 * with an answer of its own, so it also turns that answer into a result and makes one up for a
 * page without the cloud.
 */
import { Schema, Struct } from 'effect'
import { type Tagged, tagged } from '#platform/page/index.ts'
import { AgentRuntimeKind } from '#shared/contracts/agent-runtime.ts'
import { ContextChip, FileAttachment, ImageAttachment } from '#shared/contracts/composer-payload.ts'
import { flag, list, maybe, number, record, text } from '../contract/fields.ts'
import { ExecutionTarget, HarnessKind, RepoRef } from '../contract/thread-settings.ts'
import { MultiModelLaunchAnswer } from '../records/command-answers.ts'
import { type ApprovalReply, answerApproval, startTurn, steerTurn } from '../sync/outbox-requests.ts'
import { type ArgsOf, bodyOf, cloudCommand, cloudWrite, keptWrite } from './cloud-command.ts'

/** What people do in a session of the cloud: start turns, change what waits, answer, steer, stop, and move it elsewhere. */

const attached = {
  attachments: list(ImageAttachment),
  fileAttachments: list(FileAttachment),
  contextChips: list(ContextChip),
}
const place = text('environmentId teamId projectId')
/**
 * Both places that spread these fields put them inside `maybe`, so a caller may name a model and
 * leave the runtime out.
 */
const runtime = {
  ...text('providerAccountId runtimeId runtimeLabel desktopHostId'),
  runtimeKind: AgentRuntimeKind,
  harness: HarnessKind,
  executionTarget: ExecutionTarget,
}

const newTurn = {
  ...text('sessionId task model effort'),
  ...flag('gated'),
  ...maybe({ ...attached, ...text('mode'), ...runtime, ...place, ...text('setupCommand') }),
}
/**
 * Empty values are left out of this body. That is why `repos` isn't among the fields of `newTurn`:
 * an empty list would be lost here.
 */
const turnBody = bodyOf('{sessionId}', newTurn, { leavesOutEmpty: true })

/** An empty list of repositories is a choice of its own. */
type NewTurn = ArgsOf<typeof newTurn> & { readonly repos?: readonly (typeof RepoRef.Type)[] }

/**
 * The execution target is plain text here, not the `ExecutionTarget` of the arguments, so a value
 * unknown to this page doesn't make the answer unreadable.
 */
const LaunchedSession = record({
  ...text('sessionId title branchName model'),
  ...maybe({
    ...text('providerAccountId runtimeId runtimeLabel'),
    runtimeKind: AgentRuntimeKind,
    harness: HarnessKind,
  }),
  ...text('executionTarget'),
  ...maybe(text('desktopHostId projectId')),
})
export interface LaunchedSession extends Schema.Schema.Type<typeof LaunchedSession> {}
/**
 * Checks the list as a whole: one entry of the wrong shape makes it false for all of them.
 */
const areLaunched = Schema.is(list(LaunchedSession))

interface LaunchResults {
  Launched: { sessions: readonly LaunchedSession[] }
}
const LaunchResult = tagged<LaunchResults>()
export type LaunchResult = Tagged<LaunchResults>

const told = { failure: ['record'] } as const
/**
 * For commands where an empty value means the same as none. `EditQueuedTurn` uses `told` alone,
 * because an empty list has a meaning there.
 */
const toldAndFilled = { ...told, leavesOutEmpty: true } as const
/** What concerns one session doesn't wait for another. */
const atOnce = { mode: 'concurrent' } as const

/**
 * `StartTurn` adds `repos` after the body is built. An empty list is truthy, so `[]` is sent as
 * `[]`, while `undefined` adds no key at all. `Approve` and `Stop` run concurrently, so neither
 * has to wait for the command of another session; the other commands keep the default mode.
 */
export const sessionCommands = {
  StartTurn: keptWrite('vx-spike/StartTurn', ({ sessionId, repos, ...turn }: NewTurn) =>
    startTurn(sessionId, { ...turnBody({ sessionId, ...turn }), ...(repos && { repos }) }),
  ),
  Approve: keptWrite(
    'vx-spike/Approve',
    ({ sessionId, ...reply }: ApprovalReply & { sessionId: string }) => answerApproval(sessionId, reply),
    atOnce,
  ),
  Steer: keptWrite('vx-spike/Steer', ({ sessionId, steer, turn }: { sessionId: string; steer: string; turn: number }) =>
    steerTurn(sessionId, { steer, turn }),
  ),
  Stop: cloudWrite('vx-spike/Stop', 'POST /api/sessions/{sessionId}/stop', text('sessionId'), { ...told, ...atOnce }),

  EnqueueTurn: cloudWrite(
    'vantrel/EnqueueTurn',
    'POST /api/sessions/{sessionId}/queue',
    {
      ...text('sessionId task'),
      ...maybe({ ...attached, ...text('model effort'), ...flag('gated'), ...text('mode'), ...place }),
    },
    toldAndFilled,
  ),
  /** An empty list takes the attachments away. */
  EditQueuedTurn: cloudWrite(
    'vantrel/EditQueuedTurn',
    'PATCH /api/sessions/{sessionId}/queue/{queuedId}',
    { ...text('sessionId queuedId task'), ...maybe(attached) },
    told,
  ),
  RemoveQueuedTurn: cloudWrite(
    'vantrel/RemoveQueuedTurn',
    'DELETE /api/sessions/{sessionId}/queue/{queuedId}',
    text('sessionId queuedId'),
    told,
  ),
  PromoteQueuedTurn: cloudWrite(
    'vantrel/PromoteQueuedTurn',
    'POST /api/sessions/{sessionId}/queue/{queuedId}/send-now',
    text('sessionId queuedId'),
    told,
  ),

  SwitchProvider: cloudWrite(
    'vantrel/SwitchProvider',
    'POST /api/sessions/{sessionId}/switch-provider',
    {
      ...text('sessionId model'),
      ...maybe({
        ...text('providerAccountId'),
        harness: HarnessKind,
        ...text('effort'),
        ...number('tokenBudget modelContextWindow'),
        ...flag('stopActiveTurn'),
        ...text('continuePrompt'),
      }),
    },
    toldAndFilled,
  ),
  SwitchRuntime: cloudWrite(
    'vantrel/SwitchRuntime',
    'POST /api/sessions/{sessionId}/switch-runtime',
    {
      ...text('sessionId targetRuntimeId'),
      ...maybe({
        ...text('targetModel targetEffort'),
        targetExecutionTarget: ExecutionTarget,
        ...text('targetDesktopHostId'),
        ...number('tokenCap'),
        ...flag('stopActiveTurn'),
        ...text('continuePrompt'),
        ...flag('checkoutRemotePrBranch'),
      }),
    },
    toldAndFilled,
  ),
  HandoffTarget: cloudWrite(
    'vantrel/HandoffTarget',
    'POST /api/sessions/{sessionId}/handoff-target',
    {
      ...text('sessionId'),
      target: ExecutionTarget,
      ...maybe({ ...text('desktopHostId branchName repo'), ...flag('pushBranch'), ...number('tokenBudget') }),
    },
    toldAndFilled,
  ),

  /** One prompt for several models, each in a session of its own. */
  LaunchMultiModel: cloudCommand(
    'vantrel/LaunchMultiModel',
    'POST /api/sessions/multi-model-launch',
    {
      ...text('prompt'),
      targets: list(record(maybe({ ...text('model provider effort label'), ...runtime }))),
      ...maybe({
        ...text('title baseBranch effort mode'),
        ...flag('gated'),
        ...place,
        repos: list(RepoRef),
        ...text('setupCommand'),
        ...attached,
      }),
    },
    {
      failure: ['any'],
      answer: MultiModelLaunchAnswer,
      // When the list can't be read, the result is still `Launched`, with no sessions. An empty
      // list therefore doesn't tell that nothing was started.
      done: ({ launched }) => LaunchResult.Launched({ sessions: areLaunched(launched) ? launched : [] }),
      // Makes up one session for each target, numbered from 1: the second gets `multi-2` and
      // `vx/compare-2`. Its title is the first of label, runtime label, model and runtime id that
      // is there, else `target-2`. Since `??` passes over only null and undefined, an empty label
      // stays the title. `provider`, `effort` and `label` are dropped, as a launched session has
      // no such fields.
      noop: ({ targets }) =>
        LaunchResult.Launched({
          sessions: targets.map((target, at) => ({
            ...Struct.omit(target, ['provider', 'effort', 'label']),
            sessionId: `multi-${at + 1}`,
            title: target.label ?? target.runtimeLabel ?? target.model ?? target.runtimeId ?? `target-${at + 1}`,
            branchName: `vx/compare-${at + 1}`,
            model: target.model ?? target.runtimeId ?? '',
            executionTarget: target.executionTarget ?? 'cloud',
          })),
        }),
    },
  ),
}
