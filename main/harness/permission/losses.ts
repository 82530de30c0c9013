import { stat } from 'node:fs/promises'
import path from 'node:path'
import { runGit } from '../../base/git/git.ts'
import type { JudgedEffect } from '../../exec/effects/judged-effect.ts'
import type { Places } from '../../exec/effects/places.ts'
import { isInside } from '../../exec/workspace/paths.ts'

interface Workplace {
  readonly cwd: string
  readonly places: Places
  /** When the chat began. */
  readonly begun: number
}

/** Programs make them anew. */
const madeAnew =
  /(?:^|\/)(?:node_modules|dist|build|out|target|coverage|te?mp|logs?|venv|__pycache__|\.(?!env)[^/]+)(?:\/|$)|\.(?:log|tmp|pyc|o|map)$/

/** Adds it to the effects when work is lost for good that the command would delete or replace. */
export async function withLosses(
  effects: readonly JudgedEffect[],
  workplace: Workplace,
): Promise<readonly JudgedEffect[]> {
  const endangered = (judged: readonly JudgedEffect[]) => [
    ...new Set(judged.flatMap(({ endangers = [] }) => endangers.flatMap(withoutBraces))),
  ]
  const files = endangered(effects)
  if (files.length === 0) return effects
  const deleted = endangered(effects.filter(({ effect }) => effect === 'deletes'))
  const isLoss = deleted.some((file) => isInside(file, workplace.cwd)) || (await areLost(files, deleted, workplace))
  return isLoss ? [...effects, { effect: 'loses' }] : effects
}

/** Git doesn't know `{a,b}.txt`. One short list is how people write it; of any other all files count. */
function withoutBraces(file: string): readonly string[] {
  const [all = '', names] = /\{([^{}]{0,200},[^{}]{0,200})\}/.exec(file) ?? []
  const files = names?.split(',').map((name) => file.replace(all, () => name)) ?? [file]
  return files.map((each) => each.replace(/\{[^{}]*\}/g, (list) => (list.includes(',') ? '*' : list)))
}

/** Git has only what is committed. What it doesn't know is the person's when it is older than the chat. */
async function areLost(
  files: readonly string[],
  deleted: readonly string[],
  { begun, cwd, places: { filesNamed, follow } }: Workplace,
): Promise<boolean> {
  const isOld = (file: string) =>
    stat(file).then(
      ({ birthtimeMs }) => birthtimeMs < begun,
      () => false,
    )
  const areOld = async (names: readonly string[]) => (await Promise.all(names.map(isOld))).includes(true)
  const root = (await runGit(cwd, ['rev-parse', '--show-toplevel'])).stdout.trim()
  if (!root) {
    const own = deleted.filter((file) => isInside(cwd, file)).flatMap((file) => filesNamed(file) ?? cwd)
    return areOld(own.filter((file) => !madeAnew.test(path.relative(cwd, file))))
  }

  // Asked about a file outside as well, git would answer nothing.
  const isKnown = (file: string) => isInside(root, path.join(follow(path.dirname(file)), path.basename(file)))
  // As a shell reads a star: it stays in its folder.
  const known = files.filter(isKnown).flatMap((file) => [`:(glob)${file}`, `:(glob)${file}/**`])
  if (known.length === 0) return false
  const question = ['--no-optional-locks', 'status', '--porcelain', '-z', '--untracked-files=normal', '--', ...known]
  const entries = (await runGit(cwd, question)).stdout.split('\0').filter(Boolean)
  const unknown = entries.filter((entry) => entry.startsWith('?? ')).map((entry) => entry.slice(3))
  if (unknown.length < entries.length) return true
  // Git is told to leave them alone, and yet nobody makes them anew.
  const settings = deleted.filter((file) => path.basename(file).startsWith('.env'))
  const named = settings.flatMap((file) => filesNamed(file) ?? cwd)
  return areOld([...named, ...unknown.filter((name) => !madeAnew.test(name)).map((name) => path.join(root, name))])
}
