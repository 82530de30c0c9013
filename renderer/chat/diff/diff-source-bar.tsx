/*
 * Draws the choices of what the diff is taken from: tabs for the source, a select for the
 * repository, and a select for the turn, base branch or commit that goes with the source. Each
 * part is left out when it would offer nothing to choose. Picking sends a message and changes
 * nothing here; the marked entry follows the props.
 */
import type { DiffSource } from '../../session/workspace.ts'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { type DiffPanelShape, Msg, type Send } from './shape.ts'

/**
 * The tabs keep this order, whatever the order of the sources in the props.
 */
const diffSourceTabs: readonly { readonly id: DiffSource; readonly label: string }[] = [
  { id: 'turn', label: 'Turn' },
  { id: 'uncommitted', label: 'Uncommitted' },
  { id: 'branch', label: 'Branch' },
  { id: 'commit', label: 'Commits' },
]

interface SourceProps {
  readonly props: DiffPanelShape['props']
  readonly send: Send
}

/** Which changes are shown. */
export const DiffSourceBar = ({ props, send }: SourceProps) => {
  const { diffSource = 'uncommitted', sources, repos = [], activeRepoDir = '' } = props
  // Undefined for uncommitted changes, and for a source whose list is still empty; the second row
  // is then not drawn.
  const reference = referenceChoice({ props, send })
  // Without a list of sources all four are offered. If a single one is left, the row of tabs
  // disappears.
  const tabs = diffSourceTabs.filter(({ id }) => !sources || sources.includes(id))
  return (
    <>
      {tabs.length > 1 && (
        <div class="vx-diff-source-tabs" role="tablist" aria-label="Diff source" data-testid="diff-source-tabs">
          {tabs.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              role="tab"
              class="vx-diff-source-tab"
              aria-selected={id === diffSource}
              data-active={id === diffSource ? '' : undefined}
              data-testid={`diff-source-${id}`}
              onClick={() => send(Msg.SelectedSource({ source: id }))}
            >
              {label}
            </button>
          ))}
        </div>
      )}
      {repos.length > 1 && (
        <Choice
          label="Filter repository"
          testId="diff-repo-select"
          value={activeRepoDir}
          items={[
            { value: '', label: `All repos (${repos.length})` },
            ...repos.map(({ dir, fileCount }) => ({ value: dir, label: `${dir} (${fileCount})` })),
          ]}
          onPick={(repoDir) => send(Msg.ChangedRepo({ repoDir }))}
        />
      )}
      {reference && (
        <div class="vx-diff-subbar">
          <Choice {...reference} />
        </div>
      )}
    </>
  )
}

/** What the changes are measured against, where a source has several. */
function referenceChoice({ props, send }: SourceProps): ChoiceProps | undefined {
  // The source has no default here, unlike in the bar: when it is left out, no branch below
  // applies, which is also the outcome for uncommitted.
  const { diffSource, turns = [], availableBaseRefs: bases = [], commits = [] } = props
  // Without a chosen turn the select stands on the last one in the list. Long prompts are cut to
  // 48 characters, and a turn without a preview is labelled by its number alone.
  if (diffSource === 'turn' && turns.length > 0) {
    return {
      label: 'Select turn checkpoint',
      testId: 'diff-turn-select',
      value: props.turnId ?? turns.at(-1)?.turnId,
      items: turns.map(({ turnId, ordinal, promptPreview }) => ({
        value: turnId,
        label: promptPreview ? `Turn #${ordinal} — ${promptPreview.slice(0, 48)}` : `Turn #${ordinal}`,
      })),
      onPick: (turnId) => send(Msg.ChangedTurn({ turnId })),
    }
  }
  // Without a chosen base the first available one is shown as selected. This is display only: no
  // message goes out until something is picked.
  if (diffSource === 'branch' && bases.length > 0) {
    return {
      label: 'Select base branch',
      testId: 'diff-base-select',
      value: props.baseRef ?? bases[0],
      items: bases.map((base) => ({ value: base, label: base })),
      onPick: (baseRef) => send(Msg.ChangedBaseRef({ baseRef })),
    }
  }
  // Falls back to the first commit, where turns fall back to the last. The full sha is the value
  // that is sent, while the label has the short one and up to 60 characters of the subject.
  if (diffSource === 'commit' && commits.length > 0) {
    return {
      label: 'Select commit',
      testId: 'diff-commit-select',
      value: props.commitSha ?? commits[0]?.sha,
      items: commits.map(({ sha, shortSha, subject }) => ({
        value: sha,
        label: `${shortSha} — ${subject.slice(0, 60)}`,
      })),
      onPick: (commitSha) => send(Msg.ChangedCommit({ commitSha })),
    }
  }
}

interface ChoiceProps {
  readonly label: string
  readonly testId: string
  readonly value: string | undefined
  readonly items: readonly { readonly value: string; readonly label: string }[]
  readonly onPick: (value: string) => void
}

/**
 * Unpacks the picked item, so that callers deal with its value alone.
 */
const Choice = ({ label, testId, value, items, onPick }: ChoiceProps) => (
  <SelectControl
    className="vx-diff-select"
    size="xs"
    ariaLabel={label}
    testId={testId}
    value={value}
    items={items}
    onPicked={(picked) => onPick(picked.value)}
  />
)
