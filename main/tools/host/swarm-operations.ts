/*
 * Lets an agent see and steer the sharing of model files. Reading operations describe the seeding
 * state of the current snapshot, while the others send a named request through `ask` to the
 * handlers of the models. `download` first completes a request from what is known of its
 * repository, and `publish` needs the consent of the person. What comes back passes through
 * `clean`, which redacts each text in it, however deeply nested.
 */
import { realpath } from 'node:fs/promises'
import path from 'node:path'
import type { SwarmSeedingStatus } from '#shared/contracts/swarm.ts'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { Invokes } from '../../host/ipc/invoke-family.ts'
import type { SwarmTransferRequest } from '../../models/swarm/transfer-plan.ts'
import type { ConfirmCommand } from './confirm-command.ts'
import { describeSwarm, inspectTorrent } from './swarm-status.ts'

/** Model files that are fetched from others and shared with them. Tracker secrets never reach an agent. */
export interface SwarmOperations {
  swarmStatus(parts?: { readonly includePeers?: boolean; readonly includeTorrents?: boolean }): Promise<JsonRecord>
  /** By an id, a hash, a name or a file. */
  swarmInspectTorrent(request: { readonly query: string }): Promise<JsonRecord>
  swarmSearchDriftmark(search: {
    readonly query: string
    readonly offline?: boolean
    readonly syncIndex?: boolean
  }): Promise<JsonRecord>
  swarmGetRepoInfo(request: { readonly repoId: string }): Promise<JsonRecord>
  swarmDownload(request: SwarmTransferRequest): Promise<JsonRecord>
  swarmControl(request: {
    readonly action: string
    readonly torrentId?: string
    readonly filePath?: string
  }): Promise<JsonRecord>
  swarmSetConfig(config: SwarmConfig): Promise<JsonRecord>
  /** Unless it's a dry run, the person is asked first. */
  swarmPublish(publication: SwarmPublication): Promise<JsonRecord>
  swarmGetGlobalPyramid(): Promise<JsonRecord>
}

export interface SwarmConfig {
  readonly enabled?: boolean
  readonly maxUploadMbps?: number
  readonly maxDownloadMbps?: number
  readonly hfFirst?: boolean
}

export interface SwarmPublication {
  readonly repo: string
  readonly files: readonly string[]
  readonly quant?: string
  readonly revision?: string
  readonly license?: string
  readonly direct?: boolean
  readonly dryRun: boolean
}

export interface SwarmNeighbours {
  /** The models on this computer. */
  readonly models: {
    readonly invokes: Invokes
    buildSnapshot(): { readonly swarmSeeding?: SwarmSeedingStatus }
  }
  /** Hides the secrets of trackers in any text. */
  readonly redactText: (text: string) => string
}

