/** What a connected host reports of itself, one fact a line: `gpu:RTX 4090|24|3`, `sys:v1:cpus=16,load1m=0.4`. */
export interface HostCapacitySummary {
  readonly cpus?: number
  readonly load1m?: number
  readonly memFreeGb?: number
  readonly memTotalGb?: number
  /**
   * 0 if the host doesn't tell.
   */
  readonly activeRuns: number
  /**
   * 2 if the host doesn't tell; a told number below 1 is ignored.
   */
  readonly maxRuns: number
  /** Runs that it could still begin. */
  readonly spareCapacity: number
  readonly gpu?: { readonly name: string; readonly vramGb?: number; readonly utilPct?: number }
  readonly tools: readonly string[]
  readonly localRepos: readonly { readonly slug: string; readonly path: string }[]
  readonly tmuxPanes: readonly {
    readonly target: string
    readonly command: string
    readonly cwd: string
    readonly active: boolean
  }[]
  readonly cliAuth: readonly { readonly cli: string; readonly provider: string; readonly status: string }[]
  readonly daemonVersion?: string
  readonly workerVersion?: string
  readonly stagedVersion?: string
  readonly drainState?: string
  readonly updateStatus?: string
  readonly diskFreeGb?: number
  readonly uptimeMs?: number
  readonly tailnetIpv4?: string
  readonly tailnetInferPort?: number
  readonly inferBackend?: string
  readonly inferModel?: string
  readonly inferState?: string
  readonly inferCtx?: number
  readonly inferTokPerSec?: number
  /** It has told how it is doing, not only what it has. */
  readonly hasTelemetry: boolean
}

/**
 * Counted after lines without a target are gone; the first ones stay.
 */
const mostPanes = 12
const mostLogins = 12

type Read = (text: string) => string | number | undefined

/**
 * The check comes before the rounding: `maxRuns=2.7` gives 2, while `maxRuns=0.9` is refused and
 * the default stands.
 */
const number = (isValid: (value: number) => boolean, round = (value: number) => value): Read => {
  return (text) => {
    // `Number('')` is 0, so without this case `load1m=` would count as a load of zero.
    const value = text === '' ? Number.NaN : Number(text)
    return Number.isFinite(value) && isValid(value) ? round(value) : undefined
  }
}
/**
 * An empty value counts as not told.
 */
const text: Read = (value) => value || undefined
const oneOf =
  (...words: string[]): Read =>
  (value) =>
    words.includes(value) ? value : undefined
const positive = (value: number) => value > 0
const notNegative = (value: number) => value >= 0

/** Lines of `key=value` pairs: the member that each key fills. */
const pairs: Readonly<Record<string, Readonly<Record<string, readonly [keyof HostCapacitySummary, Read]>>>> = {
  'sys:v1:': {
    cpus: ['cpus', number(positive, Math.floor)],
    load1m: ['load1m', number(notNegative)],
    memFreeGb: ['memFreeGb', number(notNegative)],
    memTotalGb: ['memTotalGb', number(positive)],
    activeRuns: ['activeRuns', number(notNegative, Math.floor)],
    maxRuns: ['maxRuns', number((runs) => runs >= 1, Math.floor)],
  },
  'fleet:v1:': {
    daemon: ['daemonVersion', text],
    worker: ['workerVersion', text],
    staged: ['stagedVersion', text],
    drain: ['drainState', oneOf('active', 'draining', 'drained')],
    updateStatus: ['updateStatus', oneOf('idle', 'staged', 'draining', 'pending_health', 'rolled_back')],
    diskFreeGb: ['diskFreeGb', number(notNegative)],
    uptimeMs: ['uptimeMs', number(notNegative, Math.floor)],
  },
  'tailnet:v1:': {
    ipv4: ['tailnetIpv4', (address) => (/^100(\.\d{1,3}){3}$/.test(address) ? address : undefined)],
    inferPort: ['tailnetInferPort', number((port) => Number.isInteger(port) && port > 0 && port < 65_536)],
  },
  'infer:v1:': {
    backend: ['inferBackend', oneOf('cuda', 'metal', 'none')],
    model: ['inferModel', text],
    state: ['inferState', text],
    ctx: ['inferCtx', number((tokens) => Number.isInteger(tokens) && tokens > 0)],
    tps: ['inferTokPerSec', number(positive)],
  },
}

