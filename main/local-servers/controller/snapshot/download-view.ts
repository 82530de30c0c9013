import { type LocalModelDownloadView, type ModelInstallState, noDownload } from '#shared/contracts/local-model.ts'
import type { ModelDownloadProgress } from '../../../models/store/model-transfers.ts'

/** A variant or a companion, of which files may be on their way. */
interface Transferred {
  readonly id: string
  readonly state: ModelInstallState
  readonly downloadedBytes: number
  readonly expectedBytes: number
  readonly verifyPct: number
}

/** The transfer that people see: the one that runs, else the first that waits to go on. */
export function buildDownloadProgressView(
  files: readonly Transferred[],
  progress: ModelDownloadProgress | null,
  idleVerifyPct: number,
): LocalModelDownloadView {
  const file =
    files.find(({ state }) => state === 'downloading' || state === 'verifying') ??
    files.find(({ state }) => state === 'paused')
  if (!file) return { ...noDownload, verifyPct: idleVerifyPct }
  const { id, state, downloadedBytes, expectedBytes, verifyPct } = file
  const phase = state === 'verifying' || state === 'paused' ? state : 'downloading'
  const told = phase !== 'paused' && progress?.variantId === id ? progress : undefined
  const view = { ...noDownload, downloadedBytes, totalBytes: expectedBytes, verifyPct, ...told }
  return {
    ...view,
    active: phase !== 'paused',
    variantId: id,
    phase,
    pct: phase === 'verifying' ? view.verifyPct : percentOf(view.downloadedBytes, view.totalBytes),
  }
}

const percentOf = (part: number, whole: number) => (whole > 0 ? Math.min(100, Math.round((part / whole) * 100)) : 0)
