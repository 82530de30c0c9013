/*
 * Builds one report on the appliance. Host detection runs first, since it supplies the socket and
 * binary paths for the probes that follow; the services and the updater's folder are then read
 * side by side. A service probe catches its own failure and puts it in an error field, so one
 * broken service does not hide the others. A service that is absent gives error null, which sets
 * "not there" apart from "there but failing".
 */
import { access, readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import type { FoundBinary, FoundSocket, VantrelOsStatus, VantrelOsUpdateState } from '#shared/contracts/vantrel-os.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { VantrelOsCompositorClient } from './compositor.ts'
import { readVantrelOsHostConfig } from './detect.ts'
import type { Environment, VantrelOsPaths } from './places.ts'
import { VantrelOsSignerClient } from './signer.ts'
import { socketTimeoutMs } from './socket-request.ts'
import { VantrelOsVmmClient } from './vm-monitor.ts'

export interface VantrelOsOptions {
  readonly env?: Environment
  /** For each of the services behind sockets. */
  readonly timeoutMs?: number
  /**
   * Falls back to timeoutMs in a status report. Calls made through vantrel-os.ts pass it on as it
   * is, so there the client's own 15000 ms applies when it is unset.
   */
  readonly vmmTimeoutMs?: number
  readonly vmmStateDir?: string
  readonly updateStateDir?: string
  readonly paths?: VantrelOsPaths & { readonly updateStateDir?: string }
}

/** Asks all services at once. Never fails: each says for itself what is wrong with it. */
export async function collectVantrelOsStatus(options: VantrelOsOptions = {}): Promise<VantrelOsStatus> {
  const { env = process.env, paths = {}, timeoutMs = socketTimeoutMs } = options
  const { updateStateDir = paths.updateStateDir, vmmStateDir, vmmTimeoutMs = timeoutMs } = options
  const detection = await readVantrelOsHostConfig(env, paths)
  const { binaries, detected, sockets, updates: grant } = detection
  const [signer, compositor, vmm, state] = await Promise.all([
    signerStatus(sockets.signer, { env, timeoutMs }),
    compositorStatus(sockets.compositor, { env, timeoutMs }),
    vmmStatus(binaries.vxVmm, { env, stateDir: vmmStateDir, timeoutMs: vmmTimeoutMs }),
    readVantrelOsUpdateState({ env, stateDir: updateStateDir }),
  ])
  const { exists: available, path: binaryPath } = binaries.vxUpdate
  const updates = { available, binaryPath, grant, state }
  return { detected, checkedAtMs: Date.now(), detection, signer, compositor, vmm, updates }
}

/** What the updater has left behind; null when it never ran here. */
export async function readVantrelOsUpdateState({
  env = process.env,
  stateDir = env.VX_UPDATE_STATE_DIR?.trim() || '/var/lib/vantrel-os/update',
}: {
  readonly env?: Environment
  readonly stateDir?: string
} = {}): Promise<VantrelOsUpdateState | null> {
  const isFolder = await stat(stateDir).then(
    (about) => about.isDirectory(),
    () => false,
  )
  if (!isFolder) return null
  // The first line that is not blank in "installed" counts; a missing or empty file gives an empty
  // list and so null. The lock counts by being there, whatever it contains.
  const [[installedCommit = null], rejectedCommits, pinnedCommits, lockActive] = await Promise.all([
    readLines(path.join(stateDir, 'installed')),
    readLines(path.join(stateDir, 'rejected')),
    readLines(path.join(stateDir, 'pinned')),
    access(path.join(stateDir, 'lock')).then(
      () => true,
      () => false,
    ),
  ])
  return { stateDir, installedCommit, rejectedCommits, pinnedCommits, lockActive }
}

/**
 * A file that cannot be read looks the same as an empty one. "one\n\ntwo" gives ["one", "two"].
 */
async function readLines(file: string): Promise<string[]> {
  const text = await readFile(file, 'utf8').catch(() => '')
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
}

interface Access {
  readonly env: Environment
  readonly timeoutMs: number
}

async function signerStatus({ exists, path: socketPath }: FoundSocket, access: Access) {
  const silent = { reachable: false, socketPath, status: null, error: null }
  if (!exists || !socketPath) return silent
  try {
    const status = await new VantrelOsSignerClient({ ...access, socketPath }).status()
    return { reachable: true, socketPath, status, error: null }
  } catch (error) {
    return { ...silent, error: messageOf(error) }
  }
}

async function compositorStatus({ exists, path: socketPath }: FoundSocket, access: Access) {
  const silent = { reachable: false, socketPath, info: null, windows: [], error: null }
  if (!exists || !socketPath) return silent
  try {
    const client = new VantrelOsCompositorClient({ ...access, socketPath })
    // Both requests have to succeed: if the list fails, the info is dropped too and the catch
    // reports the error with no windows.
    const [info, { windows }] = await Promise.all([client.info(), client.list()])
    // A refusal is an answer and not an exception, so info and windows stay in the report although
    // reachable is false. Without a code the error reads "refused".
    const error = info.type === 'refused' ? info.code || 'refused' : null
    return { reachable: info.type === 'info', socketPath, info, windows, error }
  } catch (error) {
    return { ...silent, error: messageOf(error) }
  }
}

async function vmmStatus(
  { exists: available, path: binaryPath }: FoundBinary,
  access: Access & { readonly stateDir?: string },
) {
  if (!available || !binaryPath) return { available, binaryPath, runs: [], error: null }
  try {
    const { error, ok, runs } = await new VantrelOsVmmClient({ ...access, binaryPath }).listRuns()
    // The program can answer with ok false and give no reason; the fixed text then keeps error
    // from being null, which would read as success.
    return { available, binaryPath, runs, error: ok ? null : error || 'list_runs_failed' }
  } catch (error) {
    return { available, binaryPath, runs: [], error: messageOf(error) }
  }
}