export function swarmOperations(
  { models, redactText }: SwarmNeighbours,
  confirm: ConfirmCommand,
  activeFolder: () => string,
): SwarmOperations {
  // A function and not a value, so that each use reads the state of that moment. There may be
  // none.
  const seeding = () => models.buildSnapshot().swarmSeeding

  /** Asks what pages ask too. Its snapshot of all models is far more than an agent wants to know. */
  const ask = async (method: string, said: JsonRecord = {}): Promise<JsonRecord> => {
    // A method without a handler and a handler without an answer end the same way: as a result
    // with `ok: false`, not as an exception.
    const answer = await models.invokes[method]?.(said)
    if (!answer) return { ok: false, error: `${method} returned no response.` }
    const { snapshot: _, ...told } = answer
    return told
  }

  const download = async (request: SwarmTransferRequest): Promise<JsonRecord> => {
    const { magnet, pathInRepo, repoId, sha256, torrentPath, webseedUrl } = request
    // Only a request that names nothing but a repository needs the lookup. With a magnet or a
    // torrent file of its own it goes on unchanged.
    if (!repoId || magnet || torrentPath) return ask('localModelSwarmAddTransfer', { ...request })
    const repo = await ask('localModelSwarmRepoInfo', { repoId })
    if (repo.ok === false) {
      return { ok: false, repoId, error: textOf(repo.error) ?? `Failed to resolve Driftmark repo info for ${repoId}.` }
    }
    // Without `pathInRepo` no file matches, and so no digest is taken from the repository.
    const file = listOf(repo.files, recordOf).find((each) => pathInRepo && each.path === pathInRepo)
    const resolved = trimmedTextOf(repo.magnet)
    // The order decides who wins: the web seed and digest of the caller go before those of the
    // repository, which only fill gaps.
    const added = await ask('localModelSwarmAddTransfer', {
      ...request,
      ...(resolved && { magnet: resolved }),
      webseedUrl: webseedUrl ?? trimmedTextOf(repo.webseed),
      sha256: sha256 ?? digestOf(file?.sha256),
    })
    // Tells the agent that the magnet came from the repository and not from its own request.
    return { ...added, ...(resolved && { resolvedFromRepoInfo: true }) }
  }

  const publish = async ({ repo, files, ...details }: SwarmPublication): Promise<JsonRecord> => {
    // What is shown is what is published, also where a name leads elsewhere.
    const filePaths = await Promise.all(files.map((file) => realpath(path.resolve(activeFolder(), file))))
    if (!details.dryRun) {
      const command = `Publish for everyone as ${repo}:\n${filePaths.join('\n')}`
      const isAllowed = await confirm({ command, cwd: activeFolder() })
      // Throwing keeps a refusal from ever reaching the submit below.
      if (!isAllowed) throw new Error('The person declined to publish these files.')
    }
    // A dry run is submitted as well; `dryRun` is among `details`, so the handler is told of it.
    return ask('localModelSwarmSubmit', { repoId: repo, filePaths, ...details })
  }

  const clean = async (answer: JsonRecord | Promise<JsonRecord>) => mapTexts(await answer, redactText)

  return {
    swarmStatus: (parts) => clean(describeSwarm(seeding(), parts)),
    swarmInspectTorrent: ({ query }) => clean(inspectTorrent(seeding(), query)),
    // The empty list stands before the spread, so `results` is there even when the answer holds
    // only an error, and a real list replaces it.
    swarmSearchDriftmark: async (search) => ({ results: [], ...(await clean(ask('localModelSwarmSearch', search))) }),
    swarmGetRepoInfo: async (repo) => ({ files: [], ...(await clean(ask('localModelSwarmRepoInfo', repo))) }),
    swarmDownload: (request) => clean(download(request)),
    async swarmControl(request) {
      const answer = await clean(ask('localModelSwarmAction', request))
      // Read after the action has been answered, not before. The empty object only makes the
      // destructuring possible; without a seeding state `swarmSeeding` is left out.
      const { enabled, pausedAll = false, activeTorrents, connectedPeers } = seeding() ?? {}
      return { ...answer, ...(seeding() && { swarmSeeding: { enabled, pausedAll, activeTorrents, connectedPeers } }) }
    },
    // The handler knows the switch as `seedEnabled`, so it is renamed on the way; the limits keep
    // their names.
    async swarmSetConfig({ enabled: seedEnabled, ...limits }) {
      const { ok, error } = await clean(ask('localModelSetSwarmConfig', { seedEnabled, ...limits }))
      const { enabled, maxUploadMbps, maxDownloadMbps = 0, hfFirst } = seeding() ?? {}
      // The config is read from the snapshot and isn't an echo of the request, so the agent sees
      // the values in force after the call.
      return { ok, error, ...(seeding() && { config: { enabled, maxUploadMbps, maxDownloadMbps, hfFirst } }) }
    },
    swarmPublish: async (publication) => ({ files: [], ...(await clean(publish(publication))) }),
    swarmGetGlobalPyramid: () => clean(ask('localModelSwarmDriftmarkPyramid')),
  }
}

/**
 * Accepts 64 hexadecimal digits, the length of a SHA-256, in either case and with blanks around
 * them. Anything else, such as a digest with a prefix, counts as absent and isn't passed on.
 */
function digestOf(value: unknown): string | undefined {
  const digest = trimmedTextOf(value)?.toLowerCase()
  return digest && /^[0-9a-f]{64}$/.test(digest) ? digest : undefined
}

/**
 * Builds a new record and leaves the given one untouched. Only values are changed, never the names
 * of fields.
 */
function mapTexts(record: JsonRecord, change: (text: string) => string): JsonRecord {
  // Calls itself for lists and `mapTexts` for records, so a text inside a list of records is
  // reached too. Other values are kept.
  const changed = (value: unknown): unknown => {
    if (typeof value === 'string') return change(value)
    if (Array.isArray(value)) return value.map(changed)
    const inner = recordOf(value)
    return inner ? mapTexts(inner, change) : value
  }
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, changed(value)]))
}
