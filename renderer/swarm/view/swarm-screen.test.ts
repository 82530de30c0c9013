/*
 * Checks the screen and its sheets without rendering them: a message goes into update, and the
 * test looks at the new model or at what was asked for. The fixture, the props and the initial
 * model are shared by the tests. Two helpers of the sheets, publishableFiles and transferOf, are
 * called directly.
 */
import { expect, test } from 'vitest'
import { type Asked, update } from '#platform/page/testing.ts'
import type { SwarmPublishReport } from '#shared/contracts/driftmark.ts'
import { decodeLocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { AddSheet, transferOf } from '../sheets/add-sheet.tsx'
import { PublishSheet, publishableFiles } from '../sheets/publish-sheet.tsx'
import { Msg } from './screen-shape.ts'
import { SwarmScreen } from './swarm-screen.tsx'

/**
 * The fixture names just a few fields and goes through the real decoder, so the tests work with
 * the kind of snapshot it yields.
 */
const models = decodeLocalModelSnapshot({
  hardware: { supported: true },
  variants: [{ id: 'qwen' }],
  download: { variantId: 'qwen', phase: 'downloading', totalBytes: 100, downloadedBytes: 10 },
  swarmSeeding: {
    torrents: [
      { id: 'whole', filePath: '/m/whole.gguf', state: 'seeding' },
      { id: 'dl:half', filePath: '/m/half.gguf', state: 'seeding' },
      { id: 'waits', filePath: '/m/waits.gguf', state: 'paused' },
    ],
  },
})!
const transfers = models.swarmSeeding?.torrents ?? []
const transferBy = (wanted: string) => transfers.find(({ id }) => id === wanted)!
const props = { models, modelError: null, speeds: [], account: null }
const initial = SwarmScreen.definition.init(props)

test('each file is steered by what fetches it', () => {
  // Each call starts from the same initial model, so one action can't influence the next. The
  // first thing asked for is either a command to run or an event for the page's program.
  const steer = (id: string, action: 'pause' | 'detach'): Asked | undefined =>
    update(SwarmScreen, initial, Msg.SwarmClickedAction({ transfer: transferBy(id), action }), props).asked[0]
  expect(steer('whole', 'pause')).toMatchObject({
    run: 'vantrel/RunSwarmTorrentAction',
    args: { action: 'pause', torrentId: 'whole', filePath: '/m/whole.gguf' },
  })
  // The fixture lists no torrent called qwen; that is the variant being downloaded. Its actions
  // are expected as messages to the page's program, and detach becomes a cancel there.
  expect(steer('qwen', 'pause')).toMatchObject({ event: { message: { _tag: 'LocalModelClickedPause' } } })
  expect(steer('qwen', 'detach')).toMatchObject({ event: { message: { _tag: 'LocalModelClickedCancel' } } })
})

test('only whole files are offered for publishing', () => {
  // A seeding state isn't enough: dl:half is seeding too and is left out, as is the paused file.
  expect(publishableFiles(transfers).map(({ id }) => id)).toEqual(['whole'])
})

test('what ends late closes no other sheet, and tells nothing of what was changed meanwhile', () => {
  // The same closing message meets two open sheets: publish is closed by it, find stays.
  const after = (sheet: 'publish' | 'find') =>
    update(SwarmScreen, { ...initial, sheet }, Msg.SwarmClosedModal({ sheet: 'publish', notice: 'Published.' }), props)
      .model
  expect([after('publish').sheet, after('find').sheet]).toEqual([null, 'find'])

  const publishing = { open: true, transfers: [] }
  const draft = { ...PublishSheet.definition.init(publishing), repo: 'ada/model' }
  const report = { repo: 'ada/model' } as SwarmPublishReport
  const previewAfter = (repo: string) => {
    // The answer carries the draft it was asked for, while the sheet may hold another repo by now.
    // The report becomes the preview for ada/model and is dropped for ada/other.
    const told = { _tag: 'SwarmPublishSettled', draft, dryRun: true, report, error: null, snapshot: null } as const
    return update(PublishSheet, { ...draft, repo }, told, publishing).model.preview
  }
  expect(['ada/model', 'ada/other'].map(previewAfter)).toEqual([report, null])
})

test('a download from a torrent asks for the chosen file', () => {
  const files = [
    { path: 'm/readme.md', bytes: 3, piecesRoot: '' },
    { path: 'm/model.gguf', bytes: 9, piecesRoot: '' },
  ]
  const torrent = { ok: true, torrentPath: '/t', name: 'm', edition: 'v2', files } as const
  // A magnet of one space counts as empty, so the picked torrent is used. The expected 9 bytes are
  // those of the chosen file, not the torrent's total of 12.
  const draft = { ...AddSheet.definition.init({ open: true }), magnet: ' ', name: 'mine.gguf', file: 'm/model.gguf' }
  const inspected = { ...torrent, pieceLength: 1, totalBytes: 12, hasPieceLayers: true, btih: '', btmh: '' }
  expect(transferOf({ ...draft, torrent: inspected })).toEqual({
    torrentPath: '/t',
    pathInRepo: 'm/model.gguf',
    expectedBytes: 9,
    displayName: 'mine.gguf',
  })
  // The link is trimmed, the empty name is left out, and the file choice has no effect without a
  // torrent.
  const pasted = { ...draft, magnet: ' https://host/m.gguf ', name: '' }
  expect(transferOf(pasted)).toEqual({ webseedUrl: 'https://host/m.gguf' })

  // Whoever changes their mind gets what they chose last, under its own name.
  const steps = [
    { _tag: 'SwarmAddDraftChanged', magnet: 'https://host/m.gguf' },
    { _tag: 'SwarmAddPickedTorrentSettled', torrent: inspected, error: null },
    { _tag: 'SwarmAddPickedTorrentSettled', torrent: { ...inspected, name: 'other.gguf', files: [] }, error: null },
    { _tag: 'SwarmAddDraftChanged', magnet: 'magnet:?xt=urn:btih:0' },
  ] as const
  let changed = AddSheet.definition.init({ open: true })
  // The steps build on each other through changed, so their order is part of the test.
  const drafts = steps.map((step) => {
    changed = update(AddSheet, changed, step, { open: true }).model
    return [changed.magnet, changed.name]
  })
  // The slice keeps the two torrent steps. Each empties the link; the first takes its name from
  // the model file, the second, having no files, from the torrent.
  expect(drafts.slice(1, -1)).toEqual([
    ['', 'model.gguf'],
    ['', 'other.gguf'],
  ])
  // The magnet typed last replaces the torrent, and no name is left over from it.
  expect(transferOf(changed)).toEqual({ magnet: 'magnet:?xt=urn:btih:0' })
})