/** Lines of an unknown kind are left out; what is told twice counts as told last. */
export function parseHostStatusLines(given: readonly unknown[]): HostCapacitySummary {
  // Trimmed first, as the prefixes are looked for at the very start of a line.
  const lines = given.filter((line) => typeof line === 'string').map((line) => line.trim())
  const after = (prefix: string) =>
    lines.filter((line) => line.startsWith(prefix)).map((line) => line.slice(prefix.length))
  const facts: Partial<Record<keyof HostCapacitySummary, string | number>> = {}
  for (const [prefix, keys] of Object.entries(pairs)) {
    // The comma ends a pair, so no value can contain one.
    for (const pair of after(prefix).flatMap((line) => line.split(','))) {
      // The first `=` divides, so `model=a=b` has the value `a=b`. A pair without one leaves the
      // key empty, which no table has.
      const [, key = '', value = ''] = /^\s*([^=]*?)\s*=(.*)$/s.exec(pair) ?? []
      // `hasOwn` keeps a key such as `constructor` from finding what every object inherits.
      const [member, read] = (Object.hasOwn(keys, key) && keys[key]) || []
      const fact = read?.(value.trim())
      // A value that its reader refuses doesn't wipe out an earlier one: after `cpus=8`, `cpus=x`
      // leaves 8.
      if (member && fact !== undefined) facts[member] = fact
    }
  }
  // The cast holds only as long as each reader in `pairs` gives the type of the member beside it;
  // the compiler doesn't check that. With these defaults, 5 active runs and no told limit leave a
  // spare capacity of 0, not -3.
  const { activeRuns = 0, maxRuns = 2, ...others } = facts as Partial<HostCapacitySummary>
  // The last line with a name wins; `readGpu` gives nothing for one without.
  const gpu = after('gpu:').map(readGpu).findLast(Boolean)
  return {
    ...others,
    activeRuns,
    maxRuns,
    spareCapacity: Math.max(0, maxRuns - activeRuns),
    ...(gpu && { gpu }),
    tools: [...new Set(after('tool:').map((tool) => tool.trim().toLowerCase()))].filter(Boolean),
    localRepos: after('repo:').flatMap(readRepo),
    tmuxPanes: after('tmux:').flatMap(readPane).slice(0, mostPanes),
    cliAuth: readLogins(after('cli_auth:v1:')),
    hasTelemetry: Object.keys(pairs).some((prefix) => after(prefix).length > 0),
  }
}

function readGpu(line: string): HostCapacitySummary['gpu'] {
  // `RTX 4090|24|3` becomes the name, 24 GB of memory and 3 percent in use.
  const [name = '', vram = '', used = ''] = line.split('|').map((field) => field.trim())
  if (!name) return
  const [vramGb, utilPct] = [number(positive)(vram), number(notNegative)(used)]
  // A figure that can't be read is left out and the name stays. The test is by type so that a use
  // of 0 is kept.
  return { name, ...(typeof vramGb === 'number' && { vramGb }), ...(typeof utilPct === 'number' && { utilPct }) }
}

function readRepo(line: string): HostCapacitySummary['localRepos'] {
  // Split at the first `=`, so the folder may contain more of them.
  const [, name = '', folder = ''] = /^([^=]*)=(.*)$/s.exec(line) ?? []
  const [slug, path] = [name.trim().toLowerCase(), absolutePath(folder.trim())]
  // A list of one or none, which `flatMap` joins, so unusable lines vanish.
  return slug && path ? [{ slug, path }] : []
}

/** Without detours; nothing for a path that isn't absolute or climbs above the root. */
function absolutePath(path: string): string | undefined {
  if (!path.startsWith('/') || path.includes('\0')) return
  const folders: string[] = []
  for (const name of path.split('/')) {
    // Only names that aren't empty are pushed, so undefined means that nothing was left to leave:
    // `/a/../b` gives `/b`, but `/a/../../b` gives nothing.
    if (name === '..' && folders.pop() === undefined) return
    if (name && name !== '.' && name !== '..') folders.push(name)
  }
  return `/${folders.join('/')}`
}

function readPane(line: string): HostCapacitySummary['tmuxPanes'] {
  const [target = '', command = '', cwd = '', active] = line.split('|').map((field) => field.trim())
  // Anything but `1` counts as not active, a missing field too.
  return target ? [{ target, command: command || 'shell', cwd, active: active === '1' }] : []
}

function readLogins(lines: readonly string[]): HostCapacitySummary['cliAuth'] {
  const logins = new Map<string, HostCapacitySummary['cliAuth'][number]>()
  for (const line of lines) {
    const [cli = '', provider = '', status = ''] = line.split(':').map((field) => field.trim())
    const login = { cli: cli.toLowerCase(), provider: provider.toLowerCase(), status }
    const isKnown = ['anthropic', 'openai', 'google'].includes(login.provider)
    // Built from lower-case names, so `Codex:OpenAI` and `codex:openai` are one login.
    const key = `${login.cli}:${login.provider}`
    // Here the first usable line wins, unlike with the pairs above. A line with another status
    // doesn't take the place, so a later `connected` still counts. The status itself must be in
    // lower case.
    if (login.cli && isKnown && ['connected', 'installed'].includes(status) && !logins.has(key)) logins.set(key, login)
  }
  return [...logins.values()].slice(0, mostLogins)
}
