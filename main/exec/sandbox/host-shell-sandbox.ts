import { hash, randomBytes } from 'node:crypto'
import { mkdir, readdir, readFile, rm, stat, utimes } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { engineDataFolder, type ShellCreateEvent } from '#platform/engine/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { resolveConfigRoot } from '../../base/env/config-folder.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import { safePathSegment } from '../../base/files/path-segment.ts'
import { realPathOf } from '../workspace/paths.ts'
import { bubblewrap } from './bubblewrap.ts'
import { detectGitLayout } from './git-layout.ts'
import { ownGitFolders } from './own-git-folders.ts'
import { type SandboxBackend, sandboxRules } from './sandbox-rules.ts'
import { seatbelt } from './seatbelt.ts'

export interface SandboxOptions {
  /** Hears once why commands run without a sandbox. */
  readonly warn: (message: string) => void
  /** Hold secrets of this program, besides its usual folders. */
  readonly ownFolders?: () => readonly string[]
  readonly homeDir?: string
  /** The system's own without it. Fails with "ENOENT" where there is none. */
  readonly findBackend?: () => Promise<SandboxBackend>
}

export interface SandboxRequest {
  /** Holds a folder for each session. */
  readonly sessionsRoot: string
  readonly sessionId: string
  /** The only folder of the person's in which commands may write. */
  readonly workspaceRoot: string
  readonly extraAllowedWriteDirs: readonly string[]
  readonly extraDeniedWriteDirs: readonly string[]
}

export interface PreparedSandbox {
  readonly wrapped: boolean
  /** The command writes its process id there. */
  readonly pidFilePath?: string
}

/** Hold secrets of this program, whatever the system. */
export const secretFolders = (homeDir: string): readonly string[] => [
  path.join(homeDir, '.vantrel'),
  resolveConfigRoot(),
  engineDataFolder(),
]

const dayMs = 24 * 60 * 60 * 1000
/** Commands read their files when they start. */
const keptFilesMs = dayMs
/** Of a project in which nobody works any more. */
const keptCachesMs = 30 * dayMs

/** Each names a folder of a program that fails when it can't write there. */
const cacheVariables = [
  ...['CCACHE_DIR', 'DENO_DIR', 'GOCACHE', 'GRADLE_USER_HOME', 'npm_config_cache'],
  ...['POETRY_CACHE_DIR', 'PRE_COMMIT_HOME', 'UV_CACHE_DIR'],
]

/** It is replaced by the command itself, whose process id is therefore its own. */
const launcher = `#!/bin/sh
if [ -n "$VX_SANDBOX_PID_FILE" ]; then printf "%s" "$$" > "$VX_SANDBOX_PID_FILE" 2>/dev/null || true; fi
if [ "$VX_SANDBOX_BACKEND" = "macos_seatbelt" ]; then
  exec "$VX_SANDBOX_EXEC_BIN" -f "$VX_SANDBOX_PROFILE" "$VX_SANDBOX_REAL_SHELL" "$@"
else
  exec "$VX_SANDBOX_BWRAP_RUNNER" "$@"
fi
`

/**
 * Changes commands that are about to start so that they run in the system's sandbox: they can write in their workspace
 * alone, and private folders are closed to them. Where the system has no sandbox they run as they are. Where it has one that
 * doesn't work, they fail.
 */
