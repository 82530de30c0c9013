/*
 * Keeps the job list and the forge form in step with what the person does and what the network
 * answers. Creating a job begins the work 'job', sends the order and, on success, selects the new
 * job and reloads the list. Single jobs from an answer go through `withJob`, so one that is
 * already listed is replaced, not doubled.
 */
import { set } from '#platform/page/index.ts'
import { CreateForgeJob, FetchForgeJobDetail } from '../commands.ts'
import { type ForgeMessages, type MeshHandlers, type MeshPageModel, Msg } from '../page-shape.ts'
import type { MeshForgeJob } from '../records.ts'
import { begin, end, failure, goTo, info, load, loaded, success } from '../steps.ts'

export const forgeHandlers: MeshHandlers<ForgeMessages> = {
  SettledForgeJobs: (model, { answer }) => loaded(model, 'jobs', answer, ({ jobs }) => ({ jobs })),
  // Merged one level down, so the fields of `forge` that `changes` leaves out survive.
  ChangedForge: (model, { changes }) => set(model, { forge: set(model.forge, changes) }),
  // The selection moves at once, before the detail has come.
  SelectedForgeJob: (model, { id }) => [
    set(model, { forge: set(model.forge, { selectedId: id }) }),
    FetchForgeJobDetail({ id }).as((answer) => Msg.SettledForgeJobDetail({ answer })),
  ],
  // The list tells of it too, so nobody misses an answer that doesn't come.
  SettledForgeJobDetail: (model, { answer: { value } }) =>
    value ? set(model, { jobs: withJob(model, value) }) : model,

  ClickedCreateForgeJob: (model) => {
    const { name, baseModel, mode } = model.forge
    // A name of blanks trims to nothing and ends here with a warning: no work is begun and no
    // request is sent.
    if (!name.trim()) return set(model, { notice: { tone: 'warning', text: 'Enter an adapter name first.' } })
    const ordered = CreateForgeJob({ name: name.trim(), baseModel, mode })
    return [begin(model, 'job'), ordered.as((answer) => Msg.SettledCreateForgeJob({ answer }))]
  },
  SettledCreateForgeJob: (model, { answer: { value: job, error } }) => {
    // The form is left open with its draft, so the person can try again without typing it anew.
    if (!job) return end(model, 'job', failure(error))
    // Only the name is cleared; base model and mode stay for the next job.
    const forge = set(model.forge, { formOpen: false, name: '', selectedId: job.jobId })
    return load(set(end(model, 'job', success('Forge job queued.')), { forge, jobs: withJob(model, job) }), 'jobs')
  },

  // This runs nothing. It fills the playground with a prompt and the job's base model, and the
  // notice says that it is the base model.
  ClickedTestForgeJob: (model, { job: { name, baseModel } }) => {
    const prompt = `Evaluate adapter ${name} on a concise test task.`
    const tried = set(model, { playground: set(model.playground, { model: baseModel, prompt }) })
    return goTo(tried, 'playground', info(`Playground has the base model of ${name}.`))
  },
}

/** In its place, or before all others. */
function withJob({ jobs }: MeshPageModel, job: MeshForgeJob): readonly MeshForgeJob[] {
  // A list not loaded yet counts as empty. The -1 of `findIndex` must be caught first, since
  // `with(-1, job)` would replace the last entry. `with` returns a copy, so the array in the model
  // stays unchanged.
  const known = jobs ?? []
  const index = known.findIndex(({ jobId }) => jobId === job.jobId)
  return index < 0 ? [job, ...known] : known.with(index, job)
}
