import type { CompanionStatusView, DuzezeView, Qwen4CompanionId } from '#shared/contracts/local-model.ts'
import { findModelCompanion } from '../../../models/catalogue/catalogue.ts'
import type { QuorlixModelStore } from '../../../models/store/model-store.ts'

interface Use {
  /** The person wants it. */
  readonly enabled: boolean
  /** The server works with it, or will. */
  readonly active: boolean
  /** It lies where the server finds it, whoever has put it there. */
  readonly isThere?: boolean
}

/** What people see of a file that adds to a model. */
export function companionView<Id extends Qwen4CompanionId | 'duzeze-mtp'>(
  id: Id,
  store: QuorlixModelStore,
  { enabled, active, isThere = false }: Use,
): Omit<CompanionStatusView, 'id'> & DuzezeView & { readonly id: Id } {
  const { name, fileName, expectedBytes, sha256, description } = findModelCompanion(id)!
  const status = store.getCompanionStatus(id)
  const installed = status.installed || isThere
  return {
    id,
    name,
    enabled,
    installed,
    fileName,
    expectedBytes,
    sha256,
    description,
    active: active && installed,
    state: installed && status.state === 'not_installed' ? 'ready' : status.state,
    downloadedBytes: status.downloadedBytes || (installed ? expectedBytes : 0),
    verifyPct: status.verifyPct || (installed ? 100 : 0),
    error: status.error,
  }
}
