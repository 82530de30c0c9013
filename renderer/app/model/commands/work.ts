/*
 * Declares typed requests that handlers can hand to the host; each carries ids in its payload and
 * names the one message that brings its outcome back into the program.
 */
import { hostCommand } from '#platform/page/index.ts'
import type { PermissionReply } from '#shared/contracts/questions.ts'
import type { AppMsg } from '../messages.ts'

/** Subagents, background jobs, and what agents ask. */

export const FetchAppSubagentDetail = hostCommand<{ subagentId: string }, AppMsg<'SubagentDetailLoaded'>>(
  'vantrel/FetchAppSubagentDetail',
)

export const StopAppSubagent = hostCommand<{ subagentId: string }, AppMsg<'StopSubagentSettled'>>(
  'vantrel/StopAppSubagent',
)

export const SendAppSubagentMessage = hostCommand<
  { subagentId: string; text: string },
  AppMsg<'SubagentMessageSettled'>
>('vantrel/SendAppSubagentMessage')

export const FetchAppJobDetail = hostCommand<{ jobId: string }, AppMsg<'JobDetailLoaded'>>('vantrel/FetchAppJobDetail')

export const StopAppJob = hostCommand<{ jobId: string }, AppMsg<'StopJobSettled'>>('vantrel/StopAppJob')

/**
 * `cancel` must be given, while `answerJson` may be absent; the type doesn't tie the two together,
 * so the caller has to keep them consistent.
 */
export const ReplyQuestion = hostCommand<
  { id: string; sessionId: string; cancel: boolean; answerJson?: string },
  AppMsg<'QuestionReplySettled'>
>('vantrel/ReplyQuestion')

/**
 * Has no `cancel` as a question does: whatever is replied has to be a `PermissionReply`.
 */
export const ReplyPermission = hostCommand<
  { id: string; sessionId: string; decision: PermissionReply },
  AppMsg<'PermissionReplySettled'>
>('vantrel/ReplyPermission')
