/*
 * Lists a conversation's files together with the totals of what has changed, a button for the pull
 * request or the diff, and the preview of a chosen file. It holds no state: expansion, selection
 * and preview arrive as props, and clicks go back through the callbacks. The totals feed both the
 * header and the action button, and the list of files decides whether the diff button may show.
 */
import { DiffCounts } from '../../ui/code/diff-parts.tsx'
import { Row, RowList } from '../../ui/controls/rows/row.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { ChatInfoPreview, type ChatInfoPreviewProps } from './chat-info-preview.tsx'
import { InfoSection } from './info-section.tsx'
import type { ChatInfoOutputItem, FileKind } from './output-item.ts'

export interface ChatInfoFile extends ChatInfoOutputItem {
  /**
   * Marks the row as selected by itself. Otherwise a row is selected when its path equals that of
   * the preview.
   */
  readonly active?: boolean
  readonly onSelect?: () => void
}

/** All that has changed in the working folder. */
export interface ChatInfoChanges {
  readonly additions: number
  readonly deletions: number
  readonly changedFileCount: number
  readonly prUrl?: string | null
  /**
   * Without a number, the button reads "View PR".
   */
  readonly prNumber?: number | null
  readonly onOpenPrUrl?: () => void
  /**
   * Used only when there is no pull request button and no file is listed.
   */
  readonly onInspectChanges?: () => void
}

export interface OutputsSectionProps {
  readonly files: readonly ChatInfoFile[]
  readonly filesExpanded?: boolean
  readonly changes?: ChatInfoChanges
  readonly preview?: ChatInfoPreviewProps
  /**
   * Without it no toggle is drawn, however many files there are.
   */
  readonly onToggleFilesExpanded?: () => void
}

/**
 * Rows shown while collapsed. The toggle needs more than this: five files have none, six do.
 */
const FILES_SHOWN = 5

export const OutputsSection = (props: OutputsSectionProps) => {
  const { files, filesExpanded = false, changes, preview, onToggleFilesExpanded } = props
  // A file can change without any line counts, so 0 added, 0 deleted and 1 changed file still make
  // a change. Totals that are all 0 count as none.
  const hasChanges = changes !== undefined && changes.additions + changes.deletions + changes.changedFileCount > 0
  if (files.length === 0 && !hasChanges && !preview) return null
  return (
    <InfoSection
      title="Files & Outputs"
      testId="right-sidebar-outputs"
      aside={hasChanges && <ChangesSummary {...changes} />}
    >
      {changes && <ChangesAction {...changes} canInspect={hasChanges && files.length === 0} />}
      {files.length > 0 && (
        <RowList label="Files" dividers={false}>
          {(filesExpanded ? files : files.slice(0, FILES_SHOWN)).map((file) => (
            <FileRow key={file.id} file={file} selected={file.active || file.path === preview?.path} />
          ))}
        </RowList>
      )}
      {files.length > FILES_SHOWN && onToggleFilesExpanded && (
        <Button
          color="secondary"
          variant="ghost"
          size="xs"
          testId="right-sidebar-outputs-toggle"
          onClick={onToggleFilesExpanded}
        >
          {filesExpanded ? 'Show less' : 'Show more'}
        </Button>
      )}
      {preview && <ChatInfoPreview {...preview} />}
    </InfoSection>
  )
}

/**
 * The file count disappears at 0, but the added and deleted lines are shown even then. Digits are
 * grouped by the browser's locale.
 */
const ChangesSummary = ({ additions, deletions, changedFileCount }: ChatInfoChanges) => (
  <span class="vx-info-aside" data-testid="right-sidebar-changes-summary">
    {changedFileCount > 0 && <span>± {changedFileCount}</span>}
    <span class="vx-diff-count" data-kind="add">
      +{additions.toLocaleString()}
    </span>
    <span class="vx-diff-count" data-kind="del">
      −{deletions.toLocaleString()}
    </span>
  </span>
)

/**
 * At most one button: the pull request comes first, and the diff is offered only if that one can't
 * be drawn.
 */
const ChangesAction = ({ canInspect, ...changes }: ChatInfoChanges & { canInspect: boolean }) => {
  const { prUrl, prNumber, onOpenPrUrl, onInspectChanges } = changes
  if (prUrl && onOpenPrUrl) {
    return (
      <Button color="secondary" variant="outline" size="xs" testId="right-sidebar-view-pr-btn" onClick={onOpenPrUrl}>
        {prNumber ? `PR #${prNumber}` : 'View PR'}
      </Button>
    )
  }
  return canInspect && onInspectChanges ? (
    <Button
      color="secondary"
      variant="outline"
      size="xs"
      testId="right-sidebar-inspect-changes-btn"
      onClick={onInspectChanges}
    >
      View diff
    </Button>
  ) : null
}

/**
 * The Record type demands an icon for each FileKind, so a new kind doesn't compile until it has
 * one here.
 */
const fileIcons: Readonly<Record<FileKind, IconName>> = {
  image: 'image',
  video: 'play',
  code: 'file-code',
  doc: 'file-text',
  file: 'file-text',
}

/**
 * Line counts appear only for files from the diff, and a missing count is 0: 3 additions alone are
 * enough to show them. The title is just the name, so the tooltip tells the path.
 */
const FileRow = ({ file, selected }: { file: ChatInfoFile; selected: boolean }) => {
  const { name, path, kind, source, additions = 0, deletions = 0, onSelect } = file
  return (
    <Row
      icon={fileIcons[kind]}
      title={name}
      tooltip={path}
      selected={selected}
      className="vx-info-file"
      control={
        source === 'diff' && additions + deletions > 0 && <DiffCounts additions={additions} deletions={deletions} />
      }
      mainTestId={`right-sidebar-output-${name}`}
      onSelect={onSelect}
    />
  )
}
