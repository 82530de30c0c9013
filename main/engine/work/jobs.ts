/*
 * Keeps the host's records of background jobs in step with the engine and tells pages when
 * something visible changes. Job events enter through followJob, which also starts a loop that
 * looks for new output while the job runs. Two functions write to the shared map ctx.jobs: one
 * renews the facts about a job and carries its output over, the other renews the output and
 * carries the facts over. Both store a new object, so a record has to be fetched again after any
 * wait.
 */
import { stripVTControlCharacters } from 'node:util'
import { Effect } from 'effect'
import type { JobInfo } from '#platform/engine/index.ts'
import type { BackgroundJobDetail, BackgroundJobRecord } from '#shared/contracts/agent-work.ts'
import { reportFailure, runInBackground } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { resolveConversationForSession, rootSession, sessionFolder } from '../sessions.ts'
import { emitWork } from './subagents.ts'

/** In bytes. */
const keptOutput = 65_536
const longestPreview = 160
/** How long a running job's last line may be an old one. */
const listeningPause = '1 second'

/** Tells of a job that has begun or ended, and of the last thing it said. */
export function followJob(ctx: EngineHostContext, info: JobInfo): void {
  // Must be asked before the upsert, which adds the job; otherwise no job would get a listener.
  const hasBegun = !ctx.jobs.has(info.id)
  const job = upsertBackgroundJob(ctx, info)
  if (!job) return
  emitJobUpdate(ctx, job)
  runInBackground(ctx, 'read-job-output', tellLastLine(ctx, job.id))
  // The loop ends with the job, or with the host through the closing signal.
  if (hasBegun) Effect.runFork(listenToJob(ctx, job.id), { signal: ctx.closing.signal })
}

const listenToJob = Effect.fnUntraced(function* (ctx: EngineHostContext, id: string) {
  // This is a description of the work, run afresh in each round, not a result that is computed
  // once.
  const news = Effect.flatMap(hasPrinted(ctx, id), (printed) => (printed ? tellLastLine(ctx, id) : Effect.void))
  while (ctx.jobs.get(id)?.status === 'running') {
    yield* Effect.sleep(listeningPause)
    yield* reportFailure('read-job-output')(news)
  }
})

/** Whether a job has printed something since it was read. */
const hasPrinted = Effect.fnUntraced(function* (ctx: EngineHostContext, id: string) {
  // A job that is gone or has no shell gives an empty ID, and so counts as silent.
  const { outputBytes, shellId = '' } = ctx.jobs.get(id) ?? {}
  if (!ctx.engine || !shellId) return false
  const { size } = yield* ctx.engine.shell.output({ id: shellId, limit: 0 })
  return size !== outputBytes
})

const tellLastLine = Effect.fnUntraced(function* (ctx: EngineHostContext, id: string) {
  // Taken before the read, which replaces the record. More output with the same last line causes
  // no update.
  const told = ctx.jobs.get(id)?.outputPreview
  const read = yield* readJobOutput(ctx, id)
  if (read && read.outputPreview !== told) emitJobUpdate(ctx, read)
})

const statuses = { running: 'running', completed: 'completed', cancelled: 'stopped', error: 'failed' } as const
const unnamed = {
  shell: 'Background shell',
  image: 'Image generation',
  video: 'Video generation',
  codemode: 'Code task',
}

/** Brings the host's record of a job up to date. Subagents have records of their own. */
export function upsertBackgroundJob(ctx: EngineHostContext, info: JobInfo): BackgroundJobDetail | undefined {
  const { id, kind, command = '', model = '', path = '', sessionID, shellID = '', status, time, title } = info
  if (kind === 'subagent') return
  const shell = ctx.shells.get(shellID)
  const sessionId = rootSession(ctx, sessionID)
  // The engine's job info has no output, so it is carried over; without this, a change of status
  // would blank the preview.
  const { output = '', outputBytes = 0, outputPreview = '', outputTruncated = false } = ctx.jobs.get(id) ?? {}
  const job: BackgroundJobDetail = {
    id,
    sessionId,
    conversationId: resolveConversationForSession(ctx, sessionId),
    kind,
    status: statuses[status],
    title: title || command || path || unnamed[kind],
    command,
    shellId: shellID,
    cwd: shell?.cwd ?? sessionFolder(ctx, sessionID),
    outputPath: shell?.file ?? '',
    pid: shell?.pid ?? null,
    exitCode: shell?.exit ?? null,
    signal: shell?.signal ?? '',
    path,
    model,
    startedAtMs: time.started,
    endedAtMs: time.completed ?? null,
    outputPreview,
    output,
    outputBytes,
    outputTruncated,
  }
  ctx.jobs.set(id, job)
  return job
}

/** Takes the end of what a shell has printed so far into its job. */
export const readJobOutput = Effect.fnUntraced(function* (ctx: EngineHostContext, jobId: string) {
  const { engine } = ctx
  const id = ctx.jobs.get(jobId)?.shellId
  if (!engine || !id) return
  const { size } = yield* engine.shell.output({ id, limit: 0 })
  // With 70,016 bytes printed, reading starts at 4,480; with 100 bytes it starts at 0.
  const end = yield* engine.shell.output({ id, cursor: Math.max(0, size - keptOutput), limit: keptOutput })

  // Fetched again, since the job may have ended or been forgotten during the calls above. An older
  // copy would undo that.
  const job = ctx.jobs.get(jobId)
  if (!job) return
  const output = stripVTControlCharacters(end.output)
  // If the end is blank, the former preview stays.
  const outputPreview = lastLine(output) || job.outputPreview
  const read = { ...job, output, outputPreview, outputBytes: end.size, outputTruncated: end.size > keptOutput }
  ctx.jobs.set(jobId, read)
  const { terminals } = ctx.options
  if (terminals) {
    yield* reportFailure('write-terminal-mirror')(Effect.promise(() => terminals.write(read, ctx.paths.sessions)))
  }
  return read
})

function lastLine(output: string): string {
  // Splitting at carriage returns too makes the latest state of a progress line count: “10%\r90%”
  // gives “90%”.
  const line =
    output
      .split(/[\r\n]/)
      .findLast((line) => line.trim())
      ?.trim() ?? ''
  // A line of 200 characters becomes its first 157 and an ellipsis.
  return line.length > longestPreview ? `${line.slice(0, longestPreview - 3)}…` : line
}

function emitJobUpdate(ctx: EngineHostContext, job: BackgroundJobDetail): void {
  emitWork(ctx, job.sessionId, { kind: 'job_update', job: jobRecord(job) })
}

/**
 * Leaves the bulky output out of what pages get in lists and updates; the preview stays in.
 */
export function jobRecord({
  output,
  outputBytes,
  outputTruncated,
  ...record
}: BackgroundJobDetail): BackgroundJobRecord {
  return record
}

/** The engine has deleted an old shell with its output. */
export function forgetShell(ctx: EngineHostContext, shellId: string): void {
  // Relies on a shell's job being stored under the shell's own ID. It is fetched before the
  // deletion because removing the mirror needs the record.
  const job = ctx.jobs.get(shellId)
  ctx.shells.delete(shellId)
  ctx.jobs.delete(shellId)
  const { terminals } = ctx.options
  if (job && terminals) {
    runInBackground(
      ctx,
      'remove-terminal-mirror',
      Effect.promise(() => terminals.remove(job, ctx.paths.sessions)),
    )
  }
}
