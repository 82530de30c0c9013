/*
 * Puts the files of a split model together as one entry of the transfer list. Names are parsed
 * first, files with the same key are gathered, and the entry appears where the first of them
 * stood. Its size, progress and state are worked out from its files, and transfers without a shard
 * name pass through unchanged.
 */
import type { SwarmTransfer } from '#shared/contracts/swarm.ts'

/** A model that comes in several files. */
export interface ShardBundle {
  readonly key: string
  readonly label: string
  readonly state: SwarmTransfer['state']
  readonly totalBytes: number
  /** 0 to 1. */
  readonly progress: number
  /** In the order of their numbers. */
  readonly shards: readonly SwarmTransfer[]
}

/** Gathers the files of one model where the first of them stands. One file alone stays as it is. */
export function groupSwarmBundles(transfers: readonly SwarmTransfer[]): ReadonlyArray<SwarmTransfer | ShardBundle> {
  // The shown name is tried first, and the path helps out when that name isn't a shard's.
  const named = transfers.map((transfer) => ({
    transfer,
    shard: parseShardName(transfer.displayName) ?? parseShardName(transfer.filePath),
  }))
  // Files without a shard name gather under undefined, a group that is never looked up below.
  const members = Map.groupBy(named, ({ shard }) => shard?.key)
  return named.flatMap(({ transfer, shard }): ReadonlyArray<SwarmTransfer | ShardBundle> => {
    const bundle = shard && members.get(shard.key)
    if (!bundle || bundle.length < 2) return [transfer]
    // The first file in the given order yields the bundle and the others yield nothing, so no file
    // shows twice.
    if (bundle[0]?.transfer !== transfer) return []
    const inOrder = bundle.toSorted((a, b) => (a.shard?.index ?? 0) - (b.shard?.index ?? 0))
    return [
      bundleOf(
        shard,
        inOrder.map((member) => member.transfer),
      ),
    ]
  })
}

export interface ShardName {
  readonly key: string
  readonly label: string
  /** From 1 on. */
  readonly index: number
  /** Of all files of the model, wherever they are. */
  readonly count: number
}

const shardNames = [
  /^(?<base>.+?)[._-]shard[._-](?<index>\d{1,5})[._-]of[._-](?<count>\d{1,5})\.(?<type>gguf|safetensors|bin)$/i,
  /^(?<base>.+?)-(?<index>\d{2,5})-of-(?<count>\d{2,5})\.(?<type>gguf|safetensors|bin)$/i,
]

/** `model-00001-of-00004.gguf` is a part of `model.gguf`. */
export function parseShardName(file: string): ShardName | undefined {
  const name = file.trim().split(/[/\\]/).at(-1) ?? ''
  for (const pattern of shardNames) {
    const found = pattern.exec(name)?.groups
    const base = found?.base?.trim()
    // Without a match the numbers are NaN, which fails the comparisons below.
    // Model-00002-of-00004.GGUF gives the key model:4:gguf, the label Model.gguf and index 2.
    const [index, count, type] = [Number(found?.index), Number(found?.count), found?.type?.toLowerCase()]
    if (base && index >= 1 && count >= 2 && index <= count) {
      return { key: `${base.toLowerCase()}:${count}:${type}`, label: `${base}.${type}`, index, count }
    }
  }
  return undefined
}

function bundleOf({ key, label }: ShardName, shards: readonly SwarmTransfer[]): ShardBundle {
  const sum = (field: 'totalBytes' | 'verifiedBytes') => shards.reduce((total, shard) => total + shard[field], 0)
  const totalBytes = sum('totalBytes')
  const isSeeding = shards.every(({ state }) => state === 'seeding')
  // Weighted by size: 100 of 100 bytes and 50 of 300 make 150/400, or 0.375. Without known sizes
  // it is 1 if all are seeding, else 0.
  const progress = totalBytes > 0 ? Math.min(1, sum('verifiedBytes') / totalBytes) : Number(isSeeding)
  return { key, label, shards, totalBytes, progress, state: bundleState(shards) }
}

/** What a person would want to know first. */
function bundleState(shards: readonly SwarmTransfer[]): SwarmTransfer['state'] {
  // The order here is the rank: one failed file outweighs any that are downloading.
  const urgent = (['error', 'downloading', 'verifying'] as const).find((state) =>
    shards.some((shard) => shard.state === state),
  )
  const [first] = shards
  // A mix without an urgent state, such as paused and seeding, counts as seeding. The first file
  // exists because a bundle has at least two.
  return urgent ?? (shards.every(({ state }) => state === first?.state) ? first!.state : 'seeding')
}
