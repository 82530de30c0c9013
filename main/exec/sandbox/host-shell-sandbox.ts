import { randomBytes } from 'node:crypto'
import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { engineDataFolder, type ShellCreateEvent } from '#platform/engine/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { resolveConfigRoot } from '../../base/env/config-folder.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import { safePathSegment } from '../../base/files/path-segment.ts'
import { realPathOf } from '../workspace/paths.ts'
import { bubblewrap } from './bubblewrap.ts'
import { detectGitLayout } from './git-layout.ts'
import { type SandboxBackend, sandboxRules } from './sandbox-rules.ts'
import { seatbelt } from './seatbelt.ts'

export interface SandboxOptions {
  /** Hears once why commands run without a sandbox. */
  readonly warn: (message: string) => void
  /** Hold secrets of this program, besides its usual folders. */
  readonly ownFolders?: () => readonly string[]
  readonly homeDir?: string
  /** The system's own without it. Fails where there is none. */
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

/** Commands read their files when they start. */
const keptFilesMs = 24 * 60 * 60 * 1000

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
 * alone, and private folders are closed to them. Without such a sandbox they run as they are.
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
      warn(`Commands run without a sandbox: ${messageOf(error)}`)
      return undefined
    })
    const backend = await finding
    if (!backend) return { wrapped: false }

    const folders = await makeFolders(path.join(sessionsRoot, safePathSegment(sessionId, 'default'), 'sandbox'))
    const git = await detectGitLayout(workspaceRoot)
    const rules = await sandboxRules({
      git,
      homeDir,
      temporaryDir: folders.tmp,
      ownFolders: [...secretFolders(homeDir), ...ownFolders()],
      extraWritable: extraAllowedWriteDirs,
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
  return Promise.reject(new Error('this system has none.'))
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

/** One for all commands of a shell, and with its name. Written anew when anything has changed it. */
async function ensureSandboxLauncher(folder: string, realShell: string): Promise<string> {
  const name = path.basename(realShell).toLowerCase()
  const file = path.join(folder, /^[\w.-]+$/.test(name) ? name : 'zsh')
  const current = await readFile(file, 'utf8').catch(() => '')
  if (current !== launcher) await writeFileAtomic(file, launcher, { mode: 0o755 })
  return file
}
