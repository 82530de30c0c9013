/*
 * Holds the commands with which the page acts on the swarm and asks about it. Each passes its
 * fields to the host through `askHost` and turns the loose reply into a result with every gap
 * filled, so a refusal by the host arrives as an `error` text in the result. Only the pyramid has
 * a second way: without a host bridge, the page fetches it from the catalogue over HTTP.
 */
import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import type {
  DriftmarkRepoInfo,
  DriftmarkSearchResult,
  InspectedTorrent,
  SwarmPublishReport,
} from '#shared/contracts/driftmark.ts'
import { decodeLocalModelSnapshot, type LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { type JsonRecord, trimmedTextOf } from '#shared/json/fields.ts'
import { buildSwarmPyramid, type SwarmPyramid } from '#shared/swarm/pyramid.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { askHost, type CallFields } from '../host-bridge/ask-host.ts'
import { getIdeBridge } from '../host-bridge/ide-bridge.ts'

/** How something went that changes the swarm. */
export interface Done {
  /** Null when it went well. */
  readonly error: string | null
  /** The state after it, when the host tells it. */
  readonly snapshot: LocalModelSnapshot | null
}

/**
 * Only `ok: true` counts as success. Otherwise the host's own words come first, and `failure`
 * stands in when it gave none. The snapshot is decoded in both cases, since a refusal may bring
 * the state along as well.
 */
const doneOf = (reply: JsonRecord, failure: string): Done => ({
  error: reply.ok === true ? null : (trimmedTextOf(reply.error) ?? failure),
  snapshot: decodeLocalModelSnapshot(reply),
})

export const RunSwarmTorrentAction = command<CallFields<'localModelSwarmAction'>, Done>(
  'vantrel/RunSwarmTorrentAction',
  (said) => Effect.map(askHost('localModelSwarmAction', said), (reply) => doneOf(reply, 'That could not be done.')),
)

export const ChangeSwarmSettings = command<CallFields<'localModelSetSwarmConfig'>, Done>(
  'swarm/ChangeSettings',
  (said) => Effect.map(askHost('localModelSetSwarmConfig', said), (reply) => doneOf(reply, 'That could not be saved.')),
  { mode: 'queue' },
)

export type NewTransfer = CallFields<'localModelSwarmAddTransfer'>

/** `id` is that of the transfer which has begun. */
export const RunSwarmAddTransfer = command<NewTransfer, Done & { readonly id: string | null }>(
  'vantrel/RunSwarmAddTransfer',
  (said) =>
    Effect.map(askHost('localModelSwarmAddTransfer', said), (reply) => ({
      ...doneOf(reply, 'Could not start swarm transfer.'),
      id: reply.id ?? null,
    })),
)

/**
 * `query` is taken from the request, not from the reply, so the result tells which search it
 * belongs to. A reply that says nothing of the online search counts as `unreachable`.
 */
export const RunSwarmSearch = command<CallFields<'localModelSwarmSearch'>, DriftmarkSearchResult>(
  'vantrel/RunSwarmSearch',
  (said) =>
    Effect.map(askHost('localModelSwarmSearch', said), (reply) => ({
      ok: reply.ok === true,
      query: said.query,
      onlineOutcome: reply.onlineOutcome ?? 'unreachable',
      offlineEntries: reply.offlineEntries ?? 0,
      results: reply.results ?? [],
      error: reply.ok ? undefined : (trimmedTextOf(reply.error) ?? 'The catalogue did not answer.'),
    })),
  { mode: 'switch' },
)

/**
 * `files` and `magnet` are filled also after a failure, so `error` is what tells an empty
 * repository from one that could not be read.
 */
export const RunSwarmRepoInfo = command<{ repoId: string }, Pick<DriftmarkRepoInfo, 'files' | 'magnet' | 'error'>>(
  'vantrel/RunSwarmRepoInfo',
  (said) =>
    Effect.map(askHost('localModelSwarmRepoInfo', said), (reply) => ({
      files: reply.files ?? [],
      magnet: reply.magnet ?? '',
      error: reply.ok ? undefined : (trimmedTextOf(reply.error) ?? 'The catalogue did not answer.'),
    })),
  { mode: 'switch' },
)

export interface LoadedPyramid {
  readonly pyramid: SwarmPyramid | null
  readonly error: string | null
  /**
   * False when there is no catalogue to ask, which is different from one that failed: without an
   * address it is false, after an HTTP 503 it is true with an `error`.
   */
  readonly hasCatalogue: boolean
}

/**
 * The bridge is looked for at each run. From the host, a pyramid needs both `ok` and a `view`: `{
 * ok: true }` alone gives null and the general failure text. A host that doesn't mention
 * `hasCatalogue` is taken to have one. `Effect.promise` has no typed failure, and so relies on
 * `askDriftmark` to catch its own.
 */
export const RunSwarmLoadDriftmarkPyramid = command<void, LoadedPyramid>(
  'vantrel/RunSwarmLoadDriftmarkPyramid',
  () =>
    getIdeBridge()
      ? Effect.map(askHost('localModelSwarmDriftmarkPyramid'), ({ ok, view, error, hasCatalogue = true }) => ({
          pyramid: (ok && view) || null,
          error: ok && view ? null : (trimmedTextOf(error) ?? 'Failed to load Driftmark global swarm pyramid.'),
          hasCatalogue,
        }))
      : Effect.promise(() => askDriftmark(import.meta.env.VX_DRIFTMARK_URL)),
  { mode: 'switch' },
)

/** A page in a browser asks the catalogue itself. */
export async function askDriftmark(address = ''): Promise<LoadedPyramid> {
  const failed = (error: string) => ({ pyramid: null, error, hasCatalogue: address !== '' })
  // Without this, the request would go to a path on the page's own origin.
  if (!address) return failed('No Driftmark catalogue is set.')
  try {
    const response = await fetch(`${address}/api/swarm/categories`, { headers: { Accept: 'application/json' } })
    if (!response.ok) return failed(`Driftmark API returned HTTP ${response.status}`)
    // An answer that is not JSON throws here and ends in the `catch` below, as does a network
    // failure; JSON of another shape gives no pyramid and gets its own message.
    const pyramid = buildSwarmPyramid(await response.json())
    return pyramid
      ? { pyramid, error: null, hasCatalogue: true }
      : failed('Unexpected Driftmark swarm categories payload.')
  } catch (error) {
    return failed(messageOf(error))
  }
}

export interface PickedTorrent {
  /** Null also when the person has chosen none. */
  readonly torrent: InspectedTorrent | null
  readonly error: string | null
}

/**
 * Three outcomes: a torrent, an error, or neither when the person has backed out.
 */
export const RunSwarmPickTorrent = command<void, PickedTorrent>('vantrel/RunSwarmPickTorrent', () =>
  Effect.map(askHost('localModelSwarmPickTorrent'), ({ canceled, error, ok, ...told }) => {
    // Looked at before `ok`, so that backing out never shows as an error, whatever else the reply
    // says.
    if (canceled) return { torrent: null, error: null }
    if (!ok) return { torrent: null, error: trimmedTextOf(error) ?? 'This torrent file could not be read.' }
    // What the host leaves out gets a neutral value, so that the torrent has all its fields; a 0
    // or an empty text may therefore mean that nothing was told.
    const { btih = '', btmh = '', edition = 'v2', files = [], hasPieceLayers = false, name = 'torrent' } = told
    const { pieceLength = 0, torrentPath = '', totalBytes = 0 } = told
    const torrent = { ok, torrentPath, name, edition, pieceLength, totalBytes, hasPieceLayers, btih, btmh, files }
    return { torrent, error: null }
  }),
)

/**
 * An empty list when the reply names no files; an error in the reply is not passed on.
 */
export const RunSwarmPickPublishFiles = command<void, readonly string[]>('vantrel/RunSwarmPickPublishFiles', () =>
  Effect.map(askHost('localModelSwarmPickPublishFiles'), ({ filePaths = [] }) => filePaths),
)

/**
 * The report is there only when the host agreed and listed files, even if that list is empty.
 * Success without a list gives both `error` and `report` as null.
 */
export const RunSwarmSubmit = command<
  CallFields<'localModelSwarmSubmit'>,
  Done & { readonly report: SwarmPublishReport | null }
>('vantrel/RunSwarmSubmit', (said) =>
  Effect.map(askHost('localModelSwarmSubmit', said), (reply) => ({
    ...doneOf(reply, 'Publishing failed.'),
    report: reply.ok && reply.files ? reportOf(reply, said.repoId) : null,
  })),
)

/**
 * `told` is spread last, so whatever the host says wins over these values, also over `repo`. The
 * order matters: with `told` first, the defaults would wipe out the reply.
 */
const reportOf = (told: Partial<SwarmPublishReport>, repo: string): SwarmPublishReport => ({
  ok: true,
  dryRun: false,
  submitted: false,
  listingStatus: 'ok',
  repo,
  torrentPath: '',
  torrentBytes: 0,
  totalBytes: 0,
  pieceLength: 0,
  btih: '',
  btmh: '',
  files: [],
  ...told,
})
