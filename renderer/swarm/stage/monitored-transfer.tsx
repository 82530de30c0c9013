/*
 * Draws one transfer from a summary as a row that opens to show its details. Whether it is open is
 * the owner's state: the row only calls onToggle. Row and details both take their progress from
 * progressOf, so they can't disagree.
 */
import type { SwarmSummaryTorrent } from '#shared/contracts/swarm-summary.ts'
import { formatBytes, formatBytesPerSec } from '../../base/format.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { swarmTransferStateLabel } from '../transfer-ring.ts'
import { progressText } from '../transfer-texts.ts'

interface MonitoredTransferProps {
  readonly transfer: SwarmSummaryTorrent
  readonly isOpen: boolean
  readonly onToggle: () => void
}

/** A model file on another computer, and what is known of it. */
export const MonitoredTransfer = ({ transfer, isOpen, onToggle }: MonitoredTransferProps) => {
  const { id, state, displayName, totalBytes } = transfer
  // Ties the row to its details through controls and id; both must use the same string.
  const detailsId = `swarm-readonly-details-${id}`
  return (
    <>
      <Row
        size="settings"
        title={displayName}
        ring={{ ...swarmTransferStateLabel(state), decorative: false }}
        subtitle={state === 'error' ? 'Failed' : progressText(progressOf(transfer), totalBytes)}
        subtitleTone={state === 'error' ? 'alert' : 'muted'}
        expanded={isOpen}
        controls={detailsId}
        testId={`swarm-readonly-row-${id}`}
        onSelect={onToggle}
      />
      {isOpen && (
        // biome-ignore lint/a11y/useSemanticElements: stands in a list of rows
        <div id={detailsId} class="vx-swarm-monitor-details" role="listitem" data-testid={detailsId}>
          <ul class="vx-swarm-monitor-facts">
            {factsOf(transfer).map((fact) => (
              <li key={fact}>{fact}</li>
            ))}
          </ul>
          <Hash {...transfer} />
        </div>
      )}
    </>
  )
}

/** 0 to 1. */
function progressOf({ state, totalBytes, verifiedBytes }: SwarmSummaryTorrent): number {
  // Avoids dividing by zero while the size is unknown; a seeding transfer then counts as whole.
  if (totalBytes <= 0) return state === 'seeding' ? 1 : 0
  // 300 of 1200 bytes gives 0.25; more verified bytes than the total still give 1.
  return Math.min(1, verifiedBytes / totalBytes)
}

/**
 * Keyed by the values of sourceMix: a new value there needs a text here.
 */
const sources = { lan: 'LAN', swarm: 'Driftmark Swarm', 'swarm+hf': 'Swarm + HF', hf: 'HF' } as const

function factsOf(transfer: SwarmSummaryTorrent): readonly string[] {
  const { state, totalBytes, verifiedBytes, uploadedBytes, pieceCount = 0 } = transfer
  // Seeding with all bytes verified also counts, even without the merkleVerified flag.
  const isVerified = transfer.merkleVerified || (state === 'seeding' && totalBytes > 0 && verifiedBytes >= totalBytes)
  // Measured against the full size, not against what has arrived: 1536 bytes uploaded of a
  // 1024-byte file reads '1.50x'.
  const ratio = totalBytes > 0 ? uploadedBytes / totalBytes : 0
  // Rounded, so 997 of 1000 bytes already reads 100%.
  const percent = Math.round(progressOf(transfer) * 100)
  return [
    `Source: ${sources[transfer.sourceMix]}`,
    `${formatBytes(verifiedBytes)} / ${formatBytes(totalBytes)} (${percent}%)`,
    `↓ ${formatBytesPerSec(transfer.downloadBytesPerSec)} · ↑ ${formatBytesPerSec(transfer.uploadBytesPerSec)}`,
    `Peers ${transfer.connectedPeers} (${transfer.seeders} seed) · ratio ${ratio.toFixed(2)}x`,
    `${transfer.edition.toUpperCase()} · Merkle: ${isVerified ? 'verified (BEP 52)' : 'verifying pieces'}`,
    ...(pieceCount > 0 ? [`Pieces: ${pieceCount}`] : []),
    `Uploaded: ${formatBytes(uploadedBytes)}`,
  ]
}

/**
 * Shortens only the visible text; the tooltip and the copy button keep the full hash.
 */
const SHOWN_DIGITS = 16

const Hash = ({ id, btmh, btih }: SwarmSummaryTorrent) => {
  // btmh is preferred when there are both, and the label in front follows the same choice.
  const hash = btmh ?? btih
  if (!hash) return null
  return (
    <p class="vx-swarm-monitor-hash">
      <span title={hash}>{`${btmh ? 'btmh' : 'btih'}: ${hash.slice(0, SHOWN_DIGITS)}…`}</span>
      <CopyButton copyValue={hash} label="Copy" copiedLabel="Copied" size="xs" testId={`swarm-readonly-copy-${id}`} />
    </p>
  )
}
