import { createHash, randomBytes } from 'node:crypto'
import { cpSync, lstatSync, mkdirSync, readFileSync, realpathSync, rmSync, symlinkSync, utimesSync } from 'node:fs'
import { readdir, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { resolveConfigRoot } from '../env/config-folder.ts'
import { writeFileAtomicSync } from '../files/atomic-file.ts'
import { statsOf } from '../files/stats-of.ts'
import { type GitSetting, isHarmlessSetting } from './harmless-settings.ts'

/**
 * A repository may have come from anywhere, and its settings name programs. So where nobody trusts it, git never reads them,
 * but a copy of ours with only the harmless ones. All else it finds in the real folders.
 */
export interface SettingsCopy {
  /** By these variables git finds the copy. */
  readonly env: NodeJS.ProcessEnv
  /** Git takes it for the folder that all working trees of a repository share. */
  readonly folder: string
  /** The real one. */
  readonly sharedFolder: string
}

/** What git is asked first. Neither question starts anything, and git refuses folders of other people. */
export const settingsQuestions = {
  places: ['rev-parse', '--absolute-git-dir', '--git-common-dir', '--is-inside-work-tree'],
  /** Also what is included, which may depend on all the rest. */
  settings: ['config', '--list', '--show-scope', '-z'],
} as const

export interface SettingsAnswers {
  /** When git was asked. */
  readonly since: number
  readonly places: Uint8Array
  readonly settings: Uint8Array
}

/** Never where agents may write, as in the folder for temporary files. */
const copiesFolder = () => path.join(resolveConfigRoot(), 'git-settings')

/** A folder that doesn't exist. By it, git finds no repository where there was none, not even one that is made meanwhile. */
export const noRepository = (): string => path.join(copiesFolder(), 'none')

interface HeldCopy {
  readonly copy: SettingsCopy
  /** The `.git` by which git has found the repository, what the copy was made from, and the copy. */
  readonly files: readonly [dotGit: string, ...others: string[]]
  readonly stamps: string
}

/** By the folder in which git was asked. */
const held = new Map<string, HeldCopy>()
const mostHeld = 500
/** Some drives tell times no better. What is younger may change once more and seem the same. */
const tickMs = 1000
const dayMs = 24 * 60 * 60 * 1000

/** The copy that was made for a folder, while all that it was made from is the same. */
export function heldCopy(folder: string): SettingsCopy | undefined {
  const known = held.get(folder)
  // The folder itself may be gone.
  const isThere = known && statsOf(folder) && dotGitsAbove(folder)[0] === known.files[0]
  if (isThere && stampsOf(known.files) === known.stamps) return known.copy
  held.delete(folder)
}

/** Makes the copy by what git has answered in a folder that belongs to a repository. */
export function copySettings(folder: string, { since, places, settings: list }: SettingsAnswers): SettingsCopy {
  const [named = '', shared = '', isInside] = Buffer.from(places).toString().split('\n')
  const gitFolder = realpathSync.native(named)
  const sharedFolder = realpathSync.native(path.resolve(realpathSync.native(folder), shared))
  const settings = readSettings(list)
  const own = path.join(copiesFolder(), createHash('sha256').update(`${gitFolder}\0${sharedFolder}`).digest('hex'))
  const config = writeCopy(own, sharedFolder, [...settings.filter(isTakenOver), ...switchedOff(settings, sharedFolder)])

  const dotGits = dotGitsAbove(folder)
  const dotGit = dotGits.find((place) => statsOf(place)?.isFile() || realpathSync.native(place) === gitFolder)
  const copy: SettingsCopy = {
    folder: own,
    sharedFolder,
    env: {
      GIT_DIR: gitFolder, // by it git finds branches
      GIT_COMMON_DIR: own,
      GIT_OBJECT_DIRECTORY: path.join(sharedFolder, 'objects'),
      GIT_SHALLOW_FILE: path.join(sharedFolder, 'shallow'),
      // The settings could name any other folder, and its files would be shown as changes.
      ...(dotGit && isInside === 'true' ? { GIT_WORK_TREE: path.dirname(dotGit) } : { GIT_IMPLICIT_WORK_TREE: '0' }),
    },
  }
  const includesOthers = settings.some(({ name, isOfPerson }) => !isOfPerson && /^include(?:if)?\./.test(name))
  if (dotGit && dotGit === dotGits[0] && !includesOthers) {
    const copied = isLinked(path.join(own, 'info')) ? [] : ['info/exclude', 'info/attributes']
    const others = ['config', ...copied].map((name) => path.join(sharedFolder, name))
    const sources = [dotGit, path.join(gitFolder, 'config.worktree'), ...others] as const
    const files = [...sources, config] as const
    const stamps = stampsOf(files)
    if (held.size >= mostHeld) held.clear()
    if (sources.every((file) => isOlder(file, since - tickMs))) held.set(folder, { copy, files, stamps })
  }
  return copy
}

/** Each `.git` in a folder or around it, the nearest first. Git passes over those that are none. */
function dotGitsAbove(folder: string): string[] {
  const found: string[] = []
  for (let place = realpathSync.native(folder); ; place = path.dirname(place)) {
    const file = path.join(place, '.git')
    if (statsOf(file)) found.push(file)
    if (place === path.dirname(place)) return found
  }
}

/** Of a folder only which one it is: in `.git`, files come and go. */
const stampsOf = (files: readonly string[]): string =>
  files
    .map(statsOf)
    .map((stats) => stats && [stats.dev, stats.ino, ...(stats.isDirectory() ? [] : [stats.ctimeMs, stats.size])].join())
    .join(';')

function isOlder(file: string, time: number): boolean {
  const stats = statsOf(file)
  return !stats || stats.isDirectory() || stats.ctimeMs < time
}

interface ScopedSetting extends GitSetting {
  readonly isOfPerson: boolean
}

/** Names and values may be in any encoding, so each byte is taken for a letter. */
function readSettings(list: Uint8Array): ScopedSetting[] {
  const entries = Buffer.from(list)
    .toString('latin1')
    .matchAll(/(\w+)\0([^\n\0]*)(?:\n([^\0]*))?\0/gy)
  return [...entries].map(([, scope = '', name = '', value]) => {
    return { name, value, isOfPerson: /^(?:system|global|command)$/.test(scope) }
  })
}

const isTakenOver = (setting: ScopedSetting) => !setting.isOfPerson && isHarmlessSetting(setting)

/** What git would do besides, also by the person's own settings. */
function switchedOff(settings: readonly ScopedSetting[], sharedFolder: string): GitSetting[] {
  const hooks = new Set(settings.flatMap(({ name }) => /^hook\.(.*)\./s.exec(name)?.[1] ?? []))
  const hasOwnStore = settings.some(({ name, isOfPerson }) => isOfPerson && name === 'lfs.storage')
  const store = Buffer.from(path.join(sharedFolder, 'lfs')).toString('latin1')
  return [
    ...[...hooks].map((hook) => ({ name: `hook.${hook}.enabled`, value: 'false' })),
    // A stranger has signed it, if anybody.
    ...['log.showsignature', 'commit.gpgsign', 'tag.gpgsign'].map((name) => ({ name, value: 'false' })),
    { name: 'format.pretty', value: 'medium' },
    // A repository within this one has settings of its own, which nobody has looked through.
    ...['submodule.recurse', 'status.submodulesummary'].map((name) => ({ name, value: 'false' })),
    { name: 'diff.submodule', value: 'short' },
    // After a commit git tidies up, and asks a program what may go.
    { name: 'maintenance.auto', value: 'false' },
    // A look at what has changed would lock the index, and the person's own `git commit` fail at that moment.
    { name: 'diff.autorefreshindex', value: 'false' },
    // Git-lfs would look for its files beside the copy.
    ...(hasOwnStore ? [] : [{ name: 'lfs.storage', value: store }]),
  ]
}

/** Gives the file with the settings. */
function writeCopy(folder: string, sharedFolder: string, settings: readonly GitSetting[]): string {
  const config = path.join(folder, 'config')
  const text = Buffer.from(settings.map(lineOf).join(''), 'latin1')
  const before = statsOf(config)
  if (!before) {
    void removeOldCopies().catch((error) => logNonFatalError('git', error, 'remove-old-copies'))
    mkdirSync(path.join(folder, 'refs'), { recursive: true, mode: 0o700 }) // else it's no repository for git
  }
  for (const name of ['info', 'worktrees']) link(path.join(sharedFolder, name), path.join(folder, name))
  // There no link leads to a network drive.
  if (process.platform === 'win32') copyInstead(path.join(sharedFolder, 'info'), path.join(folder, 'info'))
  if (!before || !readFileSync(config).equals(text)) writeFileAtomicSync(config, text)
  else if (Date.now() - before.mtimeMs > dayMs) utimesSync(config, new Date(), new Date())
  return config
}

function link(target: string, place: string) {
  try {
    symlinkSync(target, place, 'junction')
  } catch {
    // It is there already. Without one, only further working trees can't be made.
  }
}

/** Whether there is a link that leads to its target. */
const isLinked = (place: string) =>
  lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink() && statsOf(place) !== undefined

function copyInstead(target: string, place: string) {
  if (!statsOf(target) || isLinked(place)) return
  rmSync(place, { recursive: true, force: true })
  cpSync(target, place, { recursive: true })
}

/** `[remote "origin"] url = "…"`, each in a section of its own. */
function lineOf({ name, value }: GitSetting): string {
  const [, section, , subsection, key] = /^([^.]*)(\.(.*))?\.([^.]*)$/s.exec(name) ?? []
  const heading = subsection === undefined ? section : `${section} ${quoted(subsection)}`
  return `[${heading}]\n\t${key}${value === undefined ? '' : ` = ${quoted(value)}`}\n`
}

const quoted = (text: string) => `"${text.replace(/[\\"]/g, '\\$&').replaceAll('\n', '\\n')}"`

/** Those of last week. Whoever needs one again makes it anew, so none may be gone by half. */
async function removeOldCopies(): Promise<void> {
  const root = copiesFolder()
  for (const name of await readdir(root).catch(() => [])) {
    const copy = path.join(root, name)
    const config = await stat(path.join(copy, 'config')).catch(() => undefined)
    if (!config || Date.now() - config.mtimeMs < 7 * dayMs) continue
    const aside = `${copy}.${randomBytes(3).toString('hex')}`
    await rename(copy, aside)
    await rm(aside, { recursive: true })
  }
}
