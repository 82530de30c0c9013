import { slashed } from '#platform/engine/tools/resolve-links.ts'
import { runGit } from '../../base/git/git.ts'
import { detectGitLayout } from '../sandbox/git-layout.ts'
import { readFoundFile } from './found-file.ts'
import { lookByCopy } from './index-copy.ts'

/** What git says of files and of folders, which end in `/`. */
export type Entry = readonly [file: string, kind: string]

/** Where a repository stands. */
export interface Head {
  /** Empty before the first one. */
  readonly commit: string
  readonly branch: string
  /** How many there are. Git tells it from 2.35 on. */
  readonly stashes: number
}

/** Where in an entry its kind and its file stand, by its first letter; of a conflict, the own side counts. */
const entryFields: Readonly<Record<string, readonly [kind: number, file: number]>> = {
  '?': [0, 1],
  '!': [0, 1],
  1: [3, 8],
  u: [4, 10],
}
/** By which git tells a commit of another repository from a file. */
const submoduleMode = '160000'

/** What is changed, new or ignored under these names, and since which commit. Nothing where git doesn't answer. */
export async function statusOf(folder: string, names: readonly string[], timeoutMs: number) {
  const layout = await detectGitLayout(folder)
  if (layout.kind === 'non_git') return
  const root = slashed(layout.repoRoot)
  const kinds = ['--no-renames', '--ignored', '--untracked-files=normal']
  const question = ['--porcelain=v2', '--branch', '--show-stash', '-z', ...kinds, '--']
  const { ok, stdout } = await lookByCopy(layout, (index) =>
    runGit(folder, ['status', ...question, ...names], {
      timeoutMs,
      env: index ? { GIT_INDEX_FILE: index, GIT_OPTIONAL_LOCKS: '1' } : { GIT_OPTIONAL_LOCKS: '0' },
    }),
  )
  if (!ok) return
  const lines = stdout.split('\0')
  const headerOf = (pattern: RegExp) => lines.flatMap((line) => pattern.exec(line)?.[1] ?? [])[0] ?? ''
  const head: Head = {
    commit: headerOf(/^# branch\.oid (\w+)$/),
    branch: headerOf(/^# branch\.head (.*)$/),
    stashes: Number(headerOf(/^# stash (\d+)$/)),
  }
  const entries = lines.flatMap((line): Entry[] => {
    const fields = line.split(' ')
    const [kind, file] = entryFields[fields[0]!] ?? []
    if (kind === undefined || fields[kind] === submoduleMode) return []
    return [[`${root}/${fields.slice(file).join(' ')}`, fields[kind]!]]
  })
  return { root, head, entries }
}

export async function submodulesIn(root: string): Promise<readonly string[]> {
  const settings = (await readFoundFile(`${root}/.gitmodules`, { inside: root }))?.toString() ?? ''
  return [...settings.matchAll(/^\s*path\s*=\s*(.+?)\s*$/gm)].map(([, name]) => `${root}/${name}`)
}
