import { constants } from 'node:fs'
import { open, readdir, readlink, rm, stat, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { isHarmlessSetting } from '../../base/git/harmless-settings.ts'
import { readFoundFile } from '../workspace/found-file.ts'
import { isInside, realPathOf } from '../workspace/paths.ts'
import { detectGitLayout, type GitLayout } from './git-layout.ts'
import { secretFolders } from './host-shell-sandbox.ts'

/** How a folder looked before a command ran in it. */
export interface BareGitState {
  readonly folder: string
  /** It belongs to a repository. */
  readonly isGitFolder: boolean
  readonly entries: readonly string[]
  readonly hadDotGit: boolean
  /** The one that all worktrees of its repository share, then those of each. */
  readonly gitFolders: readonly GitFolder[]
}

interface GitFolder {
  readonly folder: string
  readonly entries: readonly string[]
}

export interface GitScrub {
  readonly scrubbed: boolean
  /** What was taken away, for people and models. */
  readonly details: readonly string[]
}

/** A HEAD that git takes for one: the name of a branch, or a commit. */
const gitHead = /^ref:\s*refs\/|^[0-9a-f]{40,64}\s*$/
/** So much of it git looks at. */
const headLength = 255
/** Settings that name a program which git runs; their section may begin on the same line. */
const commandSetting = /^[ \t]*(\[[^\]\n]*\])?[ \t]*(fsmonitor|sshcommand|hookspath|gitproxy|pager|editor)[ \t]*=/gim
const mostRead = 1024 ** 2
const scrubMark = '# scrubbed-by-vantrel'

export async function snapshotBareGitState(cwd: string): Promise<BareGitState> {
  const git = await detectGitLayout(cwd)
  const folder = git.canonicalCwd
  const entries = await readdir(folder).catch(reported<string[]>([]))
  const gitFolders = await gitFoldersOf(git)
  return { folder, isGitFolder: git.kind !== 'non_git', entries, hadDotGit: entries.includes('.git'), gitFolders }
}

async function gitFoldersOf(git: GitLayout): Promise<readonly GitFolder[]> {
  if (git.kind === 'non_git') return []
  const worktrees = path.join(git.commonGitDir, 'worktrees')
  const names = await readdir(worktrees).catch(() => [])
  const folders = [git.commonGitDir, ...names.map((name) => path.join(worktrees, name))]
  return Promise.all(folders.map(async (folder) => ({ folder, entries: await readdir(folder).catch(() => []) })))
}

/**
 * A command can make a repository of a folder, whose hooks and settings then run programs for whoever calls git there. And
 * beside the settings of a repository it can put others. Takes away what has come since, and leaves what git writes by itself.
 */
export async function scrubPlantedGitArtifacts(before: BareGitState): Promise<GitScrub> {
  const { folder, isGitFolder, hadDotGit, gitFolders } = before
  const newOne = hadDotGit ? undefined : await newGitFolder(folder)
  const details = [
    ...(isGitFolder ? [] : await scrubBareRepository(before)),
    ...(newOne ? await scrubNewRepository(newOne) : []),
    ...(await scrubBesides(gitFolders)),
  ]
  return { scrubbed: details.length > 0, details }
}

/** Where commands can't write in a sandbox lies another project's history, with hooks and settings of the person's. */
async function newGitFolder(folder: string): Promise<string | undefined> {
  const git = await detectGitLayout(folder)
  if (git.kind === 'non_git' || git.repoRoot !== folder) return
  const places = [folder, ...(await Promise.all(secretFolders(homedir()).map(realPathOf)))]
  return places.some((place) => isInside(place, git.commonGitDir)) ? git.commonGitDir : undefined
}

/** Without a HEAD beside them, `hooks` and `config` mean nothing to git, and are the project's own. */
async function scrubBareRepository({ folder, entries }: BareGitState): Promise<string[]> {
  const inFolder = (name: string) => path.join(folder, name)
  const isNew = (name: string) => !entries.includes(name)
  if (!gitHead.test(await readHead(inFolder('HEAD')))) return []
  const config = isNew('config') ? await textIn(inFolder('config')) : ''
  const isLarge = isNew('config') && (await isTooLarge(inFolder('config')))
  const isGitConfig = isLarge || config.search(commandSetting) >= 0 || /\[core\]/i.test(config)
  return [
    ...(isNew('HEAD') ? await remove(inFolder('HEAD'), 'removed planted bare-git HEAD') : []),
    ...(isNew('hooks') ? await remove(inFolder('hooks'), 'removed planted bare-git hooks/ directory') : []),
    ...(isGitConfig ? await remove(inFolder('config'), 'removed planted bare-git config') : []),
  ]
}

