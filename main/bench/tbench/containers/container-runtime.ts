/*
 * Finds a container service that answers and returns how to reach it. The `docker` program is
 * located first, then possible endpoints are asked one after another, and the first that names a
 * server version is taken. If none does, Colima is started and its socket is probed in the same
 * way. Progress is reported as steps, each of which has to be finished before an error is thrown
 * or the next step begins.
 */
import { readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { dockerCommandEnv } from '../../../harness/container/docker.ts'
import { exists } from '../exists.ts'
import type { TBenchRuntime } from '../records.ts'
import { findTool, runTBenchProcess } from '../run-tool.ts'
import { runDocker, type TBenchRun } from './docker.ts'

export interface RuntimeOptions extends TBenchRun {
  readonly env?: NodeJS.ProcessEnv
  readonly homeDir?: string
}

/** Finds a service on this computer that runs containers; starts Colima's when none answers. */
export async function ensureContainerRuntime(options: RuntimeOptions): Promise<TBenchRuntime> {
  const { env = process.env, homeDir = homedir(), progress, signal } = options
  progress.status('Checking container runtime…', 'Probing Docker / OrbStack / Colima sockets')
  const finish = progress.step('[tbench 2/5] Verify container runtime')
  // Closes the open step and hands the error back for the caller to throw, so the compiler sees
  // that control ends there.
  const fail = (message: string) => {
    finish({ exitCode: 1, output: message })
    return new Error(message)
  }
  const dockerBin = await findDocker(env, homeDir)
  if (!dockerBin) throw fail(noDocker)

  // One at a time, not side by side: the order of the list decides which service is used when
  // several run.
  for (const endpoint of await listDockerSocketCandidates(homeDir, env)) {
    const runtime = await probe(dockerBin, endpoint, signal)
    if (!runtime) continue
    finish({ exitCode: 0, output: `Runtime ready: ${runtime.endpointLabel} · ${versionOf(runtime)}` })
    return runtime
  }
  const colima = await findTool('colima', env)
  if (!colima) throw fail(noService)
  // `startColima` opens a step of its own, so this one is closed first, as failed.
  finish({ exitCode: 1, output: 'No Docker daemon answers; starting Colima.' })
  return startColima(colima, dockerBin, { ...options, homeDir })
}

const findDocker = (env: NodeJS.ProcessEnv, homeDir: string) =>
  findTool('docker', env, ['/Applications/Docker.app/Contents/Resources/bin', path.join(homeDir, '.rd/bin')])

/** Fails where no container can run, before anything is fetched for one. */
export async function needDocker(): Promise<void> {
  // Looks only for the `docker` program. Whether a service answers is left to
  // `ensureContainerRuntime`.
  if (!(await findDocker(process.env, homedir()))) throw new Error(noDocker)
}

const noDocker =
  'Docker CLI not found on PATH. Install Docker Desktop, OrbStack, or Colima (`brew install docker colima` on macOS, ' +
  'or `docker.io` on Linux) to run Terminal-Bench containers.'
const noService =
  'No running Docker daemon found (checked Docker Desktop, OrbStack, and Colima). Start Docker Desktop / OrbStack / ' +
  'Colima and re-run `/tbench`.'

const versionOf = ({ osArch, serverVersion }: TBenchRuntime) => `Docker ${serverVersion} (${osArch})`

/**
 * A place to ask for a service, with the label that a person gets to see once it answers.
 */
export interface Endpoint {
  /** Null: the one that `docker` itself chooses. */
  readonly host: string | null
  readonly label: string
}

/** Where a service may answer, the likeliest first. */
export async function listDockerSocketCandidates(
  homeDir: string,
  env: NodeJS.ProcessEnv,
): Promise<readonly Endpoint[]> {
  const own = env.DOCKER_HOST?.trim()
  const runtimeDir = env.XDG_RUNTIME_DIR?.trim()
  const inHome = (socket: string) => `unix://${path.join(homeDir, socket)}`
  const [profiles, instances] = await Promise.all([colimaMachines(homeDir), machinesIn(path.join(homeDir, '.lima'))])
  // The person's own `DOCKER_HOST` comes first. The default context comes last and can still reach
  // a service whose address isn't listed here.
  const endpoints: readonly Endpoint[] = [
    ...(own ? [{ host: own, label: `env DOCKER_HOST (${own})` }] : []),
    { host: inHome('.docker/run/docker.sock'), label: 'Docker Desktop' },
    { host: inHome('.orbstack/run/docker.sock'), label: 'OrbStack' },
    { host: inHome('.rd/docker.sock'), label: 'Rancher Desktop' },
    ...(runtimeDir
      ? [
          { host: `unix://${runtimeDir}/docker.sock`, label: 'Rootless Docker' },
          { host: `unix://${runtimeDir}/podman/podman.sock`, label: 'Podman' },
        ]
      : []),
    { host: 'unix:///var/run/docker.sock', label: 'System Docker (/var/run/docker.sock)' },
    ...profiles.map((name) => ({ host: inHome(`.colima/${name}/docker.sock`), label: `Colima (${name})` })),
    ...instances.map((name) => ({ host: inHome(`.lima/${name}/sock/docker.sock`), label: `Lima (${name})` })),
    { host: null, label: 'default docker context' },
  ]
  return endpoints.filter(({ host }, place) => endpoints.findIndex((other) => other.host === host) === place)
}

/** The machines that Colima or Lima keeps, by name after those that come first. */
async function machinesIn(folder: string, first: readonly string[] = []): Promise<readonly string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  // Folders whose names begin with a dot or an underscore aren't taken for machines. A folder that
  // can't be read gives none.
  const names = entries.filter((entry) => entry.isDirectory() && !/^[._]/.test(entry.name)).map(({ name }) => name)
  const others = names.filter((name) => !first.includes(name)).sort((a, b) => a.localeCompare(b))
  // Preferred names keep their given order, but count only if they exist. Folders `b`, `vantrel`,
  // `a` and `default` come out for Colima as `default`, `vantrel`, `a`, `b`.
  return [...first.filter((name) => names.includes(name)), ...others]
}

