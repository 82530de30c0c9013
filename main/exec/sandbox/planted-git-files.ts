import { readdir, readlink, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { readFoundFile } from '../workspace/found-file.ts'
import { detectGitLayout } from './git-layout.ts'

/** How a folder looked before a command ran in it. */
export interface BareGitState {
  readonly folder: string
  /** It belongs to a repository. */
  readonly isGitFolder: boolean
  readonly entries: readonly string[]
  readonly hadDotGit: boolean
}

export interface GitScrub {
  readonly scrubbed: boolean
  /** What was taken away, for people and models. */
  readonly details: readonly string[]
}

/** A HEAD that git takes for one: the name of a branch, or a commit. */
const gitHead = /^ref:\s*refs\/|^[0-9a-f]{40,64}\s*$/
/** Settings that name a program which git runs; their section may begin on the same line. */
const commandSetting = /^[ \t]*(\[[^\]\n]*\])?[ \t]*(fsmonitor|sshcommand|hookspath|gitproxy|pager|editor)[ \t]*=/gim

export async function snapshotBareGitState(cwd: string): Promise<BareGitState> {
  const { canonicalCwd: folder, kind } = await detectGitLayout(cwd)
  const entries = await readdir(folder).catch(reported<string[]>([]))
  return { folder, isGitFolder: kind !== 'non_git', entries, hadDotGit: entries.includes('.git') }
}

/**
 * A command can make a repository of a folder, whose hooks and settings then run programs for whoever calls git there.
 * Takes away what has come since, and leaves what a new repository has by itself.
 */
export async function scrubPlantedGitArtifacts(before: BareGitState): Promise<GitScrub> {
  const { folder, isGitFolder, hadDotGit } = before
  const details = [
    ...(isGitFolder ? [] : await scrubBareRepository(before)),
    ...(hadDotGit ? [] : await scrubNewRepository(path.join(folder, '.git'))),
  ]
  return { scrubbed: details.length > 0, details }
}

/** Without a HEAD beside them, `hooks` and `config` mean nothing to git, and are the project's own. */
async function scrubBareRepository({ folder, entries }: BareGitState): Promise<string[]> {
  const inFolder = (name: string) => path.join(folder, name)
  const isNew = (name: string) => !entries.includes(name)
  if (!gitHead.test(await readHead(inFolder('HEAD')))) return []
  const config = isNew('config') ? await textIn(inFolder('config')) : ''
  const isGitConfig = config.search(commandSetting) >= 0 || /\[core\]/i.test(config)
  return [
    ...(isNew('HEAD') ? await remove(inFolder('HEAD'), 'removed planted bare-git HEAD') : []),
    ...(isNew('hooks') ? await remove(inFolder('hooks'), 'removed planted bare-git hooks/ directory') : []),
    ...(isGitConfig ? await remove(inFolder('config'), 'removed planted bare-git config') : []),
  ]
}

async function scrubNewRepository(dotGit: string): Promise<string[]> {
  const details: string[] = []
  const config = path.join(dotGit, 'config')
  const text = await textIn(config)
  const harmless = text.replace(commandSetting, (_, section = '') => `${section}# scrubbed-by-vantrel = `)
  if (harmless !== text) {
    // Behind a link may lie the person's own settings.
    await rm(config)
      .then(() => writeFile(config, harmless))
      .then(() => details.push('scrubbed dangerous core directive from newly initialized .git/config'))
      .catch(reported(0))
  }
  const hooks = await readdir(path.join(dotGit, 'hooks')).catch(() => [])
  for (const name of hooks.filter((hook) => !hook.endsWith('.sample'))) {
    details.push(...(await remove(path.join(dotGit, 'hooks', name), `removed planted git hook .git/hooks/${name}`)))
  }
  return details
}

/** Says so only when something was there and has gone. */
const remove = (file: string, detail: string): Promise<string[]> =>
  rm(file, { recursive: true }).then(
    () => [detail],
    (error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') reported([])(error)
      return []
    },
  )

/** A link to the branch does, too. */
const readHead = (file: string) =>
  readlink(file).then(
    (target) => `ref: ${target}`,
    () => textIn(file),
  )

const textIn = async (file: string) => (await readFoundFile(file, { inside: undefined }))?.toString() ?? ''

function reported<Value>(instead: Value) {
  return (error: unknown) => {
    logNonFatalError('hostShellSandbox', error)
    return instead
  }
}