async function scrubNewRepository(gitFolder: string): Promise<string[]> {
  const details = await scrubSettings(
    path.join(gitFolder, 'config'),
    (text) => text.replace(commandSetting, (_, section = '') => `${section}${scrubMark} = `),
    'scrubbed dangerous core directive from newly initialized .git/config',
  )
  const hooks = await readdir(path.join(gitFolder, 'hooks')).catch(() => [])
  for (const name of hooks.filter((hook) => !hook.endsWith('.sample'))) {
    details.push(...(await remove(path.join(gitFolder, 'hooks', name), `removed planted git hook .git/hooks/${name}`)))
  }
  return [...details, ...(await scrubBesides([{ folder: gitFolder, entries: [] }]))]
}

/** By `commondir`, git takes settings and hooks from any folder, and a new `config.worktree` is beside protected settings. */
async function scrubBesides(gitFolders: readonly GitFolder[]): Promise<string[]> {
  const details: string[] = []
  const shared = gitFolders[0]?.folder
  for (const { folder, entries } of gitFolders) {
    const inFolder = (name: string) => path.join(folder, name)
    const place = await realPathOf(folder)
    // Each worktree needs one, which names the folder that all share.
    if (folder !== shared) {
      const restored = (text: string) => (!text || path.resolve(place, text.trim()) === shared ? text : `${shared}\n`)
      details.push(...(await scrubSettings(inFolder('commondir'), restored, 'restored commondir of a worktree')))
    } else if (!entries.includes('commondir')) {
      details.push(...(await remove(inFolder('commondir'), 'removed planted .git/commondir')))
    }
    if (entries.includes('config.worktree')) continue
    const detail = 'scrubbed dangerous settings from new config.worktree'
    details.push(...(await scrubSettings(inFolder('config.worktree'), harmlessLines, detail)))
  }
  return details
}

/** Of settings that git writes for single worktrees, those remain that start nothing; all on lines of their own. */
function harmlessLines(text: string): string {
  let section = ''
  const isHarmless = (line: string) => {
    const [, name, part] = /^\s*\[([\w.-]+)(?:\s+"([^"\\]*)")?\]\s*$/.exec(line) ?? []
    if (name) section = [name.toLowerCase(), ...(part === undefined ? [] : [part])].join('.')
    const [, key = '', value] = /^\s*([a-z][\w-]*)\s*=\s*(.*?)\s*$/i.exec(line) ?? []
    const setting = { name: `${section}.${key.toLowerCase()}`, value }
    // With a backslash at its end it would go on.
    const isSetting = key && !line.trimEnd().endsWith('\\')
    return (
      name ||
      /^\s*(?:[#;]|$)/.test(line) ||
      (isSetting && (isHarmlessSetting(setting) || setting.name === 'core.worktree'))
    )
  }
  const lines = text.split('\n').map((line) => (isHarmless(line) ? line : `${scrubMark} ${line}`))
  return lines.join('\n')
}

/** What is too large to be read goes as a whole. */
async function scrubSettings(file: string, harmless: (text: string) => string, detail: string): Promise<string[]> {
  if (await isTooLarge(file)) return remove(file, `removed oversized .git/${path.basename(file)}`)
  const text = await textIn(file)
  if (harmless(text) === text) return []
  // Behind a link may lie the person's own settings.
  return rm(file)
    .then(() => writeFile(file, harmless(text)))
    .then(() => [detail])
    .catch(reported<string[]>([]))
}

/** Says so only when something was there and has gone. */
const remove = (file: string, detail: string): Promise<string[]> =>
  rm(file, { recursive: true }).then(
    () => [detail],
    (error: NodeJS.ErrnoException) => {
      if (!['ENOENT', 'ENOTDIR'].includes(error.code ?? '')) reported([])(error)
      return []
    },
  )

/** A link to the branch does, too. Git reads no more than the beginning. */
const readHead = (file: string) =>
  readlink(file).then(
    (target) => `ref: ${target}`,
    () => beginningOf(file).catch(() => ''),
  )

async function beginningOf(file: string): Promise<string> {
  await using opened = await open(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  const { buffer, bytesRead } = await opened.read(Buffer.alloc(headLength), 0, headLength)
  return buffer.toString('latin1', 0, bytesRead)
}

const isTooLarge = (file: string) =>
  stat(file).then(
    ({ size }) => size > mostRead,
    () => false,
  )

const textIn = async (file: string) =>
  (await readFoundFile(file, { inside: undefined, most: mostRead }))?.toString() ?? ''

function reported<Value>(instead: Value) {
  return (error: unknown) => {
    logNonFatalError('hostShellSandbox', error)
    return instead
  }
}
