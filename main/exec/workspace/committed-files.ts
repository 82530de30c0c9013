import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { type FileContent, type FormerFile, hasUnreadableName, largestFile, slashed } from '#platform/engine/index.ts'
import { runGit } from '../../base/git/git.ts'
import { detectGitLayout } from '../sandbox/git-layout.ts'
import type { Entry } from './git-entries.ts'

/** In bytes, of what is read from a commit at once. */
const mostRead = 3 * largestFile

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
export async function contentsIn(
  root: string,
  commit: string,
  files: readonly Entry[],
): Promise<ReadonlyMap<string, FormerFile['before']>> {
  const held = new Map<string, FormerFile['before']>()
  const askable: Entry[] = []
  for (const [file, mode] of files) {
    const isUnreadable = hasUnreadableName(file)
    if (!isUnreadable && !file.includes('\n')) askable.push([file, mode])
    // One that is new can't be in the commit.
    else if (!isUnreadable || !'?!'.includes(mode)) held.set(file, 'not covered')
  }
  const wanted: Blob[] = []
  let bytes = 0
  for (const blob of await blobsIn(root, commit, askable)) {
    held.set(blob.file, 'not covered')
    bytes += blob.size
    if (blob.isPlain && blob.size <= largestFile && bytes <= mostRead) wanted.push(blob)
  }
  for (const [file, content] of await read(root, wanted)) held.set(file, content)
  return held
}

/** What a commit has of a file. */
interface Blob {
  readonly file: string
  readonly mode: string
  readonly id: string
  readonly size: number
  /** Git holds what the file held: no link, and without a filter. */
  readonly isPlain: boolean
}

async function blobsIn(root: string, commit: string, files: readonly Entry[]): Promise<readonly Blob[]> {
  const names = files.map(([file]) => nameIn(root, file))
  const objects = names.map((name) => `${commit}:${name}\n`)
  const [sizes, filters] = await Promise.all([
    ask(root, ['cat-file', '--batch-check=%(objecttype) %(objectname) %(objectsize)'], objects),
    ask(
      root,
      ['check-attr', '-z', '--stdin', 'filter'],
      names.map((name) => `${name}\0`),
    ),
  ])
  const answers = sizes.stdout.split('\n')
  // Of each file its name, "filter", and which one.
  const filterOf = filters.stdout.split('\0').filter((_, index) => index % 3 === 2)
  return files.flatMap(([file, mode], index): Blob | [] => {
    const answer = answers[index] ?? ''
    // Also where the commit has a folder.
    if (/ missing$|^tree /.test(answer)) return []
    const [, id = '', size = 0] = /^blob ([0-9a-f]{40,64}) (\d+)$/.exec(answer) ?? []
    const isPlain = id !== '' && /^un(?:specified|set)$/.test(filterOf[index] ?? '') && !mode.startsWith('12')
    return { file, mode, id, size: Number(size), isPlain }
  })
}

/** With the line ends of the folder. */
async function read(root: string, blobs: readonly Blob[]): Promise<readonly (readonly [string, FileContent])[]> {
  if (blobs.length === 0) return []
  // Their number changes the length, which isn't told. So each file begins with a line that no other has.
  const mark = randomUUID()
  const objects = blobs.map(({ file, id }) => `${id} ${nameIn(root, file)}\n`)
  const { ok, stdoutBytes } = await ask(root, ['cat-file', '--filters', `--batch=${mark}`], objects)
  if (!ok) return []
  const output = Buffer.from(stdoutBytes.buffer, stdoutBytes.byteOffset, stdoutBytes.length)
  let start = mark.length + 1
  return blobs.map(({ file, mode }) => {
    const next = output.indexOf(`\n${mark}\n`, start)
    const data = output.subarray(start, next < 0 ? output.length - 1 : next)
    start = next + mark.length + 2
    return [file, { data, mode: mode.startsWith('10') ? Number.parseInt(mode, 8) & 0o777 : 0o644 }]
  })
}

const ask = (root: string, args: readonly string[], lines: readonly string[]) =>
  runGit(root, args, { input: lines.join(''), maxOutputBytes: 2 * mostRead })

const nameIn = (root: string, file: string) => file.slice(root.length + 1)
