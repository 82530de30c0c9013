import { randomUUID } from 'node:crypto'
import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { type FormerFile, largestFile, slashed } from '#platform/engine/index.ts'
import { runGit } from '../../base/git/git.ts'
import { detectGitLayout } from '../sandbox/git-layout.ts'
import { entriesBelow } from './entries-below.ts'
import { isInside } from './paths.ts'
import { goneUnreadable, hasUnreadableName } from './unreadable-names.ts'
import {
  type Entry,
  type Head,
  isMadeAnew,
  madeAnew,
  mostListed,
  patienceMs,
  type UnsavedFiles,
} from './unsaved-files.ts'

/** In bytes, of what has to be read from commits. */
const mostRead = 3 * largestFile
/** Node has but a few threads for files, and others need these, too. */
const askedAtOnce = 64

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
  const gone = unseen.filter((folder, index) => !areThere[index] && !isMadeAnew(folder, before.folder))
  const lost = [...gone, ...(await goneUnreadable(before.files.keys()))]
  return [...(await Promise.all(found)).flat(), ...lost.map(uncovered)]
}

const uncovered = (file: string): FormerFile => ({ path: file, before: 'not covered' })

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
  const entries = places.map((file) => ({ file, isFolder: true }))
  for (const place of places) {
    for await (const entry of entriesBelow(place)) {
      if (entries.length >= mostListed || isLate()) break
      const file = slashed(path.join(entry.parentPath, entry.name))
      if (!madeAnew.test(entry.name) && !before.files.has(file)) entries.push({ file, isFolder: entry.isDirectory() })
    }
  }
  const touched: typeof entries = []
  for (let start = 0; start < entries.length && !isLate(); start += askedAtOnce) {
    const asked = entries.slice(start, start + askedAtOnce)
    const found = await Promise.all(asked.map(({ file }) => lstat(file).catch(() => undefined)))
    touched.push(...asked.filter((_, index) => (found[index]?.ctimeMs ?? 0) >= moment))
  }
  const told = isWithoutGit
    ? touched.flatMap(({ file, isFolder }) => (isFolder ? [] : file))
    : places.filter((place) => touched.some(({ file }) => isInside(place, file)))
  return told.map(uncovered)
}

const isThere = (file: string) =>
  lstat(file).then(
    () => true,
    () => false,
  )

/** After `git reset HEAD~1`, no branch leads to the former commit any more: files that differ from it. */
async function droppedFiles(root: string, { branch, commit }: Head, now: Head | undefined): Promise<readonly Entry[]> {
  if (!commit || !now?.commit || now.commit === commit || now.branch !== branch) return []
  if (!(await runGit(root, ['merge-base', '--is-ancestor', now.commit, commit])).ok) return []
  const { stdout } = await runGit(root, ['diff', '--raw', '--no-renames', '-z', commit])
  // `:100644 000000 1f2e3d4 0000000 D`, then the name.
  return [...stdout.matchAll(/:(\d+) [^\0]*\0([^\0]+)\0/g)].map(([, mode = '', file]) => [`${root}/${file}`, mode])
}

/** What the newest commits hold of these files, wherever their repositories are. */
export async function committedFiles(files: readonly string[]): Promise<readonly FormerFile[]> {
  const found = [...Map.groupBy(files, path.posix.dirname)].map(async ([folder, names]) => {
    const layout = await detectGitLayout(folder)
    return { root: layout.kind === 'non_git' ? '' : slashed(layout.repoRoot), names }
  })
  const inRepositories = Map.groupBy(await Promise.all(found), ({ root }) => root)
  inRepositories.delete('')
  const held = [...inRepositories].map(([root, folders]) => {
    const entries = folders.flatMap(({ names }) => names.map((file): Entry => [file, '']))
    return contentsIn(root, 'HEAD', entries)
  })
  return (await Promise.all(held)).flatMap((files) => [...files].map(([file, before]) => ({ path: file, before })))
}

/** What files held in a commit, as git would write them. Those that it doesn't have are missing. */
async function contentsIn(root: string, commit: string, files: readonly Entry[]) {
  const nameOf = (file: string) => file.slice(root.length + 1)
  const isAskable = (file: string) => !file.includes('\n') && !hasUnreadableName(file)
  const asked = files.filter(([file]) => isAskable(file))
  const ask = (args: readonly string[], lines: readonly string[], end: string) =>
    runGit(root, args, { input: lines.map((line) => line + end).join(''), maxOutputBytes: 2 * mostRead })
  const names = asked.map(([file]) => nameOf(file))
  const [sizes, filters] = await Promise.all([
    ask(
      ['cat-file', '--batch-check=%(objectname) %(objectsize)'],
      names.map((name) => `${commit}:${name}`),
      '\n',
    ),
    ask(['check-attr', '-z', '--stdin', 'filter'], names, '\0'),
  ])
  const answers = sizes.stdout.split('\n')
  const filterOf = filters.stdout.split('\0').filter((_, index) => index % 3 === 2)
  const held = new Map<string, FormerFile['before']>()
  for (const [file, mode] of files) {
    const isNew = hasUnreadableName(file) && '?!'.includes(mode)
    if (!isAskable(file) && !isNew) held.set(file, 'not covered')
  }
  const wanted: { readonly file: string; readonly mode: string; readonly id: string }[] = []
  let bytes = 0
  for (const [index, [file, mode]] of asked.entries()) {
    const answer = answers[index] ?? ''
    if (answer.endsWith(' missing')) continue
    held.set(file, 'not covered')
    const [, id, size] = /^([0-9a-f]{40,64}) (\d+)$/.exec(answer) ?? []
    if (!id) continue
    bytes += Number(size)
    // With a filter, git holds something else than the file.
    const isPlain = /^un(?:specified|set)$/.test(filterOf[index] ?? '') && !mode.startsWith('12')
    if (isPlain && Number(size) <= largestFile && bytes <= mostRead) wanted.push({ file, mode, id })
  }
  if (wanted.length === 0) return held
  // With the line ends of the folder. Their number isn't told, so each file begins with a line that no other has.
  const mark = randomUUID()
  const lines = wanted.map(({ file, id }) => `${id} ${nameOf(file)}`)
  const { ok, stdoutBytes } = await ask(['cat-file', '--filters', `--batch=${mark}`], lines, '\n')
  if (!ok) return held
  const output = Buffer.from(stdoutBytes.buffer, stdoutBytes.byteOffset, stdoutBytes.length)
  let start = mark.length + 1
  for (const { file, mode } of wanted) {
    const next = output.indexOf(`\n${mark}\n`, start)
    const data = output.subarray(start, next < 0 ? output.length - 1 : next)
    held.set(file, { data, mode: mode.startsWith('10') ? Number.parseInt(mode, 8) & 0o777 : 0o644 })
    start = next + mark.length + 2
  }
  return held
}
