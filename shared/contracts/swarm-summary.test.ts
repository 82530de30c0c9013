/*
 * Checks how told swarm data is cut down to what may be shown: names without folders, queries and
 * keys, ids by hash or place, and a short, sorted list.
 */
import { expect, test } from 'vitest'
import { normalizeSwarmSeedingSnapshot, sanitizeSwarmDisplayName } from './swarm-summary.ts'

// In the tracker address the port and the path go together, which leaves the host. A name with
// nothing left after the removals gets the fallback.
test.each([
  ['C:\\Users\\me\\models\\model-Q4.gguf', 'model-Q4.gguf'],
  ['models/org/model-Q4.gguf?download=1', 'model-Q4.gguf'],
  ['http://tracker.example:6970/5ecr3t/announce', 'tracker.example'],
  ['dmct_5ecr3t', 'model-shard'],
  ['shard dmct_5ecr3t\n1.gguf', 'shard  1.gguf'],
  ['..', 'model-shard'],
  ['', 'model-shard'],
])('%j is shown as %j', (told, shown) => {
  expect(sanitizeSwarmDisplayName(told)).toBe(shown)
})

test('a summary names each torrent, by its hash if it has one', () => {
  const hash = 'AB'.repeat(32)
  // The second hash has 63 digits and is refused. Its row is the third as told, and the skipped
  // one before it counts, so it becomes `swarm-3`.
  const torrents = [{ btmh: hash, uploadBytesPerSec: 2 }, 'nothing', { btmh: hash.slice(1), uploadBytesPerSec: 1 }]
  const summary = normalizeSwarmSeedingSnapshot({ torrents })
  expect(summary?.torrents.map(({ id, displayName }) => [id, displayName])).toEqual([
    [hash.toLowerCase(), hash.toLowerCase()],
    ['swarm-3', 'swarm-3'],
  ])
})

test('a summary lists the busiest torrents, and none as more than complete', () => {
  const seeding = Array.from({ length: 30 }, (_, index) => ({ id: `seed-${index}`, uploadBytesPerSec: index }))
  const loading = { id: 'new', state: 'downloading', totalBytes: 100, verifiedBytes: 120 }
  const summary = normalizeSwarmSeedingSnapshot({ torrents: [...seeding, loading], connectedPeers: '3.7' })
  expect(summary?.torrents).toHaveLength(24)
  // The download comes first although it has no rate, because the state is compared before the
  // rate; its 120 checked bytes are cut to the total of 100.
  expect(summary?.torrents.slice(0, 2)).toMatchObject([{ id: 'new', verifiedBytes: 100 }, { id: 'seed-29' }])
  expect(summary?.connectedPeers).toBe(3)
  expect(normalizeSwarmSeedingSnapshot([])).toBeNull()
})
