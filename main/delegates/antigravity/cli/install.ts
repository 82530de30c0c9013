/*
 * Brings the latest release into a folder of its own and makes it the active one. Under a lock
 * file it reads the manifest, refuses to go back to an older version, and uses a copy that is
 * already there if that one still tells the right version. Otherwise the archive is downloaded and
 * hashed at once, checked, unpacked into a staging folder and renamed into place. The active
 * record is written only after that, so a failure on the way doesn't touch it.
 */
import { execFile } from 'node:child_process'
import { createHash, randomUUID } from 'node:crypto'
import { createWriteStream, existsSync } from 'node:fs'
import { chmod, mkdir, open, readdir, readFile, rename, rm, stat, symlink } from 'node:fs/promises'
import path from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { Data } from 'effect'
import { numberOf, parseRecord } from '#shared/json/fields.ts'
import { asError } from '../../../base/as-error.ts'
import { isProcessAlive } from '../../../base/processes/leftover-process.ts'
import { snapshotProcessEnv } from '../../../base/processes/login-shell-env.ts'
import { probeAntigravityVersion } from './find-program.ts'
import { type AntigravityManifest, fetchAntigravityManifest, type ReleaseSource } from './release.ts'
import { aliasOf, protect, type Runtimes } from './runtimes.ts'
import { compareVersions } from './version.ts'

const downloadLimit = 5 * 60_000
/** A process that has hung for so long won't finish any more. */
const lockLimit = 2 * downloadLimit

/** Why the program couldn't be installed. */
export class AntigravityInstallerError extends Data.TaggedError('AntigravityInstallerError')<{
  readonly message: string
  readonly cause?: unknown
}> {}

/** How far it is. */
export interface AntigravityInstallProgress {
  readonly phase: 'manifest' | 'downloading' | 'verifying' | 'ready'
  readonly version?: string
  readonly downloadedBytes: number
  /** Null when the server doesn't tell. */
  readonly totalBytes: number | null
}

type OnProgress = (progress: AntigravityInstallProgress) => void

/** Installs the latest release of the agent's program. Whatever fails, the version in use stays as it was. */
export async function installAntigravityCli(
  runtimes: Runtimes,
  source: ReleaseSource,
  onProgress: OnProgress = () => {},
): Promise<void> {
  try {
    await install(runtimes, source, onProgress)
  } catch (error) {
    throw asError(AntigravityInstallerError, error)
  }
}

async function install(runtimes: Runtimes, source: ReleaseSource, onProgress: OnProgress): Promise<void> {
  // Taken outside the `try`, so that a failed attempt doesn't remove the lock of whoever holds it.
  const unlock = await lock(runtimes.folder)
  // The last total that was told, so that `ready` can repeat it. It stays null when the version
  // was already there, and `ready` then says 0 bytes.
  let size: number | null = null
  const tell: OnProgress = (progress) => {
    size = progress.totalBytes
    onProgress(progress)
  }
  const tellReady = (version: string) =>
    onProgress({ phase: 'ready', version, downloadedBytes: size ?? 0, totalBytes: size })
  try {
    tell({ phase: 'manifest', downloadedBytes: 0, totalBytes: null })
    const release = await fetchAntigravityManifest(source)
    const active = await runtimes.readActive()
    // With 1.5.30 active, a manifest that says 1.5.21 is refused. The same version passes and is
    // activated again or repaired.
    if (active && compareVersions(release.version, active.version) < 0) {
      throw new Error(`Refusing accidental Antigravity CLI downgrade (${active.version} -> ${release.version}).`)
    }
    const { sha512, version } = release
    const folder = runtimes.versionFolder(version)
    const present = await findProgramIn(folder).catch(() => undefined)
    // Being there isn't enough: the program has to run and say exactly this version, or it is
    // downloaded again.
    if (present && (await probeAntigravityVersion(present, snapshotProcessEnv()).catch(() => null)) === version) {
      await runtimes.activate({ version, binaryPath: present, sha512 })
      tellReady(version)
      return
    }
    // Lies beside the final folder and so on the same file system, where a rename needs no
    // copying. The random part keeps it apart from leftovers of an earlier attempt.
    const unfinished = `${folder}.staging-${randomUUID().slice(0, 8)}`
    try {
      // Kept relative, for example `agy-cli/antigravity`, because the folder in front of it
      // changes with the rename.
      const program = path.relative(unfinished, await unpack(release, unfinished, tell))
      // A folder that isn't empty can't be replaced by a rename. It is removed only now, when the
      // new one is complete.
      await runtimes.remove(folder)
      await rename(unfinished, folder)
      await protect(folder)
      await runtimes.activate({ version, binaryPath: path.join(folder, program), sha512 })
    } finally {
      // After a successful rename there is nothing left under this name, and `force` makes that no
      // error.
      await rm(unfinished, { recursive: true, force: true })
    }
    // Comes after the activation, so that the clean-up already knows the new version as the one in
    // use.
    await runtimes.prune()
    tellReady(version)
  } finally {
    await unlock()
  }
}

