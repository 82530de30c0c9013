/*
 * Leads from what a person types to one task or to an error they can act on. A path is tried first
 * as a folder, then the catalogue is searched by exact name, by beginning and finally by words. A
 * random choice skips the path and draws from the tasks that fit the filter. Failures come back as
 * an `error` beside a null task.
 */
import path from 'node:path'
import type { TBenchSuiteChoice } from '#shared/commands/tbench-command.ts'
import type { TBenchCatalogOptions, TBenchTask, TBenchTaskQuery, TBenchTaskResolution } from '../records.ts'
import { listTBenchTasks } from './list-tasks.ts'
import { loadTBenchTask } from './load-task.ts'

/** Tasks of a suite in which each word of the filter stands somewhere. */
export function filterTBenchTasks(
  tasks: readonly TBenchTask[],
  { filter = '', suite = 'auto' }: { readonly filter?: string; readonly suite?: TBenchSuiteChoice },
): readonly TBenchTask[] {
  // An empty filter splits into one empty word, which every text includes, so it lets all tasks of
  // the suite through.
  const words = filter.toLowerCase().split(/\s+/)
  return tasks.filter((task) => {
    const { category, description, difficulty, id, name, subcategory, suiteLabel, tags } = task
    const about = [id, name, suiteLabel, category, subcategory, difficulty, description, ...tags]
    const text = about.join(' ').toLowerCase()
    return isOfSuite(task, suite) && words.every((word) => text.includes(word))
  })
}

/** Finds the task that a person means: by its folder, its name, the beginning of its name or words about it. */
export async function resolveTBenchTask(
  { query: given, random = false, suite = 'auto' }: TBenchTaskQuery,
  options: TBenchCatalogOptions = {},
): Promise<TBenchTaskResolution> {
  const query = given.trim()
  // A catalogue name such as `tb2/fix-git` may look like a path as well. It is tried as a folder
  // from the current one, and if that holds no task the search goes on.
  const isPath = query.includes(path.sep) || query.startsWith('.')
  const own = !random && isPath ? await loadTBenchTask(query) : null
  if (own) return { task: own }

  const tasks = await listTBenchTasks(options)
  if (tasks.length === 0) return { task: null, error: emptyCatalogue }
  if (random) {
    const fitting = filterTBenchTasks(tasks, { suite, filter: query })
    // With nothing fitting, the index is 0 and the task undefined, which leads to the error below.
    const task = fitting[Math.floor(Math.random() * fitting.length)]
    const filter = query || (suite === 'auto' ? 'all' : suite)
    return task ? { task } : { task: null, error: `No Terminal-Bench tasks matched filter "${filter}".` }
  }
  const task = findTask(tasks, query, suite)
  if (task) return { task }
  const browse = `Run \`/tbench list\` or \`/tbench list ${withoutSuite(query, suite).name}\` to browse`
  return { task: null, error: `Unknown Terminal-Bench task "${query}". ${browse} ${tasks.length} available tasks.` }
}

const emptyCatalogue =
  'No Terminal-Bench tasks found in `~/.vantrel/tbench/`. Run `/tbench sync` (or check internet connectivity for ' +
  'initial Harbor catalog download) or place custom tasks in `~/.vantrel/tbench/tasks`.'

const isOfSuite = (task: TBenchTask, suite: TBenchSuiteChoice) => suite === 'auto' || task.suite === suite

function findTask(tasks: readonly TBenchTask[], query: string, given: TBenchSuiteChoice): TBenchTask | undefined {
  const { name, suite } = withoutSuite(query, given)
  const pool = tasks.filter((task) => isOfSuite(task, suite))
  // The slug is compared without the suite's prefix, the id and full name with the query as typed.
  // For `tb2/fix-git` that means `fix-git` against slugs and `tb2/fix-git` against ids.
  const [short, whole] = [name.toLowerCase(), query.toLowerCase()]
  const exact = pool.find(
    (task) => task.slug.toLowerCase() === short || [task.id, task.name].some((known) => known.toLowerCase() === whole),
  )
  if (exact) return exact
  // A beginning decides only when it is unique. Otherwise the words decide, and the first fitting
  // task in catalogue order is taken; an empty query thus gives the first task of the pool.
  const beginning = pool.filter(({ slug }) => slug.toLowerCase().startsWith(short))
  return beginning.length === 1 ? beginning[0] : filterTBenchTasks(pool, { filter: name })[0]
}

/** `terminal-bench/tb2/fix-git` names its suite itself. */
function withoutSuite(query: string, given: TBenchSuiteChoice): { name: string; suite: TBenchSuiteChoice } {
  const name = query.replace(/^terminal-bench\//i, '').trim()
  // A suite written in the query overrules the one given separately.
  for (const [suite, prefix] of suitePrefixes) {
    if (prefix.test(name)) return { suite, name: name.replace(prefix, '') }
  }
  return { name, suite: given }
}

const suitePrefixes = [
  ['tb4', /^(?:tb4|tasks)\//i],
  ['tb2', /^(?:tb2|legacy)\//i],
] as const
