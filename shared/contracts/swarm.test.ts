/*
 * Checks how the swarm client's state is read as part of a whole local model snapshot, and how
 * tracker addresses are redacted. The snapshot tests share one model of 10 MiB, so the piece
 * numbers follow from the downloaded bytes.
 */
import { expect, test } from 'vitest'
import { decodeLocalModelSnapshot } from './local-model.ts'
import { redactTrackerUrlForDisplay } from './swarm.ts'

const MiB = 1024 * 1024

const seeding = (swarmSeeding: object, download: object = {}) =>
  decodeLocalModelSnapshot({
    snapshot: {
      hardware: {},
      variants: [{ id: 'm', fileName: 'm.gguf', expectedBytes: 10 * MiB }],
      download,
      swarmSeeding,
    },
  })?.swarmSeeding

test('what the client leaves out gets a sound value', () => {
  // The null tracker is dropped before places are counted, but `{}` takes place 0 and goes later
  // for want of an address, so the last one has tier 1.
  expect(
    seeding({ maxDownloadMbps: -1, trackers: [null, {}, { url: 'udp://t.example:80' }], peers: [{ endpoint: '' }] }),
  ).toMatchObject({ enabled: true, maxUploadMbps: 10, maxDownloadMbps: 0, trackers: [{ tier: 1 }], peers: [] })
  expect(seeding({ torrents: [{ filePath: '/models/a.gguf', files: [{}] }, {}] })?.torrents).toMatchObject([
    { id: '/models/a.gguf', displayName: 'a.gguf', files: [{ relativePath: 'a.gguf', verified: true }] },
  ])
})

test('a model that is being fetched is listed before the client lists it', () => {
  const download = { variantId: 'm', phase: 'downloading', downloadedBytes: 3.5 * MiB, bytesPerSec: 9 }
  // 3.5 of 10 MiB are 3 whole pieces of 1 MiB: the bits 11100000, or `e0`, with piece 3 under way.
  expect(seeding({}, download)).toMatchObject({
    downloadBytesPerSec: 9,
    torrents: [{ id: 'm', pieceCount: 10, bitfieldHex: 'e0', activePieces: [{ index: 3 }], headerGate: 'admitted' }],
  })
  // Eight pieces fill the byte exactly, and no empty one follows.
  expect(seeding({}, { ...download, downloadedBytes: 8 * MiB })?.torrents?.[0]?.bitfieldHex).toBe('ff')
  // Once the client lists the model, its own row stands alone, even with fewer details.
  expect(seeding({ torrents: [{ id: 'm' }] }, download)?.torrents).toMatchObject([{ id: 'm', pieceCount: 0 }])
})

// A path other than a plain `/announce` or `/scrape` can hold a key and is replaced, though such
// an ending stays. Without a scheme or a host the whole address is hidden.
test.each([
  ['https://ann:pw@t.example:8080/announce?key=1', 'https://t.example:8080/announce'],
  ['http://t.example/5ecr3t/announce', 'http://t.example/<redacted>/announce'],
  ['udp://t.example/5ecr3t', 'udp://t.example/<redacted>'],
  ['udp://t.example:6969', 'udp://t.example:6969'],
  ['t.example/announce', '<redacted>'],
  ['http:///x', '<redacted>'],
  [' ', ''],
])('a tracker %j is shown as %j', (url, shown) => {
  expect(redactTrackerUrlForDisplay(url)).toBe(shown)
})