/** Gives the program. Nothing is unpacked before all of it has come and is what the maker has described. */
async function unpack(
  { sha512, url, version }: AntigravityManifest,
  folder: string,
  onProgress: OnProgress,
): Promise<string> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  // Beside the folder and not in it, so that the archive doesn't mix with what is unpacked.
  const archive = `${folder}.tar`
  try {
    // The manifest's address has been checked, and a redirect would lead past that check, so it
    // fails. The time limit covers the whole body, not just the first answer.
    const response = await fetch(url, { redirect: 'error', signal: AbortSignal.timeout(downloadLimit) })
    if (!response.ok || !response.body) throw new Error(`Antigravity CLI download failed (HTTP ${response.status})`)
    const hash = createHash('sha512')
    // A missing header gives 0 here and so becomes null.
    const totalBytes = Number(response.headers.get('content-length')) || null
    let downloadedBytes = 0
    const hashed = async function* (chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        // Hashed on its way to the disk, so the file needn't be read a second time.
        hash.update(chunk)
        downloadedBytes += chunk.length
        onProgress({ phase: 'downloading', version, downloadedBytes, totalBytes })
        yield chunk
      }
    }
    await pipeline(Readable.fromWeb(response.body), hashed, createWriteStream(archive, { mode: 0o600 }))
    onProgress({ phase: 'verifying', version, downloadedBytes, totalBytes })
    const digest = hash.digest('hex')
    if (digest !== sha512) {
      throw new Error(`checksum_mismatch: expected SHA-512 ${sha512.slice(0, 16)}…, got ${digest.slice(0, 16)}…`)
    }
    // `tar` is part of all three systems. It refuses names that lead out of the folder.
    await promisify(execFile)('tar', ['-xf', archive, '-C', folder, '--no-same-owner'])
  } finally {
    await rm(archive, { force: true })
  }
  const program = await findProgramIn(folder)
  if (!program) throw new Error("Unpacked Antigravity archive did not contain an 'antigravity' executable.")
  // The archive may have been packed without the permission to execute.
  await chmod(program, 0o755)
  const alias = aliasOf(program)
  // The target is a bare name, because the folder is still to be renamed.
  if (process.platform !== 'win32' && !existsSync(alias)) await symlink(path.basename(program), alias)
  return program
}

async function findProgramIn(folder: string): Promise<string | undefined> {
  const entries = await readdir(folder, { withFileTypes: true })
  // Looks in the folder and one level below: `agy-cli/antigravity` is found, `a/b/antigravity`
  // isn't.
  const folders = [folder, ...entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(folder, name))]
  // The program's own name comes first, so that the alias beside it isn't taken for the program.
  const names = process.platform === 'win32' ? ['antigravity.exe', 'agy.exe'] : ['antigravity', 'agy']
  for (const file of folders.flatMap((each) => names.map((name) => path.join(each, name)))) {
    if ((await stat(file).catch(() => undefined))?.isFile()) return file
  }
  return undefined
}

/** Two copies of this program could install at the same time. */
async function lock(folder: string): Promise<() => Promise<void>> {
  const file = path.join(folder, '.install.lock')
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const owner = parseRecord(await readFile(file, 'utf8').catch(() => ''))
  const age = Date.now() - ((await stat(file).catch(() => undefined))?.mtimeMs ?? 0)
  // A lock is given up when its process is gone, or after 10 minutes even if a process with that
  // number lives, since numbers are used again. Without a lock file the age is huge and the
  // removal does nothing.
  if (!isProcessAlive(numberOf(owner?.pid) ?? 0) || age > lockLimit) await rm(file, { force: true })
  // `wx` fails if the file exists, so when two copies try to create it at the same moment only one
  // succeeds.
  const handle = await open(file, 'wx', 0o600).catch(() => undefined)
  if (!handle) throw new Error('Another Antigravity CLI installation is already in progress.')
  // The process number is what the next attempt checks; the age is taken from the file's own time.
  await handle.writeFile(JSON.stringify({ pid: process.pid, createdAtMs: Date.now() }))
  await handle.close()
  return () => rm(file, { force: true })
}
