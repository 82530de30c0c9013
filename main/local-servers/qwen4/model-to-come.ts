import type { StoreTransfers } from '../../models/store/model-transfers.ts'

const importedModel = 'qwen4-35b-a3b-custom'

/** Settles when the model that a person is just importing is here, or isn't to come. Null when there is none. */
export function modelToCome(
  transfers: Pick<StoreTransfers, 'stateOf' | 'on' | 'off'>,
  signal: AbortSignal,
): Promise<void> | null {
  const isComing = () => transfers.stateOf(importedModel).phase === 'verifying'
  if (!isComing()) return null
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const look = () => {
    if (!isComing()) resolve()
  }
  transfers.on('status-change', look)
  signal.addEventListener('abort', () => reject(signal.reason), { once: true })
  return promise.finally(() => transfers.off('status-change', look))
}
