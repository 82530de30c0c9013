import { Effect } from 'effect'
import type { EngineApi } from '#platform/engine/index.ts'
import type { BackgroundJobDetail, BackgroundJobRecord } from '#shared/contracts/agent-work.ts'
import { reportFailure } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { engineOr, outcomeOf, Refusal } from '../operations/outcome.ts'
import { resolveConversationForSession } from '../sessions.ts'
import { startEngine } from '../start.ts'
import { resolveConversationRootSession } from './conversation-root.ts'
import { jobRecord, readJobOutput, upsertBackgroundJob } from './jobs.ts'

/** At the same time. */
const readOutputs = 8

/** All jobs of a conversation, those that run first, then the latest. Pages get the list as well. */
export const hydrateJobsForConversation = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  conversationId = '',
): Effect.fn.Return<readonly BackgroundJobRecord[]> {
  const shown = conversationId.trim() || ctx.activeConversationId
  const root = yield* reportFailure('list-jobs')(
    Effect.gen(function* () {
      const engine = yield* startEngine(ctx)
      const sessionID = yield* resolveConversationRootSession(ctx, engine, shown)
      if (sessionID) yield* learnJobs(ctx, engine, { sessionID, descendants: true })
      return sessionID
    }),
  )
  // A fork takes the conversation along, but not what the original has left running.
  const conversation = root ? resolveConversationForSession(ctx, root) : ''
  const ofRoot = () =>
    [...ctx.jobs.values()].filter(
      ({ conversationId, sessionId }) => sessionId === root || (conversation && conversationId === conversation),
    )
  const unread = ofRoot().filter(({ outputPreview, status }) => status === 'running' || !outputPreview)
  yield* Effect.forEach(unread, ({ id }) => reportFailure('read-job-output')(readJobOutput(ctx, id)), {
    concurrency: readOutputs,
    discard: true,
  })
  const isOver = ({ status }: BackgroundJobDetail) => Number(status !== 'running')
  const jobs = ofRoot()
    .sort((a, b) => isOver(a) - isOver(b) || b.startedAtMs - a.startedAtMs)
    .map(jobRecord)
  ctx.emit({ kind: 'jobs_sync', parentSessionId: root ?? '', jobs, conversationId: shown })
  return jobs
})

/** A job with the end of its output; null for one that isn't there any more. */
export const getJobDetail = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  jobId: string,
): Effect.fn.Return<BackgroundJobDetail | null> {
  const id = jobId.trim()
  yield* reportFailure('get-job-detail')(
    Effect.gen(function* () {
      const engine = yield* startEngine(ctx)
      if (!ctx.jobs.has(id)) yield* learnJobs(ctx, engine)
      yield* readJobOutput(ctx, id)
    }),
  )
  return ctx.jobs.get(id) ?? null
})

/** The engine tells of the job's end by an event. */
export const stopJob = Effect.fnUntraced(function* (ctx: EngineHostContext, jobId: string) {
  const id = jobId.trim()
  if (!id) return yield* new Refusal({ message: 'Background job ID is required.' })
  const engine = yield* engineOr(ctx, 'Engine not started.')
  yield* engine.experimental.job.cancel({ id })
  return {}
}, outcomeOf)

/** Takes over what the engine knows, also from before the program started. */
const learnJobs = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  of?: Parameters<EngineApi['experimental']['job']['list']>[0],
) {
  const { data } = yield* engine.shell.list()
  for (const shell of data) ctx.shells.set(shell.id, shell)
  for (const job of yield* engine.experimental.job.list(of)) upsertBackgroundJob(ctx, job)
})
