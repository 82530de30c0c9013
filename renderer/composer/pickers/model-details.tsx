/*
 * Shows the highlighted model's facts below the list: abilities on one line, hardware and notes on
 * the next, then badges and a warning where there is text for them. It keeps no state and offers
 * the download button only if it is handed `onDownload`.
 */
import { type ModelPickerOption, verifiedModelLine } from '../../base/model-labels.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { Badge } from '../../ui/primitives/badge.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { modelProviderInfo } from './model-provider.ts'

/** What is known of the highlighted model. */
export const ModelDetails = ({ row, onDownload }: { row: ModelPickerOption; onDownload?: () => void }) => {
  // A missing limit becomes 0, which leaves the 'ctx' part out.
  const { contextLimit = 0, hardwareSummary, detailNote } = row
  const verified = verifiedModelLine(row)
  const bootstrap = row.bootstrapStatusText?.trim()
  // Blank text counts as none. Otherwise it is drawn with the role 'status', which lets a screen
  // reader announce it.
  const contention = row.contentionWarningText?.trim()
  // A local model has to declare images to show 'Vision'; for others, and for tools and reasoning,
  // only an explicit false hides the word.
  return (
    <div class="vx-model-details" data-testid="model-picker-details">
      <div>
        <p>
          {joined(
            modelProviderInfo(row).name,
            contextLimit > 0 && `${contextLimit.toLocaleString()} ctx`,
            row.local ? row.supportsImages && 'Vision' : row.supportsImages !== false && 'Images',
            row.supportsTools !== false && 'Tools',
            row.supportsReasoning !== false && 'Reasoning',
          )}
        </p>
        <p>{joined(hardwareSummary, detailNote)}</p>
        {(verified || bootstrap) && (
          <p>
            {verified && (
              <Badge color="success" testId="model-picker-verified-summary">
                {verified}
              </Badge>
            )}
            {bootstrap && (
              <Badge color="info" testId="model-picker-bootstrap-status">
                {bootstrap}
              </Badge>
            )}
          </p>
        )}
        {contention && (
          <p role="status" class="vx-model-warning" data-testid="model-picker-contention-warning">
            <Icon name="warning" size={14} />
            {contention}
          </p>
        )}
      </div>
      {onDownload && (
        <Button variant="soft" size="xs" testId="model-picker-download-local-btn" onClick={onDownload}>
          <Icon name="download" />
          Download
        </Button>
      )}
    </div>
  )
}

/**
 * Drops false, undefined and empty parts first, so no separator is left dangling.
 */
const joined = (...parts: readonly (string | false | undefined)[]) => parts.filter(Boolean).join(' · ')
