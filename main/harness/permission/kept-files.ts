import { constants } from 'node:fs'
import { access, lstat } from 'node:fs/promises'
import path from 'node:path'
import { hasUnreadableName, isDatabaseAtWork, type KeptFiles, largestFile, slashed } from '#platform/engine/index.ts'
import { runGit } from '../../base/git/git.ts'
import type { Discarded, JudgedEffect } from '../../exec/effects/judged-effect.ts'
import { isPattern, patternOf } from '../../exec/effects/key-places.ts'
import type { Places } from '../../exec/effects/places.ts'
import { detectGitLayout } from '../../exec/sandbox/git-layout.ts'
import { changedSince, movedByGit, touchedSince, uncovered } from '../../exec/workspace/changed-since.ts'
import type { CommandChanges } from '../../exec/workspace/command-changes.ts'
import { ownEntriesBelow } from '../../exec/workspace/entries-below.ts'
import { isCached, isMadeAnew, isOutput } from '../../exec/workspace/made-anew.ts'
import { isInside } from '../../exec/workspace/paths.ts'
import { areUnsaved, filesAt, mostKept, mostListed, unsavedFiles } from '../../exec/workspace/unsaved-files.ts'
import { mayChangeThings } from '../core/checking-commands.ts'
import type { MadeFiles } from './made-files.ts'

/** In bytes, of a command. */
const mostBytes = 100 * 1024 ** 2
const mostEntries = 50_000
/** Before work is thrown away, a command waits longer for git than others do. */
const patienceMs = 20_000

/** Effects of what changes nothing. */
const looking: readonly string[] = ['looks', 'looksOutside', 'private'] satisfies JudgedEffect['effect'][]

/** Where a chat works. */
export interface Project {
  readonly cwd: string
  readonly places: Places
  readonly made: MadeFiles
}

/**
 * What "Undo" is to bring back after a command: the files that it names, and unless it is known to change no others, all
 * that git couldn't give back. `changes` is filled when the command has ended.
 */
