import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { type FormerFile, lookAtFiles, slashed } from '#platform/engine/index.ts'
import { runGit } from '../../base/git/git.ts'
import { contentsIn } from './committed-files.ts'
import { entriesBelow } from './entries-below.ts'
import type { Entry, Head } from './git-entries.ts'
import { isHistory } from './joined-files.ts'
import { isMadeAnew, isOfPrograms, madeAnew } from './made-anew.ts'
import { isInside } from './paths.ts'
import { goneUnreadable } from './unreadable-names.ts'
import { mostListed, patienceMs, type UnsavedFiles } from './unsaved-files.ts'

/** What has changed besides the files that weren't saved before: new ones, and what others held, from the commit. */
export async function changedSince(before: UnsavedFiles, now: UnsavedFiles): Promise<readonly FormerFile[]> {
  const dropped = [...before.heads].map(([root, head]) => droppedFiles(root, head, now.heads.get(root)))
  const all = new Map([...(await Promise.all(dropped)).flat(), ...now.files])
  const others = [...all].filter(
    ([file]) => !before.files.has(file) && !before.leftOut.some((folder) => isInside(folder, file)),
  )
  const repositories = [...before.heads.keys(), ...now.heads.keys()].toSorted((a, b) => b.length - a.length)
  const inRepositories = Map.groupBy(others, ([file]) => repositories.find((root) => isInside(root, file)) ?? '')
  const found = [...inRepositories].map(async ([root, files]): Promise<readonly FormerFile[]> => {
    const commit = before.heads.get(root)?.commit
    const isNewClone = commit === undefined && root !== now.folder && isInside(now.folder, root)
    // Where git no longer answers, nobody can tell what is new.
    if (root && (isNewClone || !now.heads.has(root))) return []
    const held = commit ? await contentsIn(root, commit, files) : undefined
    return files.map(([file]) => ({ path: file, before: held?.get(file) }))
  })
  const unseen = [...before.leftOut, ...before.heads.keys()]
  const areThere = await Promise.all(unseen.map(isThere))
  const isLoss = (folder: string) => before.joined.has(folder) || !isMadeAnew(folder, before.folder)
  const gone = unseen.filter((folder, index) => !areThere[index] && isLoss(folder))
  const lost = [...gone, ...(await goneUnreadable(before.files.keys()))]
  return [...(await Promise.all(found)).flat(), ...lost.map(uncovered)]
}

export const uncovered = (file: string): FormerFile => ({ path: file, before: 'not covered' })

/**
 * What was changed or moved since a moment among files that there were too many of to list them before: the file system
 * notes when. Of a repository it's told as a whole.
 */
export async function touchedSince(before: UnsavedFiles, moment: number): Promise<readonly FormerFile[]> {
  if (before.isWhole) return []
  const isWithoutGit = before.heads.size === 0
  const areRepositories = await Promise.all(before.leftOut.map((place) => isThere(`${place}/.git`)))
  const places = isWithoutGit ? [before.folder] : before.leftOut.filter((_, index) => areRepositories[index])
  const end = performance.now() + patienceMs
  const isLate = () => performance.now() > end
  // A folder has a new time as soon as something in it is gone.
  const entries = places.map((place) => ({ path: place, isFolder: true }))
  for (const place of places) {
    for await (const entry of entriesBelow(place, isOfPrograms)) {
      if (entries.length >= mostListed || isLate()) break
      const place = slashed(path.join(entry.parentPath, entry.name))
      const isKnown = madeAnew.test(entry.name) || isHistory(entry.name) || before.files.has(place)
      if (!isKnown) entries.push({ path: place, isFolder: entry.isDirectory() })
    }
  }
  const touched: typeof entries = []
  for await (const [entry, stats] of lookAtFiles(entries)) {
    if (isLate()) break
    if (stats && stats.ctimeMs >= moment) touched.push(entry)
  }
  const told = isWithoutGit
    ? touched.flatMap((entry) => (entry.isFolder ? [] : entry.path))
    : places.filter((place) => touched.some((entry) => isInside(place, entry.path)))
  return told.map(uncovered)
}

const isThere = (file: string) =>
  lstat(file).then(
    () => true,
    () => false,
  )

/** What git has done during a command. */
export interface GitMoves {
  /** It stands elsewhere: at another commit or branch, or with other stashes. */
  readonly hasMoved: boolean
  /** Git has put the file there. */
  readonly isOfGit: (file: string) => boolean
}

/** Compares where repositories stand: a script may call git, too. */
export async function movedByGit(before: UnsavedFiles, now: UnsavedFiles): Promise<GitMoves> {
  const filesOf = async (root: string, former: Head, head: Head): Promise<ReadonlySet<string> | 'any'> => {
    const between = await filesBetween(root, former, head)
    // Git doesn't tell what was in a stash that is gone.
    if (!between || head.stashes < former.stashes) return 'any'
    const putAway = [...before.files.keys()].filter((file) => isInside(root, file) && !now.files.has(file))
    return new Set([...between, ...(head.stashes > former.stashes ? putAway : [])])
  }
  const known = [...now.heads].flatMap(([root, head]) => {
    const former = before.heads.get(root)
    return former ? { root, former, head } : []
  })
  const found = known.map(async ({ root, former, head }) => [root, await filesOf(root, former, head)] as const)
  const files = new Map(await Promise.all(found))
  const roots = [...files.keys()].toSorted((a, b) => b.length - a.length)
  // Without an answer in time, nobody knows where it stood.
  const isNew = (root: string) => before.isWhole && !before.heads.has(root) && !isMadeAnew(root, now.folder)
  const hasNewCommit = ([folder, commit]: [string, string]) => commit !== (before.joinedCommits.get(folder) ?? commit)
  return {
    hasMoved:
      known.some(({ former, head }) => !isDeepStrictEqual(former, head)) ||
      [...now.heads.keys()].some(isNew) ||
      [...now.joinedCommits].some(hasNewCommit),
    isOfGit(file) {
      const moved = files.get(roots.find((root) => isInside(root, file)) ?? '')
      return moved === 'any' || moved?.has(file) === true
    },
  }
}

/** Those in which two commits differ. Nothing when git can't tell. */
async function filesBetween(root: string, { commit }: Head, now: Head): Promise<readonly string[] | undefined> {
  if (commit === now.commit || !commit || !now.commit) return []
  const question = ['diff-tree', '-r', '--no-renames', '--name-only', '-z', commit, now.commit]
  const { ok, stdout } = await runGit(root, question)
  return ok ? stdout.split('\0').map((name) => `${root}/${name}`) : undefined
}

/** After `git reset HEAD~1`, no branch leads to the former commit any more: files that differ from it. */
async function droppedFiles(root: string, { branch, commit }: Head, now: Head | undefined): Promise<readonly Entry[]> {
  if (!commit || !now?.commit || now.commit === commit || now.branch !== branch) return []
  if (!(await runGit(root, ['merge-base', '--is-ancestor', now.commit, commit])).ok) return []
  const { stdout } = await runGit(root, ['diff', '--raw', '--no-renames', '-z', commit])
  // `:100644 000000 1f2e3d4 0000000 D`, then the name.
  return [...stdout.matchAll(/:(\d+) [^\0]*\0([^\0]+)\0/g)].map(([, mode = '', file]) => [`${root}/${file}`, mode])
}