const colimaMachines = (homeDir: string) => machinesIn(path.join(homeDir, '.colima'), ['default', 'vantrel'])

async function probe(
  dockerBin: string,
  { host, label }: Endpoint,
  signal?: AbortSignal,
): Promise<TBenchRuntime | null> {
  // A missing socket file rules an endpoint out without running `docker`, which could take up to
  // six seconds. Other addresses, and the null host, have no file to check and are asked directly.
  if (host?.startsWith('unix://') && !(await exists(host.slice('unix://'.length)))) return null
  const question = ['version', '--format', '{{.Server.Version}}|{{.Server.Os}}/{{.Server.Arch}}']
  const { exitCode, stdout } = await runDocker({ dockerBin, dockerHost: host }, question, { timeoutMs: 6000, signal })
  // An answer such as `1.2|linux/arm64` splits into version and platform. The exit code alone
  // doesn't settle it: without a server version the endpoint is passed over.
  const [serverVersion = '', osArch = 'linux'] = (stdout.split('\n')[0] ?? '').split('|').map((part) => part.trim())
  if (exitCode !== 0 || !serverVersion) return null
  return { dockerBin, dockerHost: host, endpointLabel: label, serverVersion, osArch }
}

interface ColimaOptions extends TBenchRun {
  readonly homeDir: string
}

async function startColima(colima: string, dockerBin: string, options: ColimaOptions): Promise<TBenchRuntime> {
  const { homeDir, progress, signal } = options
  const profile = await pickProfile(homeDir)
  const phase = `Starting Colima (${profile})…`
  progress.status(phase, 'Booting Linux container VM for Terminal-Bench')
  const finish = progress.step(`[tbench 2/5] Start Colima (${profile})`)
  // The default profile needs no name on the command line.
  const args = profile === 'default' ? ['start'] : ['start', profile]
  const started = await runTBenchProcess(colima, args, {
    env: { ...process.env, ...dockerCommandEnv() },
    timeoutMs: 120_000,
    signal,
    onLine: (line) => progress.status(phase, line.slice(0, 110)),
  })
  const endpoint = {
    host: `unix://${path.join(homeDir, '.colima', profile, 'docker.sock')}`,
    label: `Colima (${profile})`,
  }
  // A clean exit of `colima` isn't proof enough; the socket must answer before the runtime is
  // handed out.
  const runtime = started.exitCode === 0 ? await probe(dockerBin, endpoint, signal) : null
  if (runtime) {
    const output = `Auto-started Colima (${profile}) · ${versionOf(runtime)}\n${started.output.slice(-900)}`
    finish({ exitCode: 0, output })
    return runtime
  }
  const command = `\`colima ${args.join(' ')}\` (exit ${started.exitCode})`
  const message = `Failed to start container runtime via ${command}:\n${started.output.slice(-1200)}`
  // Colima may exit with 0 and its socket still not answer. The step must show a failure then too,
  // so 0 becomes 1 here, while the message keeps the real code.
  finish({ exitCode: started.exitCode || 1, timedOut: started.timedOut, output: message })
  throw new Error(message)
}

/** One that was set up before. Any other name would make a new machine. */
async function pickProfile(homeDir: string): Promise<string> {
  for (const name of await colimaMachines(homeDir)) {
    // A folder alone doesn't show that a machine was set up, so its `colima.yaml` is looked for.
    // The first match wins, with `default` and `vantrel` tried before other names.
    if (await exists(path.join(homeDir, '.colima', name, 'colima.yaml'))) return name
  }
  return 'default'
}
