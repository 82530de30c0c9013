/*
 * Shows the forge jobs beside the details of one of them, with a status filter and a form for a
 * new job. `ForgeTab` narrows the list by the filter, picks the selected job out of what remains
 * and passes it to `Job`. Filter, selection and the form's draft live in `model.forge` and are
 * changed by messages, so these components keep no state themselves. Stages come from the job's
 * events, or are worked out from its status when it has none.
 */
import { countOf } from '../../base/format.ts'
import { ForgeJobMode } from '../../cloud/contract/mesh-records.ts'
import { Input } from '../../ui/controls/input.tsx'
import { ExecutionRail, type RailStep } from '../../ui/controls/rows/execution-rail.tsx'
import { Row, RowList } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { SegmentedControl } from '../../ui/controls/segmented-control.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { formatRelativeAge } from '../labels.ts'
import { type Forge, Msg } from '../page-shape.ts'
import { playgroundModelOptions } from '../playground/playground.ts'
import type { MeshForgeJob } from '../records.ts'
import { Awaited, type Shown } from '../view/pieces.tsx'

/**
 * `as const` keeps the values literal. The control reports a plain string, and looking it up in
 * this list gives back a typed filter.
 */
const filters = [
  { value: 'all', label: 'All' },
  { value: 'running', label: 'Running' },
  { value: 'done', label: 'Done' },
  { value: 'failed', label: 'Failed' },
] as const

const modeLabels: Readonly<Record<MeshForgeJob['mode'], string>> = {
  surgical_lora: 'Surgical LoRA',
  jsonl_finetune: 'JSONL Fine-Tune',
}
/**
 * Taken from the contract's list, so the form offers the modes it names, in its order.
 */
const modes = ForgeJobMode.literals.map((value) => ({ value, label: modeLabels[value] }))

/** Models that the network trains further for the account. */
export const ForgeTab = (here: Shown) => {
  const { forge, jobs, now } = here.model
  // Unset means not loaded yet, which differs from an empty list: that one gets its own row
  // further down.
  if (!jobs) return <Awaited {...here} name="jobs" />
  const shown = jobs.filter((job) => isShown(job, forge.filter))
  // Sought among the shown jobs, not all of them. When the filter hides the selected job, the
  // first shown one takes its place, but `selectedId` stays, so the earlier choice returns once
  // the filter lets it through. The result is undefined only if nothing is shown.
  const selected = shown.find(({ jobId }) => jobId === forge.selectedId) ?? shown[0]
  // Without a selected job one row explains why: either there are no jobs at all, or the filter
  // leaves none of them. `formOpen` decides both whether the form is drawn and whether the button
  // reads "Cancel" or "New job".
  return (
    <div class="vx-mesh-stack" data-testid="mesh-tab-forge">
      <div class="vx-mesh-head">
        <SegmentedControl
          size="sm"
          ariaLabel="Job status filter"
          options={filters}
          value={forge.filter}
          testId="mesh-forge-filter"
          onChange={(value) => change(here, { filter: filters.find((known) => known.value === value)?.value })}
        />
        <span class="vx-mesh-space" />
        <Button
          {...(forge.formOpen ? ({ color: 'secondary', variant: 'ghost' } as const) : {})}
          size="sm"
          testId="mesh-forge-new-toggle"
          onClick={() => change(here, { formOpen: !forge.formOpen })}
        >
          {forge.formOpen ? 'Cancel' : 'New job'}
        </Button>
      </div>
      {forge.formOpen && <NewJob {...here} />}
      {selected ? (
        <div class="vx-mesh-jobs">
          <RowList label="Forge jobs">
            {shown.map((job) => (
              <Row
                key={job.jobId}
                size="settings"
                ring={ringOf(job)}
                title={job.name}
                subtitle={`${modeLabels[job.mode]}, ${formatRelativeAge(job.createdAtMs, now)}`}
                selected={job === selected}
                mainTestId={`mesh-forge-job-${job.jobId}`}
                onSelect={() => here.send(Msg.SelectedForgeJob({ id: job.jobId }))}
              />
            ))}
          </RowList>
          <Job {...here} job={selected} />
        </div>
      ) : (
        <SettingsSection
          title="Forge jobs"
          hideTitle
          rows={
            <Row
              size="settings"
              ring={{}}
              {...(jobs.length === 0
                ? { title: 'No forge jobs', subtitle: 'Queue a LoRA or JSONL run.' }
                : { title: 'No matching jobs', subtitle: 'Try another filter.' })}
              testId="mesh-forge-empty"
            />
          }
        />
      )}
    </div>
  )
}

/**
 * The handler merges these into `model.forge`, so a caller names just the fields that change.
 */
const change = ({ send }: Shown, changes: Partial<Forge>) => send(Msg.ChangedForge({ changes }))

/**
 * A queued job also passes as running, since the filter has no choice of its own for it. It
 * appears under All and Running, but not under Done or Failed.
 */
