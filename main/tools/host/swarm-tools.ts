/*
 * Declares the swarm tools that an agent can call, and checks their arguments before the backend
 * sees them. An entry joins a name, a description and a property schema to a `call` that reads
 * typed values out of ToolArguments. Input that a tool can't work with throws an error that names
 * the tool. Backend methods are optional, so a call yields undefined where the host lacks the
 * method.
 */
import { numberOf } from '#shared/json/fields.ts'
import { boolean, type HostTool, number, oneOf, string, strings } from './host-tool.ts'
import type { ToolArguments } from './tool-arguments.ts'

/**
 * These need no torrentId or filePath. They have to stand in `actions` too, because the choice is
 * checked against that list.
 */
const actionsOnAll = ['pauseAll', 'resumeAll', 'reannounceAll'] as const
const actions = ['pause', 'resume', 'pauseAll', 'resumeAll', 'verify', 'reannounce', 'reannounceAll', 'detach'] as const

/**
 * Exactly one slash, with 1 to 96 characters on each side and a letter or digit at the start of
 * both. `org/model` passes; `a/b/c` and a missing text don't.
 */
const isRepoId = (text = '') => /^[a-z\d][\w.-]{0,95}\/[a-z\d][\w.-]{0,95}$/i.test(text)
/**
 * Looks for carriage return, line feed and NUL. Missing and empty texts pass, so callers test
 * separately for what they require.
 */
const isPlain = (...texts: readonly (string | undefined)[]) => !texts.some((text) => text && /[\r\n\0]/.test(text))