export async function filesToKeep(
  command: string,
  effects: readonly JudgedEffect[],
  project: Project,
  changes?: CommandChanges,
): Promise<KeptFiles> {
  const { cwd, made, places } = project
  const changing = effects.filter(({ effect }) => !looking.includes(effect))
  if (changing.length === 0) return { paths: [] }
  const folder = places.follow(cwd)
  const { discarded, named, unlisted } = await filesOf(changing, project)
  const all = [...new Set([...discarded.files, ...named.files.keys()])]
  const paths = all.filter((file) => !hasUnreadableName(file))
  const missing = paths.filter((file) => named.files.get(file) === '')
  const begun = Date.now()
  const traits = {
    // What was moved is no copy, whatever else the line does.
    isCopying: changing.every(({ endangers, isCopying, movedTo }) => (endangers || isCopying) && movedTo === undefined),
    isLooking: !mayChangeThings(command),
    isMadeAnew: (file: string) => isOutput(file, folder),
  }
  const hear = (changed: readonly string[]) => {
    if (changes) changes.files = changed.filter((file) => !traits.isMadeAnew(file))
  }
  // Of a file that nobody can open, only a look at all tells afterwards whether it's gone.
  const areAllReadable = paths.length === all.length
  const areAllNamed =
    changing.every(({ endangers }) => endangers) &&
    named.isWhole &&
    unlisted.length === 0 &&
    areAllReadable &&
    !(await haveTwins(paths))
  const ofNamed = {
    paths,
    ...traits,
    hearOf: hear,
    async findOthers() {
      await made.note(missing, begun)
      // A name may stand for more by now: `mkdir new; mv *.md new`.
      const now = await filesOf(changing, project, mostListed)
      const known = new Set(paths)
      const others = [...now.named.files.keys()].filter((file) => !known.has(file)).map((file) => ({ path: file }))
      // Too many have come to look them up.
      return [...others, ...now.unlisted.map(uncovered)]
    },
  }
  if (areAllNamed && !effects.some(({ isMisleading }) => isMisleading)) return ofNamed
  const before = await unsavedFiles(cwd)
  let now = before
  let isOfGit = (_file: string) => false
  const isIgnored = (file: string) => (now.files.get(file) ?? before.files.get(file)) === '!'
  // Git may have what there is no room for.
  const unsavedFirst = Map.groupBy(paths, (file) => before.files.has(file) || missing.includes(file))
  const kept = new Set([...(unsavedFirst.get(true) ?? []), ...(unsavedFirst.get(false) ?? [])].slice(0, mostKept))
  const others = [...before.files.keys()].filter((file) => !kept.has(file) && !hasUnreadableName(file))
  const unnamed = namedFirst(others, command, folder)
  // People keep settings of their own in `.vscode` and the like.
  const isNobodys = (file: string) => isCached(file, folder) || (isIgnored(file) && isOutput(file, folder))
  // What a second look finds may only not have been listed before. So nothing is new but what the line names.
  if (areAllNamed && !before.isWhole) return { ...ofNamed, unnamed, isNobodys }
  return {
    paths: [...kept],
    unnamed,
    ...traits,
    isNobodys,
    isOfGit: (file) => isOfGit(file),
    hearOf: (changed) => hear(changed.filter((file) => !isIgnored(file))),
    isPartial: !before.isWhole,
    async findOthers() {
      // Where there were too many files without git, a second look tells nothing.
      const isVain = !before.isWhole && before.heads.size === 0
      if (!isVain) now = await unsavedFiles(cwd)
      const moved = await movedByGit(before, now)
      isOfGit = moved.isOfGit
      if (changes) changes.hasMovedGit = moved.hasMoved
      const changed = await changedSince(before, now)
      const isNew = (place: string) => !before.leftOut.includes(place)
      const news = changed.flatMap((file) => (file.before === undefined ? file.path : []))
      await made.note([...missing, ...news, ...now.leftOut.filter(isNew)], begun)
      // Nobody has listed what the command names there.
      const unseen = unlisted.filter((folder) => before.leftOut.some((place) => isInside(place, folder)))
      return [...changed, ...(await touchedSince(before, begun)), ...unseen.map(uncovered)]
    },
  }
}

/** What is written to a file with another name (a hard link) also stands there. */
async function haveTwins(files: readonly string[]): Promise<boolean> {
  const entries = await Promise.all(files.map((file) => lstat(file).catch(() => undefined)))
  return entries.some((entry) => entry?.isFile() && entry.nlink > 1)
}

