import { perItem } from '#platform/page/index.ts'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { SwarmTransfer } from '#shared/contracts/swarm.ts'
import { countOf, formatBytes, formatBytesPerSec, formatEtaSeconds } from '../base/format.ts'

/** All imported models lie in a file of the same name. They are called here as they are elsewhere. */
export const namedTransfers = perItem(({ swarmSeeding, variants }: LocalModelSnapshot): readonly SwarmTransfer[] =>
  (swarmSeeding?.torrents ?? []).map((transfer) => {
    const { displayName, filePath } = transfer
    const imported = variants.find((variant) => variant.isCustom && variant.filePath === filePath)
    return imported?.fileName === displayName ? { ...transfer, displayName: imported.name } : transfer
  }),
)

/** How much of the file is here, 0 to 1. */
export function swarmProgressRatio({ state, totalBytes, verifiedBytes }: SwarmTransfer): number {
  if (totalBytes <= 0) return state === 'seeding' ? 1 : 0
  return Math.min(1, verifiedBytes / totalBytes)
}

/** Names that many models give their files: only the folder tells them apart. */
const commonNames = new Set([
  'model.safetensors',
  'adapter_model.safetensors',
  'tokenizer.json',
  'mtp.safetensors',
  'fp8_scales.safetensors',
])

export function swarmDisplayLabel({ displayName, filePath }: SwarmTransfer): string {
  const name = displayName.trim()
  const folder = filePath
    .split(/[/\\]/)
    .filter((part) => part)
    .at(-2)
  const isCommon = commonNames.has(name.toLowerCase())
  return isCommon && folder && folder !== '.' && folder !== '..' ? `${folder}/${name}` : name
}

/** The file's size once it is whole, until then how far it is. */
export function swarmRowValue(transfer: SwarmTransfer): string {
  if (transfer.state === 'error') return 'Failed'
  return progressText(swarmProgressRatio(transfer), transfer.totalBytes)
}

export function progressText(progress: number, totalBytes: number): string {
  const percent = Math.round(progress * 100)
  return percent >= 100 ? formatBytes(totalBytes) : `${percent}%`
}

/** What happens with the file, in one line. */
export function swarmTransferStatusLine(transfer: SwarmTransfer): string {
  const { connectedPeers, downloadBytesPerSec, error, leechers, seeders, state, totalBytes, uploadedBytes } = transfer
  if (error.trim() || state === 'error') return `Error: ${error.trim() || 'Transfer failed'}`
  const percent = `${Math.round(swarmProgressRatio(transfer) * 100)}%`
  const size = totalBytes > 0 && formatBytes(totalBytes)
  if (state === 'paused') return joined('Paused', size)
  if (state === 'unshared') return 'Not shared'
  if (state === 'verifying') return joined(`Verifying ${percent}`, size)
  // A web server alone can bring a file: then there is nobody to count.
  return state === 'downloading'
    ? joined(
        `Downloading ${percent}`,
        connectedPeers > 0 && countOf(connectedPeers, 'peer'),
        downloadBytesPerSec > 0
          ? `↓ ${formatBytesPerSec(downloadBytesPerSec)}`
          : seeders > 0 && countOf(seeders, 'seeder'),
        timeLeft(transfer),
      )
    : joined(
        'Seeding',
        seeders > 0 && countOf(seeders, 'seeder'),
        leechers > 0 && countOf(leechers, 'leecher'),
        transfer.uploadBytesPerSec > 0
          ? `↑ ${formatBytesPerSec(transfer.uploadBytesPerSec)}`
          : uploadedBytes > 0 && `${formatBytes(uploadedBytes)} uploaded`,
      )
}

/** `4m 10s left`; nothing while that isn't known. */
function timeLeft({ downloadBytesPerSec, totalBytes, verifiedBytes }: SwarmTransfer): string {
  const eta = formatEtaSeconds((totalBytes - verifiedBytes) / downloadBytesPerSec)
  return eta && `${eta} left`
}

/** What there is to say, in one line. */
export const joined = (...parts: readonly (string | false)[]) => parts.filter((part) => part).join(' · ')
