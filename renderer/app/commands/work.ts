import { Effect, Layer } from 'effect'
import { recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { decodeJobDetail, decodeSubagentDetail } from '../../host-bridge/agent-work.ts'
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
import { askAgent } from './ask-agent.ts'
import { askHost } from './ask-host.ts'

/** Subagents, background jobs, and what agents ask. */
export const workCommands = Layer.mergeAll(
  FetchAppSubagentDetail.layer(({ subagentId }) =>
    Effect.map(askAgent('getSubagentDetail', { subagentId }), (reply) =>
      AppMsg.SubagentDetailLoaded({ subagent: reply?.ok === true ? decodeSubagentDetail(reply.subagent) : null }),
    ),
  ),
  StopAppSubagent.layer(({ subagentId: id }) =>
    Effect.map(isDone('stopSubagent', { subagentId: id }), (ok) => AppMsg.StopSubagentSettled({ id, ok })),
  ),
  SendAppSubagentMessage.layer(({ subagentId: id, text }) =>
    Effect.map(isDone('sendSubagentMessage', { subagentId: id, text }), (ok) =>
      AppMsg.SubagentMessageSettled({ id, text, ok }),
    ),
  ),
  FetchAppJobDetail.layer(({ jobId }) =>
    Effect.map(askAgent('getJobDetail', { jobId }), (reply) =>
      AppMsg.JobDetailLoaded({ requestedId: jobId, job: reply?.ok === true ? decodeJobDetail(reply.job) : null }),
    ),
  ),
  StopAppJob.layer(({ jobId: id }) =>
    Effect.map(isDone('stopJob', { jobId: id }), (ok) => AppMsg.StopJobSettled({ id, ok })),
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

const isDone = (method: string, params: object) => Effect.map(askAgent(method, params), (reply) => reply?.ok === true)

/** The answers of a form, by field. */
const readAnswer = (json: string) => recordOf(JSON.parse(json || '{}')) ?? {}