/** There may be room for a part only, and what lies in a folder that the command names will most likely change. */
function namedFirst(files: readonly string[], command: string, folder: string): readonly string[] {
  // Of a pattern, the folder in which it begins.
  const words = command.split(/[\s'"=;|&()<>]+/).map((word) => word.replace(/\/[^/]*[*?[{].*/s, ''))
  const named = new Set(words.map((word) => slashed(path.resolve(folder, word))))
  const isNamed = (file: string): boolean =>
    file.length > folder.length && (named.has(file) || isNamed(path.posix.dirname(file)))
  const { first = [], last = [] } = Object.groupBy(files, (file) => (isNamed(file) ? 'first' : 'last'))
  return [...first, ...last]
}

/**
 * Adds to the effects when work is lost for good: a file that the command replaces or deletes, and that neither git nor the
 * copies for "Undo" have, if the chat's agents haven't made it. Where `keeps` is false, nobody makes copies.
 */
export async function withLosses(
  effects: readonly JudgedEffect[],
  project: Project,
  keeps = true,
): Promise<readonly JudgedEffect[]> {
  const endangering = effects.filter(({ discards, endangers, isSparing }) => !isSparing && (discards || endangers))
  if (endangering.length === 0) return effects
  const { cwd, made, places } = project
  const folder = places.follow(cwd)
  const { discarded, named, names, unlisted } = await filesOf(endangering, project)
  const layout = await detectGitLayout(folder)
  const root = layout.kind === 'non_git' ? folder : layout.repoRoot

  const withoutCopies = async ({ files, joined }: Endangered) => {
    const unkept = (await unkeptOf(files, keeps)).filter((file) => !isMadeAnew(file, root))
    const all = [...joined, ...unkept]
    const own = await Promise.all(all.map(made.has))
    return all.filter((_, index) => !own[index])
  }
  // Also of a working tree beside the project.
  const isDiscarded = !keeps || !discarded.isWhole || (await withoutCopies(discarded)).length > 0
  const judged = effects.map((each): JudgedEffect => {
    if (!each.discards) return each
    return { ...each, effect: isDiscarded ? 'loses' : each.effect === 'loses' ? 'deletes' : each.effect }
  })

  // Also by `rm -rf ../*`.
  const isAround = (name: string) => (places.filesNamed(name) ?? [name]).some((file) => isInside(file, folder))
  const isProjectDeleted = endangering.some(
    ({ effect, endangers = [] }) => effect === 'deletes' && endangers.some(isAround),
  )
  // On a slow drive there was no time for all of them.
  const isUnseen = !named.isWhole && named.leftOut.length === 0
  const joined = [...named.joined.keys()]
  const leftOut = named.leftOut.filter((place) => !named.joined.has(place))
  const unkept = await withoutCopies({ files: [...named.files.keys(), ...leftOut], joined })
  const lost = [...unkept.filter((file) => isInside(root, file)), ...unlisted, ...(isUnseen ? [folder] : [])]
  const isLoss =
    isProjectDeleted ||
    // Git has none of it.
    lost.some((place) => named.joined.has(place)) ||
    (lost.length > 0 && (layout.kind === 'non_git' || (await areUnsaved(folder, names, lost))))
  return isLoss ? [...judged, { effect: 'loses' }] : judged
}

interface Endangered {
  readonly files: readonly string[]
  /** Folders whose files only hold together. Nobody copies them. */
  readonly joined: readonly string[]
}

/** What commands name, and what git throws away by them. */
async function filesOf(effects: readonly JudgedEffect[], { cwd, places }: Project, most = mostKept) {
  const folder = places.follow(cwd)
  const names = new Set<string>()
  const seen = new Set<string>()
  const found = new Set<string>()
  const unlisted: string[] = []
  // Where they go, folders have other names.
  const isMoving = effects.some(({ movedTo }) => movedTo !== undefined)
  for (const { discards, endangers = [], isSweeping = isMoving, namesakesOf } of effects) {
    for (const name of discards ? [] : endangers) {
      // Git keeps its own, and a lock that came back would be in its way.
      const meant = `${name}\n${namesakesOf}`
      if (name.includes('/.git/') || seen.has(meant)) continue
      seen.add(meant)
      names.add(name)
      const alike = namesakesOf ? await filesBehind(namesakesOf, places) : undefined
      const files = alike
        ? alike.map((file) => `${path.posix.dirname(name)}/${path.posix.basename(file)}`)
        : await filesBehind(name, places)
      for (const file of files ?? []) if (isSweeping || file === name || !(await isFolder(file))) found.add(file)
      if (!files && !isMadeAnew(name, folder)) unlisted.push(withoutPattern(name))
    }
  }
  const discarded = await Promise.all(
    effects.flatMap(({ discards, endangers }) => (discards ? discardedBy(discards, endangers, places) : [])),
  )
  return {
    names: [...names],
    named: await filesAt(folder, [...found], most, patienceMs),
    /** Folders in which there is too much to look through. */
    unlisted,
    discarded: {
      files: discarded.flatMap(({ files }) => files),
      joined: discarded.flatMap(({ joined }) => joined),
      isWhole: discarded.every(({ isWhole }) => isWhole),
    },
  }
}

/** The folder before the first name with stars. */
const withoutPattern = (name: string): string => name.slice(0, name.search(/\/[^/]*[*?[{]/))

/** What a name stands for, perhaps with stars, behind `**` at any depth. Nothing when it is too much to look through. */
async function filesBehind(name: string, { filesNamed }: Places): Promise<readonly string[] | undefined> {
  if (!isPattern(name)) return [name]
  const [start = '', wanted] = name.split('/**/')
  if (wanted === undefined) return filesNamed(name)
  if (wanted.includes('/')) return
  // `find packages/*/src -name '*.js'`
  const starts = isPattern(start) ? filesNamed(start) : [start]
  if (!starts) return
  const isWithin = new Set(starts)
  const depth = start.split('/').length
  const pattern = patternOf(wanted, true)
  const found: string[] = []
  let seen = 0
  for await (const entry of ownEntriesBelow(isPattern(start) ? withoutPattern(start) : start)) {
    if (++seen > mostEntries) return
    if (!pattern.test(entry.name)) continue
    const file = slashed(path.join(entry.parentPath, entry.name))
    if (isWithin.has(file.split('/').slice(0, depth).join('/'))) found.push(file)
  }
  return found
}

const isFolder = (file: string) =>
  lstat(file).then(
    (entry) => entry.isDirectory(),
    () => false,
  )

/** In all of the repository: the chat may work in one of its folders. */
async function discardedBy({ folder, kinds }: Discarded, names: readonly string[] | undefined, places: Places) {
  const layout = await detectGitLayout(await workingTreeAt(folder))
  const look = await unsavedFiles(layout.kind === 'non_git' ? folder : layout.repoRoot, patienceMs)
  const behind = async (name: string) => (await filesBehind(name, places)) ?? [look.folder]
  const named = names ? (await Promise.all(names.map(behind))).flat() : [look.folder]
  const isMeant = (place: string, sign: string) => {
    const kind = sign === '?' ? 'new' : sign === '!' ? 'ignored' : 'changed'
    return kinds.includes(kind) && named.some((each) => isInside(each, place) || isInside(place, each))
  }
  const files = [...look.files].flatMap(([file, sign]) => (isMeant(file, sign) ? file : []))
  const joined = [...look.joined].flatMap(([folder, signs]) =>
    [...signs].some((sign) => isMeant(folder, sign)) ? folder : [],
  )
  // Changed ones are listed first.
  const areAllListed = look.isWhole || (kinds.join() === 'changed' && look.heads.size > 0)
  return { files, joined, isWhole: areAllListed && files.length <= mostKept }
}

/** Git also finds a working tree by the last names of its path: `git worktree remove feature`. */
async function workingTreeAt(folder: string): Promise<string> {
  const layout = await detectGitLayout(folder)
  if (layout.kind === 'non_git' || (await isFolder(folder))) return folder
  const { stdout } = await runGit(layout.repoRoot, ['worktree', 'list', '--porcelain'])
  const trees = [...stdout.matchAll(/^worktree (.+)$/gm)].map(([, tree = '']) => tree)
  return trees.find((tree) => path.basename(tree) === path.basename(folder)) ?? folder
}

/** Those that aren't copied: too large ones, folders and pipes, closed files, databases at work. */
async function unkeptOf(files: readonly string[], keeps: boolean): Promise<readonly string[]> {
  const sizes = await Promise.all(files.map(sizeOf))
  let bytes = 0
  return files.filter((_, index) => {
    const size = sizes[index]!
    if (size === 'none') return false
    if (size <= largestFile) bytes += size
    return !keeps || size > largestFile || bytes > mostBytes
  })
}

async function sizeOf(file: string): Promise<number | 'none'> {
  if (hasUnreadableName(file)) return Number.POSITIVE_INFINITY
  try {
    const entry = await lstat(file)
    if (entry.isSymbolicLink()) return 0
    if (!entry.isFile()) return Number.POSITIVE_INFINITY
    await access(file, constants.R_OK)
    // Without what lies beside it, a database would come back broken.
    return (await isDatabaseAtWork(file)) ? Number.POSITIVE_INFINITY : entry.size
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    return ['ENOENT', 'ENOTDIR'].includes(code) ? 'none' : Number.POSITIVE_INFINITY
  }
}
