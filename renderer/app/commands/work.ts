/*
 * Carries out the page's commands about subagents, background jobs, questions and permissions by
 * asking the host and turning its reply into one message for the model. The messages for stopping,
 * sending and replying carry the id from the command, so that the model can tell which request has
 * settled. A refused request for details gives null in place of the details. A refused answer to a
 * question has an error text in any case, while a permission reply may settle with null as its
 * error.
 */
import { Effect, Layer } from 'effect'
import { decodeBackgroundJobDetail, decodeSubagentState } from '#shared/contracts/agent-work.ts'
import { recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import {
  FetchAppJobDetail,
  FetchAppSubagentDetail,
  ReplyPermission,
  ReplyQuestion,
  SendAppSubagentMessage,
  StopAppJob,
  StopAppSubagent,
} from '../model/commands/work.ts'
import { AppMsg } from '../model/messages.ts'

/**
 * Shared by the five requests about subagents and jobs, 15 seconds for each. The two replies to
 * questions and permissions are sent without it.
 */
const patience = { withinMs: 15_000 }

/** Subagents, background jobs, and what agents ask. */
export const workCommands = Layer.mergeAll(
  FetchAppSubagentDetail.layer(({ subagentId }) =>
    Effect.map(askHost('getSubagentDetail', { subagentId }, patience), (reply) =>
      AppMsg.SubagentDetailLoaded({ subagent: reply.ok ? decodeSubagentState(reply.subagent) : null }),
    ),
  ),
  StopAppSubagent.layer(({ subagentId: id }) =>
    Effect.map(askHost('stopSubagent', { subagentId: id }, patience), ({ ok }) =>
      AppMsg.StopSubagentSettled({ id, ok }),
    ),
  ),
  SendAppSubagentMessage.layer(({ subagentId: id, text }) =>
    Effect.map(askHost('sendSubagentMessage', { subagentId: id, text }, patience), ({ ok }) =>
      AppMsg.SubagentMessageSettled({ id, text, ok }),
    ),
  ),
  FetchAppJobDetail.layer(({ jobId }) =>
    Effect.map(askHost('getJobDetail', { jobId }, patience), (reply) =>
      AppMsg.JobDetailLoaded({ requestedId: jobId, job: reply.ok ? decodeBackgroundJobDetail(reply.job) : null }),
    ),
  ),
  StopAppJob.layer(({ jobId: id }) =>
    Effect.map(askHost('stopJob', { jobId: id }, patience), ({ ok }) => AppMsg.StopJobSettled({ id, ok })),
  ),

  ReplyQuestion.layer(({ id, sessionId, cancel, answerJson = '' }) =>
    Effect.map(
      askHost('ideReplyQuestion', { id, sessionId, ...(cancel ? { cancel } : { answer: readAnswer(answerJson) }) }),
      ({ ok, error }) =>
        AppMsg.QuestionReplySettled({
          id,
          ok,
          error: ok ? null : (trimmedTextOf(error) ?? 'Failed to submit answer.'),
        }),
    ),
  ),
  ReplyPermission.layer(({ id, ...answer }) =>
    Effect.map(askHost('ideReplyPermission', { id, ...answer }), ({ ok, error }) =>
      AppMsg.PermissionReplySettled({ id, ok, error: trimmedTextOf(error) ?? null }),
    ),
  ),
)

/** The answers of a form, by field. */
const readAnswer = (json: string) => recordOf(JSON.parse(json || '{}')) ?? {}
