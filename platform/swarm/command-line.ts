import { basename, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import type { FetchRequest } from './fetch/fetch-request.ts'
import { gateOf, readGateTarget } from './header-gate.ts'
import type { NetworkOptions } from './peers/network.ts'

export interface CommandLine {
  readonly command: string
  /** What stands without a flag. */
  readonly rest: readonly string[]
  readonly flags: Flags
}

type Flags = ReturnType<typeof parse>['values']

const text = { type: 'string' } as const
const yes = { type: 'boolean' } as const

const FLAGS = {
  // Where and how long
  port: { ...text, default: '0' },
  bind: text,
  'no-dht': yes,
  'no-lsd': yes,
  'no-trackers': yes,
  'control-stdin': yes,
  'max-upload-bps': text,
  'max-download-bps': text,
  paused: yes,
  // A file to fetch
  out: text,
  final: yes,
  url: text,
  magnet: text,
  'torrent-file': text,
  'path-in-repo': text,
  sha256: text,
  'pieces-root': text,
  btmh: text,
  'repo-btih': text,
  'expected-bytes': text,
  'http-range-end': text,
  gate: text,
  'hf-first': yes,
  'swarm-only': yes,
  'swarm-grace-ms': text,
  peer: { ...text, multiple: true },
  // The catalogue
  repo: text,
  quant: text,
  revision: text,
  license: text,
  sync: yes,
  offline: yes,
  direct: yes,
  'dry-run': yes,
  // All answers are JSON; callers say so all the same.
  json: yes,
  'json-progress': yes,
} as const

const parse = (args: string[]) => parseArgs({ args, options: FLAGS, allowPositionals: true })

/** An unknown flag is an error: who asks for a limit must not get a helper without one. */
export function readCommandLine(args: string[]): CommandLine {
  const { values, positionals } = parse(joinValues(args))
  const [command = '', ...rest] = positionals
  return { command, rest, flags: values }
}

/** Writes `--limit -1` as `--limit=-1`: a value may look like a flag, and without this could also be taken for one. */
function joinValues(args: readonly string[]): string[] {
  const joined: string[] = []
  for (let at = 0; at < args.length; at++) {
    const arg = args[at]!
    const flag = Object.entries(FLAGS).find(([name]) => arg === `--${name}`)?.[1]
    joined.push(flag?.type === 'string' && at + 1 < args.length ? `${arg}=${args[++at]}` : arg)
  }
  return joined
}

/** Peers have a few seconds before the web server starts alone. */
const GRACE_MS = 5000

export function readFetchRequest({ flags }: CommandLine): FetchRequest {
  // Links with a secret in them come apart, as everyone can read arguments.
  const { VANTREL_MAGNET, VANTREL_WEB_URL } = process.env
  const { out, gate, 'torrent-file': torrentPath = '', 'http-range-end': lastByte } = flags
  if (!out) throw new Error('--out is missing.')
  return {
    out: resolve(out),
    isFinal: flags.final ?? false,
    url: flags.url ?? VANTREL_WEB_URL ?? '',
    magnet: flags.magnet ?? VANTREL_MAGNET ?? '',
    torrentPath,
    pathInRepo: flags['path-in-repo'] ?? '',
    expectedBytes: wholeNumber('expected-bytes', flags['expected-bytes'] ?? '0'),
    lastByte: lastByte === undefined ? undefined : wholeNumber('http-range-end', lastByte),
    sha256: digest('sha256', flags.sha256, 64),
    piecesRoot: digest('pieces-root', flags['pieces-root'], 64),
    btmh: digest('btmh', flags.btmh, 64),
    repoBtih: digest('repo-btih', flags['repo-btih'], 40),
    gate: gate === undefined ? gateOf(basename(out)) : readGateTarget(gate),
    hfFirst: flags['hf-first'] ?? false,
    swarmOnly: flags['swarm-only'] ?? false,
    graceMs: wholeNumber('swarm-grace-ms', flags['swarm-grace-ms'] ?? `${GRACE_MS}`),
    peers: flags.peer ?? [],
  }
}

export const readNetworkOptions = ({ flags }: CommandLine): NetworkOptions => ({
  port: wholeNumber('port', flags.port),
  host: flags.bind,
  dht: !flags['no-dht'],
  lsd: !flags['no-lsd'],
  trackers: !flags['no-trackers'],
})

/** Bytes per second; -1 for no limit. */
export function readLimit(name: string, given: string | undefined): number {
  return given === undefined || given === '-1' ? -1 : wholeNumber(name, given)
}

function wholeNumber(name: string, given: string): number {
  if (!/^\d{1,15}$/.test(given)) throw new Error(`"${given}" is no whole number (${name}).`)
  return Number(given)
}

function digest(name: string, given = '', length: number): string {
  if (given && !(given.length === length && /^[0-9a-f]+$/i.test(given))) {
    throw new Error(`--${name} needs ${length} hexadecimal digits.`)
  }
  return given.toLowerCase()
}