const isShown = ({ status }: MeshForgeJob, filter: Forge['filter']) =>
  filter === 'all' || status === filter || (filter === 'running' && status === 'queued')

/**
 * Waiting and working jobs are told apart by state, finished ones by tone: `failed` gives an
 * alert, and what is left gives ok.
 */
function ringOf({ status }: MeshForgeJob): StatusRingProps {
  if (status === 'running') return { state: 'working' }
  if (status === 'queued') return { state: 'idle' }
  return { state: 'semantic', tone: status === 'failed' ? 'alert' : 'ok' }
}

/**
 * Fields write to `model.forge` as they are edited, so closing the form with the toggle keeps the
 * draft. That is also why the submit message carries no data: its handler reads name, base model
 * and mode from the model.
 */
const NewJob = (here: Shown) => {
  const { model, send } = here
  const { baseModel, mode, name } = model.forge
  const isBusy = model.working.includes('job')
  return (
    <form
      class="vx-mesh-form"
      data-testid="mesh-forge-new-form"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault()
        // A form can be submitted from the keyboard as well as by its button, so the check stands
        // here. It keeps a second job from being ordered while the first request is under way.
        if (!isBusy) send(Msg.ClickedCreateForgeJob())
      }}
    >
      <Input
        value={name}
        size="sm"
        placeholder="Adapter name"
        ariaLabel="Adapter name"
        disabled={isBusy}
        testId="mesh-forge-new-name"
        attrs={{ autofocus: true }}
        onInput={(text) => change(here, { name: text })}
      />
      <SelectControl
        value={baseModel}
        items={playgroundModelOptions(model.overview)}
        ariaLabel="Base model"
        testId="mesh-forge-new-base-model"
        onPicked={({ value }) => change(here, { baseModel: value })}
      />
      <SegmentedControl
        size="sm"
        ariaLabel="Training mode"
        options={modes}
        value={mode}
        testId="mesh-forge-new-mode"
        onChange={(value) => change(here, { mode: modes.find((known) => known.value === value)?.value })}
      />
      <Button type="submit" size="sm" loading={isBusy} testId="mesh-forge-queue">
        Queue
      </Button>
    </form>
  )
}

/**
 * Test sends the whole job, because its handler needs both the name and the base model. A job
 * without a manifest name shows "Pending" in its place.
 */
const Job = ({ job, send }: Shown & { job: MeshForgeJob }) => (
  <section class="vx-mesh-job" aria-label={job.name} data-testid="mesh-forge-inspector">
    <div class="vx-mesh-head">
      <h2>{job.name}</h2>
      <p>{job.baseModel}</p>
      <Button
        color="secondary"
        variant="outline"
        size="sm"
        testId="mesh-forge-test"
        onClick={() => send(Msg.ClickedTestForgeJob({ job }))}
      >
        Test
      </Button>
    </div>
    <dl class="vx-mesh-facts">
      <Fact name="Mode" value={modeLabels[job.mode]} />
      <Fact name="Tokens" value={tokensText(job.trainedTokens)} />
      <Fact name="Epochs" value={`${job.epochs}`} />
      <Fact name="Manifest" value={job.manifestName ?? 'Pending'} />
    </dl>
    <ExecutionRail label="Job stages" testId="mesh-forge-stages" items={stagesOf(job)} />
  </section>
)

const Fact = ({ name, value }: { name: string; value: string }) => (
  <div>
    <dt>{name}</dt>
    <dd>{value}</dd>
  </div>
)

/**
 * Large counts are shortened: 2,340,000 becomes "2.3M", 45,600 becomes "46k" and 999 stays "999".
 */
function tokensText(count: number): string {
  if (count >= 1e6) return `${(count / 1e6).toFixed(1)}M`
  return count >= 1000 ? `${Math.round(count / 1000)}k` : `${count}`
}

/** As the network tells them, or as they follow from where the job stands. */
function stagesOf({ epochs, events, jobId, manifestName, status }: MeshForgeJob): readonly RailStep[] {
  // Reported events win outright; they are not mixed with the derived stages below.
  if (events.length > 0) {
    // The index keeps two events with the same stage name apart, and the job id does so for events
    // of different jobs.
    return events.map(({ stage, state, summary }, index) => ({ id: `${jobId}-${index}`, title: stage, state, summary }))
  }
  // A queued job has all three stages pending. Once it has left the queue, the dataset check
  // counts as done and training takes over the job's own status, so a failed job reads done,
  // failed, pending. Signing is done only when the whole job is.
  const isQueued = status === 'queued'
  return [
    { id: 'check', title: 'Dataset check', state: isQueued ? 'pending' : 'done' },
    { id: 'train', title: 'Adapter train', state: isQueued ? 'pending' : status, summary: countOf(epochs, 'epoch') },
    {
      id: 'sign',
      title: 'Sign manifest',
      state: status === 'done' ? 'done' : 'pending',
      summary: manifestName ?? undefined,
    },
  ]
}