export const swarmTools: readonly HostTool[] = [
  {
    name: 'SwarmStatus',
    description:
      'Returns live BEP 52 swarm summary, peer discovery telemetry (NAT/uTP/DHT/LSD/holepunch), redacted trackers, active/seeded torrents, and connected peers.',
    properties: { includePeers: boolean, includeTorrents: boolean },
    // A flag that wasn't given is left out of the record instead of being sent as false, so the
    // receiver's own default can apply.
    call: (backend, args) => backend.swarmStatus?.(args.flags('includePeers', 'includeTorrents')),
  },
  {
    name: 'SwarmInspectTorrent',
    description:
      'Returns full telemetry for a single active or seeded torrent matching torrent id, btmh, btih, piecesRoot, displayName, or filePath, along with its connected peers and redacted magnet URI.',
    properties: { query: string },
    required: ['query'],
    call(backend, args) {
      const query = args.text('query')
      // The text is already trimmed here, so a line break at its end does no harm, but one in the
      // middle is refused.
      if (!query || !isPlain(query)) {
        throw new Error('SwarmInspectTorrent requires a non-empty query without control characters')
      }
      return backend.swarmInspectTorrent?.({ query })
    },
  },
  {
    name: 'SwarmSearchDriftmark',
    description:
      'Searches the Driftmark model swarm catalog (online and/or local offline index) for BEP 52 model torrents.',
    properties: { query: string, offline: boolean, syncIndex: boolean },
    required: ['query'],
    call(backend, args) {
      const query = args.text('query')
      // The length counts after trimming: 160 characters pass, 161 are refused.
      if (!query || query.length > 160 || !isPlain(query)) {
        throw new Error('SwarmSearchDriftmark requires a non-empty query (<= 160 printable characters)')
      }
      return backend.swarmSearchDriftmark?.({ query, ...args.flags('offline', 'syncIndex') })
    },
  },
  {
    name: 'SwarmGetRepoInfo',
    description:
      'Fetches Driftmark repository metadata, available quants/files, seeders/leechers, and redacted magnet/webseed links for an ORG/MODEL repoId.',
    properties: { repoId: string },
    required: ['repoId'],
    call(backend, args) {
      const repoId = args.text('repoId')
      if (!repoId || !isRepoId(repoId)) throw new Error('SwarmGetRepoInfo requires repoId in ORG/MODEL format')
      return backend.swarmGetRepoInfo?.({ repoId })
    },
  },
  {
    name: 'SwarmDownload',
    description:
      'Starts a real BEP 52 swarm download into ~/.vantrel/models/. If repoId is provided without magnet or torrentPath, resolves Driftmark repo info first.',
    properties: {
      magnet: string,
      torrentPath: string,
      repoId: string,
      webseedUrl: string,
      displayName: string,
      pathInRepo: string,
      sha256: string,
    },
    call(backend, args) {
      const download = checkedDownload(args)
      return backend.swarmDownload?.(download)
    },
  },
  {
    name: 'SwarmControl',
    description:
      'Executes a live swarm control action (pause, resume, pauseAll, resumeAll, verify, reannounce, reannounceAll, detach) on active transfers and seeded torrents.',
    properties: { action: oneOf(actions), torrentId: string, filePath: string },
    required: ['action'],
    call(backend, args) {
      // Undefined for a missing action as well as for one that isn't in the list, so one check
      // covers both.
      const action = args.choice('action', actions)
      if (!action) throw new Error(`SwarmControl requires action in {${actions.join(', ')}}`)
      const target = args.texts('torrentId', 'filePath')
      // `pause` without a target is refused, while `pauseAll` goes through without one. A target
      // given with `pauseAll` is still passed on.
      const needsTarget = !actionsOnAll.some((each) => each === action)
      if (needsTarget && !target.torrentId && !target.filePath) {
        throw new Error(`SwarmControl action "${action}" requires torrentId or filePath`)
      }
      if (!isPlain(target.torrentId, target.filePath)) {
        throw new Error('SwarmControl target contains invalid control characters')
      }
      return backend.swarmControl?.({ action, ...target })
    },
  },
  {
    name: 'SwarmSetConfig',
    description:
      'Persists and immediately applies live BEP 52 swarm configuration (enabled, maxUploadMbps, maxDownloadMbps, hfFirst).',
    properties: { enabled: boolean, maxUploadMbps: number, maxDownloadMbps: number, hfFirst: boolean },
    call(backend, args) {
      // The raw value is checked because `args.numbers` silently drops what isn't a number.
      // Without this loop, `maxUploadMbps: null` would look like a setting that was never given.
      // Here it becomes -1 and is refused, while 0 passes and an absent limit is skipped.
      for (const name of ['maxUploadMbps', 'maxDownloadMbps']) {
        const limit = args.value(name)
        if (limit !== undefined && (numberOf(limit) ?? -1) < 0) {
          throw new Error(`SwarmSetConfig ${name} must be a finite number >= 0`)
        }
      }
      const limits = args.numbers('maxUploadMbps', 'maxDownloadMbps')
      return backend.swarmSetConfig?.({ ...args.flags('enabled', 'hfFirst'), ...limits })
    },
  },
  {
    name: 'SwarmPublish',
    description:
      'Computes BEP 52 Merkle roots and previews (dryRun=true, default) or publishes (dryRun=false) local model weight files to Driftmark.',
    properties: {
      repo: string,
      files: strings,
      quant: string,
      revision: string,
      license: string,
      direct: boolean,
      dryRun: boolean,
    },
    required: ['repo', 'files'],
    call(backend, args) {
      const repo = args.text('repo')
      if (!repo || !isRepoId(repo)) throw new Error('SwarmPublish requires repo in ORG/MODEL format')
      // `list` has already left out blank entries and those that aren't strings, so the count
      // below covers only usable paths. Trimming comes before the check for line breaks.
      const files = args.list('files').map((file) => file.trim())
      if (files.length < 1 || files.length > 16 || !isPlain(...files)) {
        throw new Error('SwarmPublish requires 1 to 16 valid local file paths')
      }
      const details = args.texts('quant', 'revision', 'license')
      if (!isPlain(details.quant, details.revision, details.license)) {
        throw new Error('SwarmPublish metadata fields must not contain control characters')
      }
      // Only a literal false publishes. A missing value, or the text 'false', stays a preview.
      const dryRun = args.value('dryRun') !== false
      return backend.swarmPublish?.({ repo, files, ...details, ...args.flags('direct'), dryRun })
    },
  },
  {
    name: 'SwarmGetGlobalPyramid',
    description: 'Fetches live Driftmark global swarm pyramid statistics and model category breakdowns.',
    properties: {},
    call: (backend) => backend.swarmGetGlobalPyramid?.(),
  },
]

/**
 * Gives back the fields for a download, or throws at the first rule that is broken. The sources
 * say where the data comes from and one of them is required; a displayName, pathInRepo or sha256
 * alone isn't enough.
 */
function checkedDownload(args: ToolArguments) {
  const sources = args.texts('magnet', 'torrentPath', 'repoId', 'webseedUrl')
  const details = args.texts('displayName', 'pathInRepo')
  // Lower case first, so that the pattern below accepts either spelling and the backend gets one.
  const sha256 = args.text('sha256')?.toLowerCase()
  const { magnet, webseedUrl } = sources
  const refuse = (reason: string) => {
    throw new Error(`SwarmDownload ${reason}`)
  }
  // `texts` leaves out names without a usable value, so the number of keys is the number of
  // sources given.
  if (Object.keys(sources).length === 0) refuse('requires at least one of magnet, torrentPath, repoId, or webseedUrl')
  if (magnet && !/^magnet:\?/i.test(magnet)) refuse('magnet must start with magnet:?')
  if (webseedUrl && !/^https?:\/\//i.test(webseedUrl)) refuse('webseedUrl must use https:// or http://')
  if (sha256 && !/^[\da-f]{64}$/.test(sha256)) refuse('sha256 must be 64 hex characters')
  // sha256 isn't in this list because its pattern already allows nothing but hex digits.
  if (!isPlain(...Object.values({ ...sources, ...details }))) refuse('fields must not contain control characters')
  return { ...sources, ...details, ...(sha256 && { sha256 }) }
}