export function hostShellSandbox({
  warn,
  ownFolders = () => [],
  homeDir = homedir(),
  findBackend = backendOfSystem,
}: SandboxOptions): (shell: ShellCreateEvent, request: SandboxRequest) => Promise<PreparedSandbox> {
  let finding: Promise<SandboxBackend | undefined> | undefined
  return async (shell, { sessionsRoot, sessionId, workspaceRoot, extraAllowedWriteDirs, extraDeniedWriteDirs }) => {
    finding ??= findBackend().catch((error) => {
      if (error.code === 'ENOENT') {
        warn(`Commands run without a sandbox: ${messageOf(error)}`)
        return undefined
      }
      // The computer may only have been busy.
      finding = undefined
      throw new Error(`The sandbox for commands is switched on, but doesn't work here: ${messageOf(error)}`)
    })
    const backend = await finding
    if (!backend) return { wrapped: false }

    const folders = await makeFolders(path.join(sessionsRoot, safePathSegment(sessionId, 'default'), 'sandbox'))
    const git = await detectGitLayout(workspaceRoot)
    const gitFolders = await ownGitFolders(git)
    const cacheFolder = await makeCacheFolder(
      path.join(sessionsRoot, '_sandbox-caches'),
      gitFolders.at(-1) ?? git.canonicalCwd,
    )
    const rules = await sandboxRules({
      git,
      gitFolders,
      homeDir,
      temporaryDir: folders.tmp,
      ownFolders: [...secretFolders(homeDir), ...ownFolders()],
      extraWritable: [...extraAllowedWriteDirs, cacheFolder],
      extraReadOnly: extraDeniedWriteDirs,
    })
    const stamp = `${Date.now()}-${randomBytes(4).toString('hex')}`
    const file = path.join(folders.profiles, stamp)
    const pidFilePath = path.join(folders.pids, `${stamp}.pid`)
    const cwd = await realPathOf(shell.cwd)
    const realShell = shell.shell
    Object.assign(shell.env, {
      ...(await backend.prepare({ file, root: git.canonicalCwd, rules, cwd, realShell })),
      VX_SANDBOX_BACKEND: backend.name,
      VX_SANDBOX_REAL_SHELL: realShell,
      VX_SANDBOX_PID_FILE: pidFilePath,
      TMPDIR: folders.tmp,
      TEMP: folders.tmp,
      TMP: folders.tmp,
      ...Object.fromEntries(cacheVariables.map((name) => [name, path.join(cacheFolder, name)])),
      // Java reads no `TMPDIR`.
      JAVA_TOOL_OPTIONS: `${shell.env.JAVA_TOOL_OPTIONS ?? ''} "-Djava.io.tmpdir=${folders.tmp}"`.trim(),
    })
    shell.cwd = cwd
    shell.shell = await ensureSandboxLauncher(path.join(sessionsRoot, '_sandbox-launchers'), realShell)
    return { wrapped: true, pidFilePath }
  }
}

/** Whether this system can keep commands in a sandbox. */
export const canSandbox = (): Promise<boolean> =>
  backendOfSystem().then(
    () => true,
    () => false,
  )

function backendOfSystem(): Promise<SandboxBackend> {
  if (process.platform === 'darwin') return seatbelt()
  if (process.platform === 'linux') return bubblewrap()
  return Promise.reject(Object.assign(new Error('this system has none.'), { code: 'ENOENT' }))
}

async function makeFolders(root: string) {
  const make = async (name: string) => {
    await mkdir(path.join(root, name), { recursive: true })
    return realPathOf(path.join(root, name))
  }
  const folders = { tmp: await make('tmp'), profiles: await make('profiles'), pids: await make('pids') }
  await removeOldFiles(folders.profiles)
  await removeOldFiles(folders.pids)
  return folders
}

/** Their names begin with the time at which they were made. */
async function removeOldFiles(folder: string): Promise<void> {
  const old = (await readdir(folder)).filter((name) => Number.parseInt(name, 10) < Date.now() - keptFilesMs)
  await Promise.all(old.map((name) => rm(path.join(folder, name), { force: true })))
}

/**
 * Programs that build fail without a cache. The person's own stay closed: what lies there also runs outside. So each project
 * gets a folder for them.
 */
async function makeCacheFolder(root: string, project: string): Promise<string> {
  const folder = path.join(root, hash('sha256', project).slice(0, 16))
  await mkdir(folder, { recursive: true })
  const now = new Date()
  await utimes(folder, now, now)
  // They may be large.
  void removeOldCaches(root).catch((error) => logNonFatalError('hostShellSandbox', error))
  return folder
}

async function removeOldCaches(root: string): Promise<void> {
  for (const name of await readdir(root)) {
    const folder = path.join(root, name)
    const { mtimeMs } = await stat(folder)
    if (mtimeMs < Date.now() - keptCachesMs) await rm(folder, { recursive: true, force: true })
  }
}

/** One for all commands of a shell, and with its name. Written anew when anything has changed it. */
async function ensureSandboxLauncher(folder: string, realShell: string): Promise<string> {
  const name = path.basename(realShell).toLowerCase()
  const file = path.join(folder, /^[\w.-]+$/.test(name) ? name : 'zsh')
  const current = await readFile(file, 'utf8').catch(() => '')
  if (current !== launcher) await writeFileAtomic(file, launcher, { mode: 0o755 })
  return file
}
