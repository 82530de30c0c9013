import { chmod, lstat, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { numberOf, parseRecord, textOf } from '#shared/json/fields.ts'
import { writeFileAtomic } from '../../../base/files/atomic-file.ts'
import { isProcessAlive } from '../../../base/processes/leftover-process.ts'
import { compareVersions, hasVersionTriple } from './version.ts'

/** The copy of the agent's program that is used, of those that were installed from here. */
export interface AntigravityActiveInstall {
  readonly version: string
  readonly binaryPath: string
}

const isPosix = process.platform !== 'win32'

/**
 * A folder with installed versions of the agent's program. `active.json` names the one in use; a file in `leases` keeps
 * another for as long as a process runs it.
 */
export class Runtimes {
  readonly folder: string

  constructor(folder: string) {
    this.folder = folder
  }

  async readActive(): Promise<AntigravityActiveInstall | null> {
    const record = parseRecord(await readFile(this.#activeFile, 'utf8').catch(() => ''))
    const [version, binaryPath] = [textOf(record?.version), textOf(record?.binaryPath)]
    return version && binaryPath ? { version, binaryPath } : null
  }

  async activate({
    binaryPath,
    sha512,
    version,
  }: AntigravityActiveInstall & { readonly sha512: string }): Promise<void> {
    const alias = aliasOf(binaryPath)
    const agyAliasPath = (await lstat(alias).catch(() => undefined)) ? alias : binaryPath
    const record = { version, binaryPath, agyAliasPath, sha512, installedAtMs: Date.now() }
    await writeFileAtomic(this.#activeFile, `${JSON.stringify(record, null, 2)}\n`)
  }

  versionFolder(version: string): string {
    return path.join(this.folder, version)
  }

  /** Keeps the version that a process runs, until the function that it gives is called. */
  async hold(binaryPath: string, pid: number): Promise<() => Promise<void>> {
    const [version = '..'] = path.relative(this.folder, binaryPath).split(path.sep)
    if (version === '..' || path.isAbsolute(version)) return async () => {}
    const lease = path.join(this.#leases, `${pid}.json`)
    await mkdir(this.#leases, { recursive: true, mode: 0o700 })
    await writeFile(lease, `${JSON.stringify({ pid, version, startedAtMs: Date.now() })}\n`, { mode: 0o600 })
    return () => rm(lease, { force: true })
  }

  /** Removes all versions but those in use and the newest other one. */
  async prune(): Promise<void> {
    const kept = new Set(await this.#heldVersions())
    const active = await this.readActive()
    if (active) kept.add(active.version)
    const entries = await readdir(this.folder, { withFileTypes: true })
    const versions = entries
      .filter((entry) => entry.isDirectory() && hasVersionTriple(entry.name))
      .map(({ name }) => name)
    const others = versions.filter((name) => !kept.has(name)).sort((a, b) => compareVersions(b, a))
    for (const version of others.slice(1)) await this.remove(this.versionFolder(version)).catch(() => {})
  }

  async remove(folder: string): Promise<void> {
    await protect(folder, false)
    await rm(folder, { recursive: true, force: true })
  }

  async #heldVersions(): Promise<string[]> {
    const versions: string[] = []
    for (const name of await readdir(this.#leases).catch(() => [])) {
      const file = path.join(this.#leases, name)
      const lease = parseRecord(await readFile(file, 'utf8').catch(() => ''))
      const version = textOf(lease?.version)
      if (version && isProcessAlive(numberOf(lease?.pid) ?? 0)) versions.push(version)
      else await rm(file, { force: true })
    }
    return versions
  }

  get #activeFile(): string {
    return path.join(this.folder, 'active.json')
  }

  get #leases(): string {
    return path.join(this.folder, 'leases')
  }
}

/** The short name of an installed program, beside it. There is none on Windows. */
export const aliasOf = (binaryPath: string): string => path.join(path.dirname(binaryPath), 'agy')

/** Nothing may change an installed version, or it may again. */
export async function protect(file: string, isProtected = true): Promise<void> {
  const about = isPosix ? await lstat(file).catch(() => undefined) : undefined
  if (!about || about.isSymbolicLink()) return
  const mode = about.mode & 0o111 ? 0o755 : 0o644
  const setMode = () => chmod(file, isProtected ? mode & 0o555 : mode)
  if (!isProtected) await setMode()
  if (about.isDirectory()) for (const name of await readdir(file)) await protect(path.join(file, name), isProtected)
  if (isProtected) await setMode()
}
