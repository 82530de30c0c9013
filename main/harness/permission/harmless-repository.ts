import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { runGit } from '../../base/git/git.ts'
import { isHarmlessSetting } from '../../base/git/harmless-settings.ts'
import { realPathOf } from '../../exec/workspace/paths.ts'

/** Nobody who only looks is concerned by these. Where hooks lie is looked at below. */
const ofOtherCommands = new RegExp(
  `^(?:${[
    '(?:advice|branch|color|credential|maintenance|pull|push|rebase)\\..+',
    '(?:commit|feature|index|init|merge|tag|user)\\.[^.]+|gc\\.(?!recentobjectshook)[^.]+|fetch\\.(?!bundleuri)[^.]+',
    'remote\\..+\\.gh-resolved|core\\.hookspath',
  ].join('|')})$`,
)
/** Of a repository within this one: git goes there, and obeys its settings. */
const innerRepository = /^160000 \w+ \d\t(.+)$/gm
const deepest = 3
/** Git reads more into others: "~/hooks", "%(prefix)/hooks". */
const plainPath = /^[\w.-]+(?:\/[\w.-]+)*$/
/** In bytes. Large projects have long lists of files. */
const longestList = 64 * 1024 * 1024

/** Whether git runs nothing that a repository brings along when it looks at it. */
export const isHarmlessRepository = (folder: string): Promise<boolean> => isHarmless(folder, 0)

async function isHarmless(folder: string, depth: number): Promise<boolean> {
  const [place, settings, places, files] = await Promise.all([
    realPathOf(folder),
    runGit(folder, ['config', '--local', '--list', '-z']),
    runGit(folder, ['rev-parse', '--git-common-dir', '--show-toplevel']),
    runGit(folder, ['ls-files', '--stage', ':/'], { maxOutputBytes: longestList }),
  ])
  if (!settings.ok || !places.ok || !files.ok) return false
  const known = new Map(settings.stdout.split('\0').filter(Boolean).map(partSetting))
  const [shared = '', root = ''] = places.stdout.split('\n')
  const own = path.resolve(place, shared)
  // A submodule names its own folder. Another one could hold keys, which a diff would show.
  if (depth > 0 && root === place) known.delete('core.worktree')
  const areHarmless = [...known].every(
    ([name, value]) => isHarmlessSetting({ name, value }) || ofOtherCommands.test(name),
  )
  const hooks = known.get('core.hookspath')
  if (!areHarmless || (hooks !== undefined && !plainPath.test(hooks))) return false
  // Git also writes down what it has seen of the files.
  const [from, way] = hooks === undefined ? [path.dirname(own), `${path.basename(own)}/hooks`] : [root, hooks]
  if (await mayLeadSomewhere(from, `${way}/post-index-change`)) return false
  const inner = [...files.stdout.matchAll(innerRepository)].map(([, name = '']) => path.resolve(folder, name))
  const answers = await Promise.all(inner.map((each) => isHarmlessSubmodule(each, depth + 1)))
  return answers.every(Boolean)
}

/** Behind the name stands a value, perhaps on several lines. */
function partSetting(setting: string): readonly [name: string, value: string | undefined] {
  const end = setting.indexOf('\n')
  return end < 0 ? [setting, undefined] : [setting.slice(0, end), setting.slice(end + 1)]
}

/** Where nobody has fetched it, git doesn't go. */
async function isHarmlessSubmodule(folder: string, depth: number): Promise<boolean> {
  const isFetched = await lstat(path.join(folder, '.git')).then(
    () => true,
    // One whose name git has quoted isn't found at all.
    () =>
      lstat(folder).then(
        () => false,
        () => true,
      ),
  )
  return !isFetched || (depth <= deepest && isHarmless(folder, depth))
}

/** Git may follow a link to another place than this program, as one through `/proc/self/cwd`. */
async function mayLeadSomewhere(from: string, way: string): Promise<boolean> {
  let place = from
  for (const name of way.split('/')) {
    place = path.join(place, name)
    const found = await lstat(place).catch(() => undefined)
    if (!found) return false
    if (found.isSymbolicLink()) return true
  }
  return true
}
