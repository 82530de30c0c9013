/*
 * Loads what waits for a person's approval in the cloud and sends the person's decisions back.
 * Loading asks for both lists at once and keeps whichever arrives. The commands that decide or
 * resume go through `answered`, which turns success and failure alike into an `Answered` with a
 * notice, so their callers have no error to catch. `resume` is shared by the explicit command and
 * by the vote that completes an approval.
 */
import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import { listOf, trimmedTextOf } from '#shared/json/fields.ts'
import { extractErrorText } from '../../base/error-text.ts'
import type { HttpJsonError } from '../../cloud/http-json.ts'
import { type ActionScope, invokeAction } from '../../cloud/invoke-action.ts'
import {
  type AccessRequest,
  type BrowserApproval,
  readAccessRequest,
  readBrowserApproval,
} from '../approvals/approval-records.ts'

/** What agents of the cloud wait for. A list is null when it couldn't be had, and `failure` says why. */
export interface Approvals {
  readonly accessRequests: readonly AccessRequest[] | null
  readonly browserApprovals: readonly BrowserApproval[] | null
  readonly failure: string | null
}

/** How an answer was taken, in words for the person who gave it. */
export interface Answered {
  readonly ok: boolean
  readonly notice: string
}

export type Decision = 'approve' | 'deny'

/**
 * Each request is wrapped in `Effect.result`, which makes a failure an ordinary value. Without it
 * the first failure would end `Effect.all` and lose the other list as well.
 */
export const LoadGovernanceApprovals = command(
  'vantrel/LoadGovernanceApprovals',
  (scope: ActionScope) =>
    Effect.map(
      Effect.all(
        [
          Effect.result(invokeAction('vantrel.access_request.list', scope, {})),
          Effect.result(invokeAction('vantrel.browser.pending_approvals', scope, {})),
        ],
        { concurrency: 'unbounded' },
      ),
      ([requests, approvals]): Approvals => {
        // If both fail, only the failure of the access requests is told, as it stands first.
        const failed = [requests, approvals].find((result) => result._tag === 'Failure')
        return {
          accessRequests: requests._tag === 'Success' ? listOf(requests.success.requests, readAccessRequest) : null,
          browserApprovals:
            approvals._tag === 'Success' ? listOf(approvals.success.approvals, readBrowserApproval) : null,
          failure: failed?._tag === 'Failure' ? textOfFailure(failed.failure) : null,
        }
      },
    ),
  { mode: 'switch' },
)

/** With the last vote that it needs, the action also goes on. */
export const DecideAccessRequest = command(
  'vantrel/DecideAccessRequest',
  ({ requestId: id, decision, ...scope }: ActionScope & { requestId: string; decision: Decision }) =>
    answered(
      Effect.gen(function* () {
        const vote = yield* invokeAction('vantrel.access_request.decide', scope, { request_id: id, decision })
        // A reply without a state falls back on the decision. That gives 'approve', which is not
        // 'approved', so a missing state never leads to a resume below.
        const state = trimmedTextOf(vote.state) ?? decision
        if (decision === 'deny' || state !== 'approved')
          return `Recorded '${decision}' vote on ${id} (state: ${state}).`
        // The vote counts all the same.
        const resumed = yield* Effect.isSuccess(resume(scope, id))
        // A failed resume has become `false` here, so the answer is still `ok` and only its
        // wording changes.
        return resumed
          ? `Access request ${id} approved and resumed.`
          : `Access request ${id} reached quorum and is ready.`
      }),
    ),
)

/**
 * Here a failed resume does make the answer not `ok`, unlike the resume that follows a vote.
 */
export const ResumeAccessRequest = command(
  'vantrel/ResumeAccessRequest',
  ({ requestId: id, ...scope }: ActionScope & { requestId: string }) =>
    answered(Effect.as(resume(scope, id), `Resumed approved access request ${id}.`)),
)

export const ResolveBrowserApproval = command(
  'vantrel/ResolveBrowserApproval',
  ({ approvalId: id, decision, ...scope }: ActionScope & { approvalId: string; decision: Decision }) => {
    // A denial is sent with `auto_resume` false.
    const input = { approval_id: id, decision, auto_resume: decision === 'approve' }
    return answered(
      Effect.map(invokeAction('vantrel.browser.resolve_approval', scope, input), ({ resumed }) => {
        // A denial ignores `resumed`. For an approval only a literal `true` adds the words about
        // the batch.
        if (decision === 'deny') return `Browser approval ${id} denied.`
        return `Browser approval ${id} approved${resumed === true ? ' and batch resumed' : ''}.`
      }),
    )
  },
)

const resume = (scope: ActionScope, id: string) =>
  invokeAction('vantrel.access_request.resume', scope, { request_ids: [id] })

/**
 * The error type is gone from the result, so whatever `work` fails with must be told through
 * `notice`.
 */
const answered = (work: Effect.Effect<string, HttpJsonError>): Effect.Effect<Answered> =>
  Effect.match(work, {
    onSuccess: (notice) => ({ ok: true, notice }),
    onFailure: (error) => ({ ok: false, notice: textOfFailure(error) }),
  })

const textOfFailure = ({ message }: HttpJsonError) => extractErrorText(message)
