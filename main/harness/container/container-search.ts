/*
 * Finds files and text inside a container by running shell scripts there and shaping their output
 * on this side. In both searches the script gets its values as arguments, `linesOf` splits what it
 * printed, paths hidden during evaluation are dropped, and at most 200 lines go back. File names
 * are matched here, under a time limit, while text is matched by the container's own `rg` or
 * `grep`.
 */
import path from 'node:path'
import { runInNewContext } from 'node:vm'
import { globMatcher } from '#platform/engine/tools/glob-matcher.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import type { ContainerCall } from './container-files.ts'
import { runInContainer } from './docker.ts'
import { isHiddenEvaluationPath } from './host-mirror.ts'

/**
 * A failing `cd` has an exit code of its own, so that a missing folder becomes an answer, while
 * other failures of the listing can become errors.
 */
const missing = 44
const mostHits = 200

const listScript = `cd "$1" 2>/dev/null || exit ${missing}
find . -maxdepth 8 -type d \\( -name .git -o -name node_modules \\) -prune -o -type f -print`

export async function globInContainer({ container, input, path: folder, signal }: ContainerCall): Promise<string> {
  const pattern = textOf(input.pattern)?.trim() || '**/*'
  const { errors, exitCode, output } = await runInContainer(container, listScript, [folder], { signal })
  if (exitCode === missing) return `No directory at ${folder}`
  const fits = globMatcher(pattern)
  // `find` also reports failure when it can't enter one folder among many. What it did print still
  // counts, so this throws only if there is nothing at all.
  if (exitCode !== 0 && output.length === 0) throw new Error(`Failed to list ${folder} in container: ${errors}`)
  const names = linesOf(output).map((line) => line.replace(/^\.\//, ''))
  // The pattern is held against names relative to the folder, such as `src/a.py`, but a hidden
  // path is recognised only with the folder joined on. Both filters run before the cut, so dropped
  // files take none of the 200 places.
  const files = withinLimit(pattern, names, fits)
    .map((file) => path.posix.join(folder, file))
    .filter((file) => !isHiddenEvaluationPath(file))
    .sort()
  return files.slice(0, mostHits).join('\n') || `No files matched "${pattern}" under ${folder}.`
}

const longestMatchingMs = 1000

/** Some patterns would go through a name in more ways than anybody can wait for. Only a context of its own can be stopped. */
function withinLimit(pattern: string, names: readonly string[], fits: (name: string) => boolean): readonly string[] {
  try {
    return runInNewContext('names.filter((name) => fits(name))', { names, fits }, { timeout: longestMatchingMs })
  } catch (error) {
    if (recordOf(error)?.code !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw error
    throw new Error(`The pattern "${pattern}" takes too long. Use one with fewer stars.`)
  }
}

/** With whatever the container has. */
const searchScript = `pattern=$1 folder=$2 filter=$3
if command -v rg >/dev/null 2>&1; then
  set -- --line-number --with-filename --no-heading --color never
  [ -z "$filter" ] || set -- "$@" --glob "$filter"
  exec rg "$@" -e "$pattern" -- "$folder"
fi
set -- -rnHE
[ -z "$filter" ] || set -- "$@" "--include=$filter"
exec grep "$@" -e "$pattern" -- "$folder"`

export async function grepInContainer({ container, input, path: folder, signal }: ContainerCall): Promise<string> {
  const pattern = textOf(input.pattern) || textOf(input.query)
  if (!pattern) throw new Error('Missing pattern for grep.')
  const filter = textOf(input.include) ?? textOf(input.glob) ?? ''
  const { errors, exitCode, output } = await runInContainer(container, searchScript, [pattern, folder, filter], {
    signal,
  })
  // 1 means that nothing was found.
  if (exitCode > 1 && output.length === 0) throw new Error(`The search in the container failed: ${errors}`)
  // A hit starts with its file, as in `/tests/run.sh:3:text`, so the part before the first colon
  // is checked. A search that starts at `/` is allowed and would otherwise show lines from the
  // hidden folders below it.
  const hits = linesOf(output).filter((line) => !isHiddenEvaluationPath(line.split(':', 1)[0] ?? ''))
  return hits.slice(0, mostHits).join('\n') || 'No matches found.'
}

const linesOf = (output: Uint8Array): readonly string[] =>
  Buffer.from(output)
    .toString()
    .split(/\r?\n/)
    .filter((line) => line.trim() !== '')
