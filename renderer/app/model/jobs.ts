import type { BackgroundJobRecord, BackgroundJobState } from '#shared/contracts/agent-work.ts'

/** Keeps the list of background jobs. Records are pushed without output; that is fetched. */

/** The list with a record that was pushed. */
export function upsertJobSummary(
  jobs: readonly BackgroundJobState[],
  record: BackgroundJobRecord,
): readonly BackgroundJobState[] {
  const known = jobs.find(({ id }) => id === record.id)
  return sortJobs([...jobs.filter((job) => job !== known), mergeJob(known, record)])
}

/** The jobs of a whole list that was pushed; those that it lacks are gone. */
export function mergeJobList(
  jobs: readonly BackgroundJobState[],
  records: readonly BackgroundJobRecord[],
): readonly BackgroundJobState[] {
  const byId = new Map(jobs.map((job) => [job.id, job]))
  return sortJobs(records.map((record) => mergeJob(byId.get(record.id), record)))
}

/** The list with a job that was fetched with its output. */
export function upsertJob(
  jobs: readonly BackgroundJobState[],
  detail: BackgroundJobState,
): readonly BackgroundJobState[] {
  const known = jobs.find(({ id }) => id === detail.id)
  const { outputBytes, outputTruncated } = detail
  // An answer without text doesn't take back what is known, unless the job has written nothing.
  const output = detail.output || outputBytes === 0 ? detail.output : (known?.output ?? '')
  const job = { ...mergeJob(known, detail), output, outputBytes, outputTruncated, detailLoaded: true }
  return sortJobs([...jobs.filter((other) => other !== known), job])
}

const sortJobs = (jobs: readonly BackgroundJobState[]) =>
  jobs.toSorted(
    (a, b) => Number(b.status === 'running') - Number(a.status === 'running') || b.startedAtMs - a.startedAtMs,
  )

/** What a record leaves empty keeps the value that is known. */
function mergeJob(known: BackgroundJobState | undefined, record: BackgroundJobRecord): BackgroundJobState {
  const { output = '', outputBytes = 0, outputTruncated = false, detailLoaded = false } = known ?? {}
  const fetched = { output, outputBytes, outputTruncated, detailLoaded }
  if (!known) return { ...record, ...fetched }
  return {
    ...record,
    title: record.title || known.title,
    command: record.command || known.command,
    shellId: record.shellId || known.shellId,
    cwd: record.cwd || known.cwd,
    outputPath: record.outputPath || known.outputPath,
    signal: record.signal || known.signal,
    path: record.path || known.path,
    model: record.model || known.model,
    outputPreview: record.outputPreview || known.outputPreview,
    startedAtMs: record.startedAtMs || known.startedAtMs,
    pid: record.pid ?? known.pid,
    exitCode: record.exitCode ?? known.exitCode,
    endedAtMs: record.endedAtMs ?? known.endedAtMs,
    ...fetched,
  }
}
