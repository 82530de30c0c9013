/*
 * Shows a background job inside the panel: its status, its command and the output captured so far.
 * The pane fetches nothing itself. The refresh button sends `RefreshedJobDetail` with the job's id
 * through `onMessage`, and new output arrives as a changed `job`. The scroll box is keyed by that
 * id, so another job gets a fresh element instead of inheriting the scroll position.
 */
import { Port } from '#platform/page/index.ts'
import type { BackgroundJobState } from '#shared/contracts/agent-work.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { formatBytes } from '../../base/format.ts'
import { FollowEnd } from '../../session/follow-thread.ts'
import { CommandText } from '../../ui/code/command-text.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { jobStatusLabel } from '../activity/labels.ts'

export interface InlineJobPaneProps {
  readonly job: BackgroundJobState
  /** Its output is being fetched. */
  readonly loading: boolean
  readonly onMessage: (message: AppMsg) => void
}

/** The command of a background job, and what it has written. */
export const InlineJobPane = ({ job, loading, onMessage }: InlineJobPaneProps) => {
  const { id, command, output, outputPreview, outputBytes, outputTruncated, status } = job
  // The preview stands in as long as the output is empty or absent. If both are, `emptyText`
  // explains why.
  const text = output || outputPreview
  return (
    <div class="vx-info-job" data-status={status} data-testid="app-job-pane">
      <div class="vx-info-job-head">
        {jobStatusLabel(job)}
        <Button
          color="secondary"
          variant="ghost"
          size="2xs"
          uniform
          loading={loading}
          testId="app-job-pane-refresh"
          attrs={{ 'aria-label': 'Refresh job output', title: 'Refresh live output' }}
          onClick={() => onMessage(AppMsg.RefreshedJobDetail({ id }))}
        >
          <Icon name="refresh" />
        </Button>
      </div>
      {command.trim() && (
        <code class="vx-info-command" data-testid="app-job-command">
          <span aria-hidden="true">$ </span>
          <CommandText text={command.trim()} />
        </code>
      )}
      {outputTruncated && (
        <p class="vx-info-note" data-testid="app-job-truncated">
          Showing latest tail ({formatBytes(outputBytes)} total)
        </p>
      )}
      <Port of={FollowEnd}>
        <div key={`job-scroll-${id}`} class="vx-info-output" data-testid="app-job-scroll">
          {text ? (
            <pre data-testid="app-job-output">{text}</pre>
          ) : (
            <p data-testid="app-job-output-empty">{emptyText(job, loading)}</p>
          )}
        </div>
      </Port>
    </div>
  )
}

/**
 * `detailLoaded` keeps a refresh from bringing back the loading text: a running job that was
 * loaded once and has written nothing still says "Waiting for output".
 */
function emptyText({ detailLoaded, status }: BackgroundJobState, loading: boolean): string {
  if (loading && !detailLoaded) return 'Loading output'
  return status === 'running' ? 'Waiting for output' : 'No output captured.'
}
