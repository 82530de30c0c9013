/*
 * Looks for config files, sockets and programs of the appliance and gathers them in one record.
 * All lookups run side by side, and each turns a failed file access into an empty or absent
 * result, so a computer without any of this gets an answer rather than an error. Locations given
 * in `paths` go before those of the environment.
 */
import { access, constants, lstat, readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import {
  type FoundBinary,
  type FoundSocket,
  readHostGrant,
  readIsolationGrant,
  readPowerGrant,
  readScreensGrant,
  readUpdateGrant,
  type VantrelOsDetection,
} from '#shared/contracts/vantrel-os.ts'
import { parseRecord } from '#shared/json/fields.ts'
import { compositorSocketPath, type Environment, signerSocketPath, type VantrelOsPaths } from './places.ts'

/**
 * 256 KiB. A file of exactly this size is still read; a larger one counts as absent.
 */
const mostConfigBytes = 262_144

/** Whether this computer is the maker's appliance, and how it is set up. What can't be read counts as absent. */
export async function readVantrelOsHostConfig(
  env: Environment = process.env,
  paths: VantrelOsPaths = {},
): Promise<VantrelOsDetection> {
  const { etcDir = '/etc/vantrel-os' } = paths
  const readConfig = async <Value>(name: string, read: (value: unknown) => Value) =>
    read(parseRecord(await readSmallFile(path.join(etcDir, name))))
  // The system's own folder is searched before those of `PATH`. Given folders replace both.
  const folders = paths.binarySearchDirs ?? [
    '/run/current-system/sw/bin',
    ...(env.PATH ?? '').split(path.delimiter).map((folder) => folder.trim()),
  ]
  const [host, power, isolation, screens, updates, signer, compositor, vxVmm, vxUpdate] = await Promise.all([
    readConfig('host.json', readHostGrant),
    readConfig('power.json', readPowerGrant),
    readConfig('isolation.json', readIsolationGrant),
    readConfig('screens.json', readScreensGrant),
    readConfig('updates.json', readUpdateGrant),
    findSocket(signerSocketPath(env, paths.signerSocketPath)),
    findSocket(compositorSocketPath(env, paths.compositorSocketPath)),
    findBinary('vx-vmm', paths.vmmBinaryPath?.trim() || env.VX_VMM_BIN?.trim(), folders),
    findBinary('vx-update', paths.updateBinaryPath?.trim() || env.VX_UPDATE_BIN?.trim(), folders),
  ])
  // One readable grant or one live socket is enough. Programs don't count, since finding `vx-vmm`
  // alone doesn't make the computer an appliance.
  return {
    detected: [host, power, isolation, screens, updates].some(Boolean) || signer.exists || compositor.exists,
    host,
    power,
    isolation,
    screens,
    updates,
    sockets: { signer, compositor },
    binaries: { vxVmm, vxUpdate },
  }
}

async function readSmallFile(file: string): Promise<string> {
  try {
    const about = await stat(file)
    return about.isFile() && about.size <= mostConfigBytes ? await readFile(file, 'utf8') : ''
  } catch {
    return ''
  }
}

/**
 * `lstat` doesn't follow links, so a link to a socket counts as absent. The path is reported
 * either way.
 */
async function findSocket(socketPath: string | null): Promise<FoundSocket> {
  const about = socketPath ? await lstat(socketPath).catch(() => undefined) : undefined
  return { path: socketPath, exists: about?.isSocket() ?? false }
}

/** A named one that can't run isn't replaced by another. */
async function findBinary(name: string, named: string | undefined, folders: readonly string[]): Promise<FoundBinary> {
  // Empty entries go, because joined with the name they would point into the working directory.
  const files = named ? [named] : [...new Set(folders)].filter(Boolean).map((folder) => path.join(folder, name))
  for (const file of files) if (await isProgram(file)) return { name, path: file, exists: true }
  return { name, path: null, exists: false }
}

/**
 * Folders can pass the `X_OK` check too, hence the look at `isFile`.
 */
const isProgram = (file: string) =>
  Promise.all([stat(file), access(file, constants.X_OK)]).then(
    ([about]) => about.isFile(),
    () => false,
  )
