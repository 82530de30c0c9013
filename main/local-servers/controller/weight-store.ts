import type { LocalModelDownloadView } from '#shared/contracts/local-model.ts'
import type { StoredStatus } from '../../models/store/model-store.ts'
import type { DeleteOptions } from '../../models/store/model-transfers.ts'
import type { GgufGeometry } from '../fit/file-footprint.ts'
import type { ModelStore } from '../zuzurav/local-model-manager.ts'

/** The model files of the catalogue on this computer. Ids that the catalogue doesn't have are refused. */
export interface WeightStore extends ModelStore {
  readonly rootDir: string
  getStatus(variantId: string): StoredStatus
  getCompanionStatus(companionId: string): StoredStatus
}

/** The same with all that changes them. */
export interface ManagedStore extends WeightStore {
  readonly transfers: ModelTransfers
}

/** How files come and go. One transfer or check runs at a time; a failure's message is for people. */
export interface ModelTransfers {
  isBusy(): boolean
  /** Of what runs now. */
  readonly progress: TransferProgress | null
  /** `progress` comes often. */
  on(event: 'progress' | 'status-change' | 'companion-change', listener: () => void): unknown

  download(variantId: string): Promise<unknown>
  downloadCompanion(companionId: string): Promise<unknown>
  /** What has come stays for the next download. Resolves when nothing is written any more. */
  pause(): Promise<unknown>
  /** What has come goes, also of a download that doesn't run now. Without an id: of the one that does. */
  cancel(id?: string): Promise<void>
  /** For the end of the program. Pauses a download, and gives up what can't go on later. */
  close(): Promise<unknown>
  verifyVariant(variantId: string): Promise<unknown>
  verifyCompanion(companionId: string): Promise<unknown>
  /** Copies a file. Without a variant the file decides which one it becomes. */
  importCustomModel(file: string, customVariantId?: string): Promise<{ readonly model_id: string }>
  deleteVariant(variantId: string, options: DeleteOptions): Promise<void>
  deleteCompanion(companionId: string, options: DeleteOptions): Promise<void>

  /** Looks at a file that is still elsewhere. */
  preflightHuggingFaceUrl(
    url: string,
    options: { readonly supportedArchitectures: readonly string[] },
  ): Promise<PreflightResult>
  setHFToken(token: string): void
  clearHFToken(): void
  /** For models whose publisher wants to know who downloads them. */
  readonly hasHFToken: boolean
}

export interface TransferProgress extends Omit<LocalModelDownloadView, 'active' | 'pct' | 'variantId' | 'phase'> {
  /** Or a companion's id. */
  readonly variantId: string
}

export type PreflightResult =
  | { readonly ok: true; readonly totalBytes: number | null; readonly inspection: GgufGeometry }
  | { readonly ok: false; readonly message: string }
