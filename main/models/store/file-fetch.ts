import type { LocalModelDownloadView } from '#shared/contracts/local-model.ts'
import type { StoredFile } from './stored-model.ts'

/** One file that is to come whole into its part file. What is there already stays. */
export interface FileFetch {
  readonly variantId: string
  readonly file: StoredFile
  /** The last byte to fetch, when more is published than is needed. */
  readonly lastByte: number | null
  /** Whoever shows none gets nothing of some publishers; null also for hosts that may not see it. */
  readonly token: string | null
  readonly signal: AbortSignal
  readonly onProgress: (progress: FetchProgress) => void
}

/** How far one file is, and by which ways it comes. */
export type FetchProgress = Pick<LocalModelDownloadView, 'downloadedBytes' | 'bytesPerSec' | 'source'> &
  Partial<Pick<LocalModelDownloadView, 'connectedPeers' | 'lanPeers' | 'seeders' | 'swarmBytes' | 'hfBytes'>>
