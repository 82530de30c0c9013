/*
 * Turns the raw counters of a model's download into a phase, a whole percentage and a line of
 * text, and draws them as a progress bar. `transferOf` does the reckoning for one variant and
 * `LocalModelProgress` only displays its result. The rounding and the wording of amounts are
 * exported so that other notices show the same figures.
 */
import type { LocalModelSnapshot, LocalModelVariantView } from '#shared/contracts/local-model.ts'
import { formatBytes, formatBytesPerSec, formatEtaSeconds } from '../../base/format.ts'

/** A model's file on its way to this machine. */
export interface LocalModelTransfer {
  readonly phase: 'downloading' | 'verifying' | 'paused'
  /** A whole number from 0 to 100. */
  readonly percent: number
  /** "1.50 GB of 3.00 GB", and while it comes how fast and how long still. */
  readonly amount: string
}

/** Null while the variant is neither loaded nor checked. */
export function transferOf(
  { download }: LocalModelSnapshot,
  variant: LocalModelVariantView | undefined,
): LocalModelTransfer | null {
  if (!variant) return null
  const isOwn = download.variantId === variant.id
  // The variant's state and its download's phase may differ; the order of the list below decides.
  // With "paused" and "downloading" together the result is "downloading".
  const states = [variant.state, isOwn ? download.phase : 'idle']
  const phase = (['downloading', 'verifying', 'paused'] as const).find((known) => states.includes(known))
  if (!phase) return null
  // The download's live counters belong to one variant only; another variant falls back to its own
  // stored figures.
  const { downloadedBytes: done, totalBytes: total } = isOwn
    ? download
    : { downloadedBytes: variant.downloadedBytes, totalBytes: variant.expectedBytes }
  // An unknown total gives 0 instead of a division by zero; 1 GB of 4 GB gives 25.
  const share = total > 0 ? (done / total) * 100 : 0
  return {
    phase,
    percent: wholePercent(isOwn ? (phase === 'verifying' ? download.verifyPct : download.pct) : share),
    amount: [amountOf(done, total), ...(isOwn && phase === 'downloading' ? paceOf(download) : [])].join(' · '),
  }
}

function paceOf({ bytesPerSec, etaSeconds }: LocalModelSnapshot['download']): string[] {
  const eta = formatEtaSeconds(etaSeconds)
  // Without a speed the remaining time is dropped too.
  return bytesPerSec > 0 ? [formatBytesPerSec(bytesPerSec), ...(eta ? [`${eta} left`] : [])] : []
}

/**
 * 99.6 becomes 100, and figures outside the range are held at 0 or 100.
 */
export const wholePercent = (percent: number): number => Math.min(100, Math.max(0, Math.round(percent)))

export const amountOf = (done: number, total: number): string => `${formatBytes(done)} of ${formatBytes(total)}`

/** The same with different test ids, which begin with `idPrefix`. */
export const LocalModelProgress = ({ transfer, idPrefix }: { transfer: LocalModelTransfer; idPrefix: string }) => {
  const { phase, percent, amount } = transfer
  const meta = phase === 'verifying' ? 'Verifying' : phase === 'paused' ? `Paused · ${amount}` : amount
  return (
    <div class="vx-transfer">
      <div
        class="vx-transfer-bar"
        role="progressbar"
        aria-label={phase === 'verifying' ? 'Verification progress' : 'Download progress'}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={percent}
        data-phase={phase}
        data-testid={`${idPrefix}-progress`}
      >
        <i style={`width:${percent}%`} />
      </div>
      <span data-testid={`${idPrefix}-progress-pct`}>{percent}%</span>
      <span data-testid={`${idPrefix}-progress-meta`}>{meta}</span>
    </div>
  )
}
