import { Effect } from 'effect'
import {
  define,
  type EnginePlugin,
  EngineToolError,
  type JsonSchema,
  type ToolContext,
} from '#platform/engine/index.ts'
import { recordOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'

export interface SwarmAgentToolsOptions {
  /** Checks what an agent gives, does it, and tells the outcome without secrets. Fails with a message for the agent. */
  readonly callHostTool: (name: string, input: unknown, folder: string) => Promise<object>
  /** Where a session works. */
  readonly getCwd: (sessionId: string) => string
}

interface SwarmTool {
  /** What it is called among the tools for agents from outside, which do the same. */
  readonly hostTool: string
  readonly description: string
  /** By type; names with a `!` can't be left out. */
  readonly input?: { readonly string?: string; readonly boolean?: string; readonly number?: string }
  readonly more?: Readonly<Record<string, JsonSchema>>
  readonly readOnly?: true
}

const actions = ['pause', 'resume', 'pauseAll', 'resumeAll', 'verify', 'reannounce', 'reannounceAll', 'detach']

const tools: Readonly<Record<string, SwarmTool>> = {
  swarm_status: {
    hostTool: 'SwarmStatus',
    description:
      'Get live Vantrel BitTorrent / Driftmark swarm status: seeding/downloading counts, connected peers, seeders, leechers, upload/download speeds, NAT/uTP/DHT/holepunch telemetry, redacted trackers, and active torrents.',
    input: { boolean: 'includePeers includeTorrents' },
    readOnly: true,
  },
  swarm_inspect_torrent: {
    hostTool: 'SwarmInspectTorrent',
    description:
      'Inspect a single active local torrent by displayName, torrent id, btmh, btih, piecesRoot, or filePath, returning piece progress, Merkle status, connected peers, trackers, and redacted magnet.',
    input: { string: 'query!' },
    readOnly: true,
  },
  swarm_search_driftmark: {
    hostTool: 'SwarmSearchDriftmark',
    description: "Search Driftmark's open-weight AI model torrent catalog by model/repo name or keyword.",
    input: { string: 'query!', boolean: 'offline syncIndex' },
    readOnly: true,
  },
  swarm_get_repo_info: {
    hostTool: 'SwarmGetRepoInfo',
    description:
      "Fetch Driftmark repository metadata (quants, files, SHA-256 hashes, seeder/leecher counts, magnets) for a repoId such as 'unsloth/Qwen3.5-0.8B-GGUF'.",
    input: { string: 'repoId!' },
    readOnly: true,
  },
  swarm_download: {
    hostTool: 'SwarmDownload',
    description:
      'Start a real BEP 52 BitTorrent model download into ~/.vantrel/models/ from a magnet URI, local .torrent path, Driftmark repoId, or webseed URL.',
    input: { string: 'magnet torrentPath repoId webseedUrl displayName pathInRepo sha256' },
  },
  swarm_control: {
    hostTool: 'SwarmControl',
    description:
      'Control local swarm torrents: pause, resume, pauseAll, resumeAll, verify, reannounce, reannounceAll, or detach.',
    input: { string: 'torrentId filePath' },
    more: { 'action!': { type: 'string', enum: actions } },
  },
  swarm_set_config: {
    hostTool: 'SwarmSetConfig',
    description: 'Update live swarm seeding configuration (enabled, maxUploadMbps, maxDownloadMbps, hfFirst).',
    input: { boolean: 'enabled hfFirst', number: 'maxUploadMbps maxDownloadMbps' },
  },
  swarm_publish: {
    hostTool: 'SwarmPublish',
    description:
      'Preview (dryRun: true default) or submit local model files to Driftmark as a verified BEP 52 community torrent.',
    input: { string: 'repo! quant revision license', boolean: 'direct dryRun' },
    more: { 'files!': { type: 'array', items: { type: 'string' } } },
  },
  swarm_get_global_pyramid: {
    hostTool: 'SwarmGetGlobalPyramid',
    description: 'Fetch live Driftmark global swarm pyramid statistics, peer counts, and model categories.',
    readOnly: true,
  },
}

/** Tools with which agents watch and steer the exchange of models. */
export const swarmAgentToolsPlugin = ({ callHostTool, getCwd }: SwarmAgentToolsOptions): EnginePlugin =>
  define({
    id: 'vantrel.desktop.swarm-tools',
    effect: ({ permission, tool: registered }) =>
      registered.transform((registry) => {
        for (const [name, tool] of Object.entries(tools)) {
          if (registry.get(name)) continue
          const { description, hostTool, readOnly = false } = tool
          registry.add({
            name,
            description,
            input: inputOf(tool),
            options: { namespace: 'swarm', permission: name, readOnly },
            execute: Effect.fnUntraced(function* (input: unknown, { sessionID }: ToolContext) {
              // It only shows what it would do, unless told otherwise.
              const given = recordOf(input) ?? {}
              const isTrial = name === 'swarm_publish' && given.dryRun !== false
              const metadata = { readOnly: readOnly || isTrial }
              const resources = Object.entries(given).map(([name, value]) => `${name}: ${value}`)
              yield* permission.assert({ sessionID, action: name, resources, save: ['*'], metadata })
              const answer = yield* Effect.tryPromise({
                try: () => callHostTool(hostTool, input, getCwd(sessionID)),
                catch: (error) => new EngineToolError({ message: messageOf(error) }),
              })
              return { content: JSON.stringify(answer, null, 2) }
            }),
          })
        }
      }),
  })

function inputOf({ input = {}, more = {} }: SwarmTool): JsonSchema {
  const simple = Object.entries(input).flatMap(([type, names]) =>
    names.split(' ').map((name): [string, JsonSchema] => [name, { type }]),
  )
  const fields = [...simple, ...Object.entries(more)]
  const plain = (name: string) => name.replace('!', '')
  return {
    type: 'object',
    properties: Object.fromEntries(fields.map(([name, schema]) => [plain(name), schema])),
    required: fields.filter(([name]) => name.endsWith('!')).map(([name]) => plain(name)),
  }
}
