import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { SwarmTransfer } from '#shared/contracts/swarm.ts'
import { AppMsg } from '../app/model/messages.ts'
import type { MenuItemSpec } from '../ui/controls/dropdown-menu.tsx'

export type TransferAction = 'pause' | 'resume' | 'verify' | 'reannounce' | 'revealInFinder' | 'detach'

export interface TransferMenuItem extends MenuItemSpec {
  readonly value: TransferAction
}

/** Downloads that the person has started with a link, until they have ended. */
export const isLinkDownload = ({ id }: Pick<SwarmTransfer, 'id'>) => id.startsWith('dl:')

/** A model of the catalogue that is being fetched. The swarm knows nothing of it. */
export const isCatalogueDownload = ({ id }: SwarmTransfer, models: LocalModelSnapshot | null) =>
  models !== null && models.download.phase !== 'idle' && models.download.variantId === id

/** What can be done with a file. Going on and waiting come first, where they are possible. */
export function swarmTransferActions(transfer: SwarmTransfer, models: LocalModelSnapshot | null): TransferMenuItem[] {
  const { state } = transfer
  if (state === 'unshared') return [share, openFolder]
  const isCatalogue = isCatalogueDownload(transfer, models)
  const isWhole = !isCatalogue && !isLinkDownload(transfer)
  const steer = state === 'paused' ? resume : state === 'error' ? retry : pause
  return [
    // What is shared fails when its file can't be read.
    ...(state === 'error' && isWhole ? [] : [steer]),
    ...(isWhole && (state === 'seeding' || state === 'paused')
      ? [{ value: 'verify', label: 'Check file' } as const]
      : []),
    ...(isCatalogue || state === 'error' ? [] : [{ value: 'reannounce', label: 'Ask peers' } as const]),
    openFolder,
    {
      value: 'detach',
      label: isCatalogue ? 'Cancel download' : isWhole ? 'Stop seeding' : 'Remove',
      separatorBefore: true,
    },
  ]
}

const share = { value: 'resume', label: 'Share' } as const
const openFolder = { value: 'revealInFinder', label: 'Open folder' } as const
const pause = { value: 'pause', label: 'Pause' } as const
const resume = { value: 'resume', label: 'Resume' } as const
const retry = { value: 'resume', label: 'Try again' } as const

/** What the page's program is asked for in place of the swarm. */
export function catalogueMessage(action: TransferAction, variantId: string): AppMsg | undefined {
  switch (action) {
    case 'pause':
      return AppMsg.LocalModelClickedPause()
    case 'resume':
      return AppMsg.LocalModelClickedResume({ variantId })
    case 'detach':
      return AppMsg.LocalModelClickedCancel({ variantId })
    case 'revealInFinder':
      return AppMsg.LocalModelClickedRevealDir()
    default:
      return undefined
  }
}

/** What is said once it is done. Most things show by themselves. */
export function actionNotice(action: TransferAction, transfer: SwarmTransfer): string | undefined {
  if (action === 'verify') return 'Checking the file on disk.'
  if (action === 'reannounce') return 'Asked peers again.'
  if (action !== 'detach') return undefined
  return isLinkDownload(transfer)
    ? 'The download is removed, with what had come of it.'
    : 'Stopped seeding. The file stays on disk.'
}
