/*
 * Follows transfers from what a host tells to what the screens show: names, order, bundles, row
 * texts, the map of pieces, the speed line and the connection details. Most cases start with
 * partial data that the shared decoders complete, so the texts are tested on the same shapes the
 * page gets. The expected values are written out by hand, many of them right at a limit.
 */
import { expect, test } from 'vitest'
import { decodeLocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { SwarmTransfer } from '#shared/contracts/swarm.ts'
import { decodeSwarmSeedingSnapshot } from '#shared/contracts/swarm.ts'
import { noteSwarmSpeed, type SwarmSpeed } from '../app/model/swarm-speeds.ts'
import { namedTransfers, swarmDisplayLabel, swarmRowValue, swarmTransferStatusLine } from './transfer-texts.ts'
import { type Arrangement, arrangeTransfers } from './view/arrange-transfers.ts'
import { discoverySummary, peerFlagString, shortenMiddle } from './view/connection-texts.ts'
import { pieceCells } from './view/piece-map.tsx'
import { groupSwarmBundles } from './view/shard-bundles.ts'
import { sparklinePaths } from './view/speed-line.tsx'

const noDownload = { phase: 'idle', variantId: null } as Parameters<typeof decodeSwarmSeedingSnapshot>[1]

function statusOf(...torrents: ReadonlyArray<Partial<SwarmTransfer>>) {
  return decodeSwarmSeedingSnapshot(
    { torrents: torrents.map((told, id) => ({ id: `${id}`, ...told })) },
    noDownload,
    [],
  )
}
const transfersOf = (...torrents: ReadonlyArray<Partial<SwarmTransfer>>) => [...(statusOf(...torrents).torrents ?? [])]

test('files are found, sorted and gathered', () => {
  const transfers = transfersOf(
    { displayName: 'big-00002-of-00002.gguf', totalBytes: 10, verifiedBytes: 5, state: 'downloading' },
    { displayName: 'alone-00001-of-00002.gguf', totalBytes: 30 },
    { displayName: 'model.safetensors', filePath: '/models/qwen/model.safetensors', totalBytes: 20, btih: 'c0ffee' },
    { displayName: 'big-00001-of-00002.gguf', totalBytes: 10 },
    { displayName: 'kept.gguf', totalBytes: 5, verifiedBytes: 5, state: 'paused' },
  )
  const all: Arrangement = { filter: 'all', query: '', sortBy: 'size', isDescending: true }
  // Arranging comes before bundling, as the bundles are built from the filtered and sorted list.
  const show = (arrangement: Partial<Arrangement>) =>
    groupSwarmBundles(arrangeTransfers(transfers, { ...all, ...arrangement })).map((item) =>
      'shards' in item ? [item.label, item.state, item.shards.map(({ id }) => id).join()] : swarmDisplayLabel(item),
    )

  // Both parts have 10 bytes, so the name decides and part one (id 3) comes before part two (id
  // 0). One part still downloading makes the whole bundle 'downloading'.
  const bundle = ['big.gguf', 'downloading', '3,0']
  // A part whose fellow isn't in the list stays a plain file, as 'alone' does here. The same
  // happens to big-00001 below, once the filter has dropped the unfinished part.
  expect(show({})).toEqual(['alone-00001-of-00002.gguf', 'qwen/model.safetensors', bundle, 'kept.gguf'])
  expect(show({ filter: 'completed', isDescending: false })).toEqual([
    'kept.gguf',
    'big-00001-of-00002.gguf',
    'qwen/model.safetensors',
    'alone-00001-of-00002.gguf',
  ])
  // The query is trimmed and its case ignored, and it matches the hash, which the label doesn't
  // show.
  expect(show({ query: ' C0FF ' })).toEqual(['qwen/model.safetensors'])
})

test('an imported model has its own name, also here', () => {
  const fileName = 'Custom-Qwen4-35B-A3B.gguf'
  const filePath = `/models/${fileName}`
  // Both files have the same name, but only the first lies at the variant's path. The path has to
  // match too, or a stranger's file would take the imported model's name.
  const models = decodeLocalModelSnapshot({
    hardware: {},
    variants: [{ id: 'custom', isCustom: true, name: 'llama-3b', fileName, filePath }],
    // Somebody else may share theirs.
    swarmSeeding: { torrents: [filePath, `/swarm/${fileName}`].map((path) => ({ id: path, filePath: path })) },
  })
  expect(namedTransfers(models!).map(swarmDisplayLabel)).toEqual(['llama-3b', fileName])
})

// In the second case 1e8 of 2.2e8 bytes is 45%, and the 1.2e8 left at 2e6 a second take 60
// seconds. A size of 0 counts as whole when seeding, hence '0 B', but as 0% otherwise.
test.each([
  [{ state: 'downloading', totalBytes: 0 }, '0%', 'Downloading 0%'],
  [
    { state: 'downloading', totalBytes: 2.2e8, verifiedBytes: 1e8, connectedPeers: 1, downloadBytesPerSec: 2e6 },
    '45%',
    'Downloading 45% · 1 peer · ↓ 2.0 MB/s · 1m 0s left',
  ],
  [{ state: 'seeding', totalBytes: 0, seeders: 1, uploadedBytes: 5e6 }, '0 B', 'Seeding · 1 seeder · 5.0 MB uploaded'],
  [{ state: 'error', totalBytes: 10 }, 'Failed', 'Error: Transfer failed'],
  [{ state: 'paused', totalBytes: 2000 }, '0%', 'Paused · 2 KB'],
  [{ state: 'paused', totalBytes: 0 }, '0%', 'Paused'],
] as const)('a row tells what a file is doing: %o', (told, value, status) => {
  const [transfer] = transfersOf(told)
  expect([swarmRowValue(transfer!), swarmTransferStatusLine(transfer!)]).toEqual([value, status])
})

test('the map of pieces says what is missing, however many there are', () => {
  const active = { receivedBlocks: 1, totalBlocks: 4 }
  // The bits are read from the highest down: e0 is 11100000, so pieces 0 to 2 are here. Piece 3 is
  // on its way from 'hf', and pieces 8 and 9, past the end of the field, count as missing.
  const few = { pieceCount: 10, bitfieldHex: 'e0', activePieces: [{ index: 3, source: 'hf', ...active }] } as const
  expect(pieceCells(few).map(({ state }) => state[0])).toEqual([...'vvvhmmmmmm'])

  // 249 digits of four bits cover pieces 0 to 995, so the last four are missing.
  const many = {
    pieceCount: 1000,
    bitfieldHex: 'f'.repeat(249),
    activePieces: [{ index: 7, source: 'swarm', ...active }],
  }
  const cells = pieceCells(many as Parameters<typeof pieceCells>[0])
  expect(cells).toHaveLength(192)
  // Cells join without gap or overlap: each starts one after the last piece of the one before, and
  // the first at 0.
  expect(cells.every(({ first }, index) => first === (cells[index - 1]?.last ?? -1) + 1)).toBe(true)
  // A piece under way colours its whole cell, as piece 7 does the second. The last cell counts as
  // missing although 994 and 995 are here.
  expect([cells[0]?.state, cells[1]?.state, cells.at(-1)]).toEqual([
    'verified',
    'swarm',
    { first: 994, last: 999, state: 'missing' },
  ])
})

test('speeds are noted once a second, and the oldest are forgotten', () => {
  const status = { ...statusOf(), downloadBytesPerSec: 3, uploadBytesPerSec: 4 }
  let speeds: readonly SwarmSpeed[] = []
  // Calls come twice a second, but one a second is kept: 51 from 0 to 50,000. The limit of 48
  // drops the first three, so the oldest left is at 3000.
  for (let at = 0; at <= 50_000; at += 500) speeds = noteSwarmSpeed(speeds, status, at)
  expect(speeds).toHaveLength(48)
  expect([speeds[0], speeds.at(-1)]).toMatchObject([{ atMs: 3000 }, { atMs: 50_000, down: 3, up: 4 }])
  // The line keeps 3 from the top and bottom edges: 0 lies at 32 - 3 = 29, 1 at 3, and a half
  // midway at 16.
  expect(sparklinePaths([0, 0.5, 1], 156, 32)).toBe('M0,29 L78,16 L156,3')
})

test('the details say in a few signs why a transfer is slow', () => {
  const quiet = { amChoking: true, amInterested: false, peerChoking: true, peerInterested: false, isLan: false }
  const flags = [
    { ...quiet, amInterested: true, peerChoking: false, protocol: 'BitTorrent v1' },
    { ...quiet, amInterested: true, peerInterested: true, isLan: true, protocol: 'BEP 52 v2' },
    { ...quiet, amChoking: false, peerInterested: true, protocol: 'Hybrid' },
  ].map(peerFlagString)
  // The second peer is wanted but holds back (d), and wants something while it is held back itself
  // (u).
  expect(flags).toEqual(['D.1W', 'du2L', '.U2W'])
  // With 10 and 8 kept, up to 21 signs stay whole; 22 are cut to 19 with the ellipsis.
  expect([shortenMiddle(''), shortenMiddle('a'.repeat(21), 10, 8), shortenMiddle('a'.repeat(22), 10, 8)]).toEqual([
    '—',
    'a'.repeat(21),
    `${'a'.repeat(10)}…${'a'.repeat(8)}`,
  ])
  const discovery = { dhtEnabled: true, dhtStatus: 'ready', dhtNodes: 8, dhtPeerHits: 2, stobaEnabled: true }
  // The second tracker has no status and isn't counted as active. Counts that aren't told read as
  // 0, and a way that isn't told is off.
  const status = decodeSwarmSeedingSnapshot(
    { discovery, trackers: [{ url: 'udp://a', status: 'ok' }, { url: 'udp://b' }] },
    noDownload,
    [],
  )
  expect(discoverySummary(status)).toEqual([
    'Trackers: 1/2 active',
    'BEP 14 LSD: off',
    'DHT: ready · 8 nodes · 2 hits',
    'NIP-STOBA: kind 30200/30210 (0 relays · 0 beacons · 0 btmh hits)',
  ])
})
