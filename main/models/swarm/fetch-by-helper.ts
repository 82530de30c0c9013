import { type JsonRecord, numberOf, textOf } from '#shared/json/fields.ts'
import type { FetchProgress, FileFetch } from '../store/file-fetch.ts'
import { HelperProcess, type SwarmHelper } from './helper-process.ts'

/** What the beginning of a file has to be like, in the helper's words. */
export type GateTarget = 'zuzurav2' | 'qwen4' | 'lora' | 'maple' | 'safetensors' | 'mmproj' | 'raw'

export interface HelperFetch extends FileFetch {
  readonly gate: GateTarget
  /** Its address goes before other people's computers. */
  readonly hfFirst: boolean
  /** In bytes a second; -1 is no limit. Asked again and again: the person may change it on the way. */
  readonly getLimit: () => number
}

/** The helper has seen that the file is something else. No other way to it would help. */
export const isRefusedByHeader = (message: string): boolean => message.includes(HEADER_GATE)

/** People needn't read by which words programs know it. */
export const withoutGateWords = (message: string): string => message.replace(` (${HEADER_GATE})`, '')

const HEADER_GATE = 'piece-0 header gate'

const QUIT_MS = 1500

/** Fetches what a part file still lacks from other people's computers and from the file's web address. */
export async function runSwarmFetch(helper: SwarmHelper, request: HelperFetch): Promise<void> {
  const { getLimit, onProgress, signal, token } = request
  signal.throwIfAborted()
  const run = new HelperProcess(helper, argumentsOf(request), {
    secrets: { HF_TOKEN: token },
    onRecord(record) {
      followLimit()
      onProgress(progressOf(record))
    },
  })
  let limit = -1
  const followLimit = () => {
    const wanted = getLimit()
    if (wanted !== limit) run.say('DL_LIMIT', `${wanted}`)
    limit = wanted
  }
  followLimit()
  const stop = () => void run.stop(QUIT_MS)
  signal.addEventListener('abort', stop, { once: true })
  const { code, error } = await run.ended.finally(() => signal.removeEventListener('abort', stop))
  signal.throwIfAborted()
  if (code !== 0) throw new Error(error || `vantrel-swarm fetch exited with code ${code}`)
}

function argumentsOf({ file, gate, hfFirst, lastByte }: HelperFetch): string[] {
  const { downloadURL, expectedBytes, partPath, sha256, swarm } = file
  const values = {
    url: downloadURL,
    out: partPath,
    'expected-bytes': `${expectedBytes}`,
    sha256,
    'pieces-root': swarm?.piecesRoot,
    btmh: swarm?.infohashV2,
    'repo-btih': swarm?.repoInfohashV1,
    'path-in-repo': swarm?.pathInRepoTorrent,
    'http-range-end': lastByte === null ? undefined : `${lastByte}`,
    gate,
  }
  const flags = Object.entries(values).flatMap(([name, value]) => (value ? [`--${name}`, value] : []))
  return ['fetch', ...flags, '--json-progress', '--control-stdin', ...(hfFirst ? ['--hf-first'] : [])]
}

const sources = ['lan', 'swarm', 'swarm+hf'] as const

function progressOf(record: JsonRecord): FetchProgress {
  const amount = (name: string) => numberOf(record[name]) ?? 0
  return {
    downloadedBytes: amount('downloadedBytes'),
    bytesPerSec: amount('bytesPerSec'),
    source: sources.find((source) => source === textOf(record.source)) ?? 'huggingface',
    connectedPeers: amount('connectedPeers'),
    lanPeers: amount('lanPeers'),
    seeders: amount('seeders'),
    swarmBytes: amount('swarmBytes'),
    hfBytes: amount('hfBytes'),
  }
}
