import type { Dirent } from 'node:fs'
import { opendir, stat } from 'node:fs/promises'
import path from 'node:path'
import { runGit } from '../../base/git/git.ts'
import type { JudgedEffect } from '../../exec/effects/judged-effect.ts'
import { patternOf } from '../../exec/effects/key-places.ts'
import type { Places } from '../../exec/effects/places.ts'
import { isInside } from '../../exec/workspace/paths.ts'

interface Workplace {
  readonly cwd: string
  readonly places: Places
  /** When the chat began. */
  readonly begun: number
  /** Whether its agents were at work at a time: what came into being then is theirs. */
  readonly isOfAgents?: (time: number) => Promise<boolean>
}

/** Programs make them anew. */
export const madeAnew =
  /(?:^|\/)(?:node_modules|dist|build|out|target|coverage|te?mp|logs?|venv|__pycache__|\.(?!env)[^/]+)(?:\/|$)|\.(?:log|tmp|pyc|o|map)$/

const mostEntries = 50_000

/** Adds it to the effects when work is lost for good by some of them: those whose files "Undo" won't bring back. */
export async function withLosses(
  effects: readonly JudgedEffect[],
  workplace: Workplace,
  unkept: readonly JudgedEffect[] = effects,
): Promise<readonly JudgedEffect[]> {
  const endangered = (judged: readonly JudgedEffect[]) => [
    ...new Set(judged.flatMap(({ endangers = [] }) => endangers.flatMap(withoutBraces))),
  ]
  const files = endangered(unkept)
  if (files.length === 0) return effects
  const cwd = workplace.places.follow(workplace.cwd)
  const deleted = endangered(unkept.filter(({ effect }) => effect === 'deletes'))
  const isLoss = deleted.some((file) => isInside(file, cwd)) || (await areLost(files, { ...workplace, cwd }))
  return isLoss ? [...effects, { effect: 'loses' }] : effects
}

/** Git doesn't know `{a,b}.txt`. One short list is how people write it; of any other all files count. */
function withoutBraces(file: string): readonly string[] {
  const [all = '', names] = /\{([^{}]{0,200},[^{}]{0,200})\}/.exec(file) ?? []
  const files = names?.split(',').map((name) => file.replace(all, () => name)) ?? [file]
  return files.map((each) => each.replace(/\{[^{}]*\}/g, (list) => (list.includes(',') ? '*' : list)))
}

/** Git has only what is committed. What it doesn't know is the person's, unless the chat's agents have made it. */
async function areLost(files: readonly string[], { begun, cwd, isOfAgents, places }: Workplace): Promise<boolean> {
  const isOfPerson = async (file: string) => {
    const { birthtimeMs } = (await stat(file).catch(() => undefined)) ?? {}
    return birthtimeMs !== undefined && (birthtimeMs < begun || (await isOfAgents?.(birthtimeMs)) === false)
  }
  const areOld = async (names: readonly string[], folder: string) => {
    const own = names.filter((name) => !madeAnew.test(name)).map((name) => path.join(folder, name))
    return (await Promise.all(own.map(isOfPerson))).includes(true)
  }
  const root = (await runGit(cwd, ['rev-parse', '--show-toplevel'])).stdout.trim()
  if (!root) {
    const own = files.filter((file) => isInside(cwd, file))
    const found = await Promise.all(own.map((file) => filesBehind(file, places)))
    const names = found.flatMap((some = []) => some.map((file) => path.relative(cwd, file)))
    return found.includes(undefined) || areOld(names, cwd)
  }

  // Asked about a file outside as well, git would answer nothing.
  const inside = files.filter((file) => isInside(root, file))
  // As a shell reads a star: it stays in its folder.
  const known = inside.flatMap((file) => [`:(glob)${file}`, `:(glob)${file}/**`])
  if (known.length === 0) return false
  const question = ['--no-optional-locks', 'status', '--porcelain', '-z', '--ignored', '--untracked-files=normal', '--']
  const status = await runGit(cwd, [...question, ...known])
  if (!status.ok) return true
  const entries = status.stdout.split('\0').filter(Boolean)
  const unknown = entries.filter((entry) => /^(?:\?\?|!!) /.test(entry)).map((entry) => entry.slice(3))
  return unknown.length < entries.length || areOld(unknown, root)
}

/** What a name with stars stands for, behind `**` at any depth. Nothing when it is too much to look through. */
export async function filesBehind(name: string, { filesNamed }: Places): Promise<readonly string[] | undefined> {
  const [folder = '', wanted] = name.split('/**/')
  if (wanted === undefined) return filesNamed(name)
  if (wanted.includes('/')) return
  const pattern = patternOf(wanted, true)
  const found: string[] = []
  let seen = 0
  for await (const entry of entriesBelow(folder)) {
    if (++seen > mostEntries) return
    if (pattern.test(entry.name)) found.push(path.join(entry.parentPath, entry.name))
  }
  return found
}

/** All that lies in a folder and in those within, but not in such as programs make anew. */
export async function* entriesBelow(folder: string): AsyncGenerator<Dirent> {
  const inner: string[] = []
  // What nobody may look into, no command empties.
  const entries = await opendir(folder, { bufferSize: 500 }).catch(() => [])
  for await (const entry of entries) {
    if (entry.isDirectory() && !madeAnew.test(entry.name)) inner.push(path.join(folder, entry.name))
    yield entry
  }
  for (const each of inner) yield* entriesBelow(each)
}
