import { existsSync } from 'node:fs'
import path from 'node:path'
import { engineNames } from '#platform/engine/index.ts'
import { keyFiles, keyFolders } from '../effects/key-places.ts'
import { isInside, realPathOf } from '../workspace/paths.ts'
import type { GitLayout } from './git-layout.ts'

/** What a confined command may do with files. All other files can be read. All paths are real ones. */
export interface SandboxRules {
  /** Can't even be read, but for what is writable within. */
  readonly hidden: readonly string[]
  /** Can neither be read nor, if they are sockets, spoken to. */
  readonly hiddenFiles: readonly string[]
  /** With everything below them. */
  readonly writable: readonly string[]
  /** Stay as they are, also within writable folders. */
  readonly readOnlyFolders: readonly string[]
  readonly readOnlyFiles: readonly string[]
}

/** What a system offers to keep a command to such rules. */
export interface SandboxBackend {
  readonly name: 'macos_seatbelt' | 'linux_bwrap'
  /** Writes the rules for one command into files whose names begin with `file`, and gives what the launcher has to know. */
  readonly prepare: (command: {
    readonly file: string
    /** The real workspace. */
    readonly root: string
    readonly rules: SandboxRules
    readonly cwd: string
    readonly realShell: string
  }) => Promise<Readonly<Record<string, string>>>
}

export interface SandboxPlaces {
  readonly git: GitLayout
  /** In which git has to write. */
  readonly gitFolders: readonly string[]
  readonly homeDir: string
  readonly temporaryDir: string
  /** Hold secrets of this program. */
  readonly ownFolders: readonly string[]
  readonly extraWritable: readonly string[]
  readonly extraReadOnly: readonly string[]
  /** Names the sockets of programs that would do what the command may not. */
  readonly env?: NodeJS.ProcessEnv
}

/** In the home folder. */
const privateFolders = [
  ...keyFolders,
  ...['Desktop', 'Documents', 'Downloads', 'Pictures', 'Movies', 'Music'],
  ...['Library/Messages', 'Library/Mail', 'Library/Safari'],
]
/** Shells and git run or obey them whenever the person uses a terminal. */
const startUpFiles = ['.zshrc', '.zshenv', '.zprofile', '.bashrc', '.bash_profile', '.profile', '.gitconfig']
/** In a project: they tell agents what to do. */
const agentFolders = ['.agents', engineNames.projectFolder]
const gitConfigFiles = ['config', 'config.lock']
/** In git's folders. By `commondir`, it takes settings and hooks from any other folder. */
const gitFiles = [...gitConfigFiles, 'config.worktree', 'commondir']

/** For commands in the working folder of `git`. */
export async function sandboxRules(places: SandboxPlaces): Promise<SandboxRules> {
  const { git, gitFolders, homeDir, temporaryDir, ownFolders, extraWritable, extraReadOnly, env = process.env } = places
  const { canonicalCwd: root } = git
  const inHome = (name: string) => path.join(homeDir, name)
  const inRoot = (name: string) => path.join(root, name)
  const privateOnes = await realPaths(privateFolders.map(inHome))
  return {
    hidden: [
      ...privateOnes.filter((folder) => !isInside(folder, root)),
      // Among others the session bus.
      ...(await realPaths([...ownFolders, env.XDG_RUNTIME_DIR ?? '', ...openTerminals(env)])),
    ],
    hiddenFiles: await realPaths([...keyFiles.map(inHome), ...socketsIn(env)]),
    writable: await realPaths([root, temporaryDir, ...gitFolders, ...extraWritable]),
    readOnlyFolders: await realPaths([
      ...['.git/hooks', ...agentFolders].map(inRoot),
      ...extraReadOnly,
      ...gitFolders.map((folder) => path.join(folder, 'hooks')),
      ...(git.kind === 'non_git' ? [] : agentFolders.map((name) => path.join(git.repoRoot, name))),
      ...(git.kind === 'non_git' ? ['hooks'].map(inRoot).filter(isMissing) : []),
    ]),
    readOnlyFiles: await realPaths([
      ...startUpFiles.map(inHome),
      ...gitFolders.flatMap((folder) => gitFiles.map((name) => path.join(folder, name))),
      ...(git.kind === 'git_worktree' ? [inRoot('.git')] : []),
      ...(git.kind === 'non_git' ? ['HEAD'].map(inRoot).filter(isMissing) : []),
      ...(git.kind === 'non_git' && isMissing(inRoot('config')) ? gitConfigFiles.map(inRoot) : []),
    ]),
  }
}

/** Of the ssh agent and of docker, by which a command could use keys and write anywhere. */
const socketsIn = ({ DOCKER_HOST = '', SSH_AUTH_SOCK = '' }: NodeJS.ProcessEnv) => [
  SSH_AUTH_SOCK,
  '/var/run/docker.sock',
  ...(DOCKER_HOST.startsWith('unix://') ? [DOCKER_HOST.slice('unix://'.length)] : []),
]

/** `tmux` and `screen` type into the person's terminals for whoever reaches them there. */
const openTerminals = ({ TMUX_TMPDIR }: NodeJS.ProcessEnv) => [
  ...['/tmp', TMUX_TMPDIR || '/tmp'].map((folder) => path.join(folder, `tmux-${process.getuid?.()}`)),
  ...['/run/screen', '/tmp/screens'],
]

/** A few files make a repository of a folder, and git runs what they name. Those that are there already are something else. */
const isMissing = (file: string) => !existsSync(file)

/** Each once. */
async function realPaths(files: readonly string[]): Promise<readonly string[]> {
  return [...new Set(await Promise.all(files.filter((file) => file.trim()).map(realPathOf)))]
}
