/*
 * Gathers tasks from several folders into one ordered list. Candidate roots come from the caller,
 * the environment, the downloaded catalogue and the person's own folder; they are reduced to
 * existing folders, each of which is then read by name. The order of the roots carries meaning,
 * because a search that fits several tasks takes the first.
 */
import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import type { TBenchCatalogOptions, TBenchTask, TBenchTaskRoot } from '../records.ts'
import { loadTBenchTask } from './load-task.ts'

/** Where the catalogue, the person's own tasks and the trials lie. */
export function tbenchFolder({ env = process.env, homeDir = homedir() }: TBenchCatalogOptions = {}): string {
  // A blank value counts as unset, and a relative one starts at the current folder.
  const own = env.VANTREL_HOME?.trim()
  return path.join(own ? path.resolve(own) : path.join(homeDir, '.vantrel'), 'tbench')
}

/** The downloaded catalogue. */
export const catalogueFolder = (options?: TBenchCatalogOptions): string =>
  path.join(tbenchFolder(options), 'terminal-bench')

/** Every task there is, in the order of the catalogue. What can't be read is left out. */
export async function listTBenchTasks(options: TBenchCatalogOptions = {}): Promise<readonly TBenchTask[]> {
  const roots = await Promise.all((await listTaskRoots(options)).map(listRoot))
  return roots.flat()
}

async function listRoot(root: TBenchTaskRoot): Promise<readonly TBenchTask[]> {
  // A root that can't be read gives no tasks instead of failing the whole list.
  const names = (await readdir(root.dir).catch(() => [])).filter((name) => !name.startsWith('.'))
  const sorted = names.sort((a, b) => a.localeCompare(b))
  const tasks = await Promise.all(sorted.map((name) => loadTBenchTask(path.join(root.dir, name), root)))
  return tasks.filter((task) => task !== null)
}

const tb4 = { suite: 'tb4', suiteLabel: 'TB 4.1' } as const
const tb2 = { suite: 'tb2', suiteLabel: 'TB 2.0' } as const

/** Folders that exist, each once. */
async function listTaskRoots(options: TBenchCatalogOptions): Promise<readonly TBenchTaskRoot[]> {
  const { env = process.env, extraRoots = [] } = options
  const suitesIn = (folder: string) => [
    { ...tb4, dir: path.join(folder, 'tasks') },
    { ...tb2, dir: path.join(folder, 'legacy') },
  ]
  const given = env.TBENCH_DIR?.trim()
  // `TBENCH_DIR` may be a whole catalogue or a plain folder of tasks. With a `tasks` or `legacy`
  // folder inside, those become the roots; otherwise the folder itself is a custom root. The empty
  // text used below is dropped by `existing`.
  const givenSuites = given ? await existing(suitesIn(given)) : []
  const roots = await existing([
    ...extraRoots,
    ...givenSuites,
    { suite: 'custom', suiteLabel: 'TB Custom', dir: givenSuites.length === 0 ? given : '' },
    { ...tb4, dir: env.TB41_TASKS_DIR },
    { ...tb4, dir: env.TB_TASKS_DIR },
    { ...tb2, dir: env.TB2_TASKS_DIR },
    ...suitesIn(catalogueFolder(options)),
    { suite: 'custom', suiteLabel: 'Local TB', dir: path.join(tbenchFolder(options), 'tasks') },
  ])
  // The first mention of a folder wins and decides its suite and label. This works because
  // `existing` has made the paths absolute.
  return roots.filter(({ dir }, place) => roots.findIndex((other) => other.dir === dir) === place)
}

type PossibleRoot = Omit<TBenchTaskRoot, 'dir'> & { readonly dir: string | undefined }

async function existing(roots: readonly PossibleRoot[]): Promise<readonly TBenchTaskRoot[]> {
  const found = await Promise.all(
    roots.map(async (root) => {
      const dir = root.dir?.trim()
      const isFolder = dir && (await stat(dir).catch(() => null))?.isDirectory()
      return isFolder ? { ...root, dir: path.resolve(dir) } : null
    }),
  )
  return found.filter((root) => root !== null)
}
