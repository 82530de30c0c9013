/*
 * Filters the transfers, searches them and puts them in the chosen order, without touching the
 * list it is given. The filter and the sort key pick their functions from tables typed by their
 * names, so a new name needs an entry there. Search and sorting by name use the label the person
 * sees.
 */
import type { SwarmTransfer } from '#shared/contracts/swarm.ts'
import { swarmDisplayLabel, swarmProgressRatio } from '../transfer-texts.ts'

export type TransferFilter = 'all' | 'downloading' | 'seeding' | 'paused' | 'completed'
export type SortKey = 'name' | 'size' | 'progress' | 'downSpeed' | 'upSpeed' | 'peers' | 'uploaded' | 'ratio'

export interface Arrangement {
  readonly filter: TransferFilter
  /** As typed. */
  readonly query: string
  readonly sortBy: SortKey
  readonly isDescending: boolean
}

/** Those that the person wants to see, in the order they chose. */
export function arrangeTransfers(transfers: readonly SwarmTransfer[], arrangement: Arrangement): SwarmTransfer[] {
  const { filter, isDescending, query, sortBy } = arrangement
  const wanted = query.trim().toLowerCase()
  const keys = sortKeys[sortBy]
  return transfers
    .filter((transfer) => filters[filter](transfer) && isFound(transfer, wanted))
    .sort((a, b) => {
      // The first key that differs decides; later ones are compared only while the result is 0.
      const order = keys.reduce((found, keyOf) => found || compare(keyOf(a), keyOf(b)), 0)
      // Only the chosen order is turned round. Equals fall back to the name, which runs from A to
      // Z either way.
      return (isDescending ? -order : order) || a.displayName.localeCompare(b.displayName)
    })
}

const filters: Readonly<Record<TransferFilter, (transfer: SwarmTransfer) => boolean>> = {
  all: () => true,
  downloading: ({ state }) => state === 'downloading' || state === 'verifying',
  seeding: ({ state }) => state === 'seeding',
  paused: ({ state }) => state === 'paused',
  // A paused file that is whole counts too, but one of size 0 only while seeding.
  completed: ({ state, totalBytes, verifiedBytes }) =>
    state === 'seeding' || (totalBytes > 0 && verifiedBytes >= totalBytes),
}

/**
 * An empty query is part of any text, so it finds everything.
 */
const isFound = (transfer: SwarmTransfer, wanted: string) =>
  [transfer.displayName, swarmDisplayLabel(transfer), transfer.piecesRoot, transfer.btmh, transfer.btih].some((text) =>
    text.toLowerCase().includes(wanted),
  )

/** The next one decides between equals. */
const sortKeys: Readonly<Record<SortKey, ReadonlyArray<(transfer: SwarmTransfer) => number | string>>> = {
  name: [swarmDisplayLabel],
  size: [({ totalBytes }) => totalBytes],
  progress: [swarmProgressRatio],
  downSpeed: [({ downloadBytesPerSec }) => downloadBytesPerSec],
  upSpeed: [({ uploadBytesPerSec }) => uploadBytesPerSec],
  peers: [({ connectedPeers }) => connectedPeers, ({ seeders }) => seeders],
  uploaded: [({ uploadedBytes }) => uploadedBytes],
  ratio: [swarmShareRatio],
}

/**
 * Both values come from the same key, so looking at the type of one is enough.
 */
const compare = (a: number | string, b: number | string) =>
  typeof a === 'string' ? a.localeCompare(String(b)) : a - Number(b)

/** How often the person has given what they got. */
function swarmShareRatio({ totalBytes, uploadedBytes, verifiedBytes }: SwarmTransfer): number {
  // 500 bytes given for 200 verified make 2.5. With nothing verified the full size stands in, and
  // the 1 prevents a division by zero.
  return uploadedBytes / Math.max(1, verifiedBytes || totalBytes)
}
