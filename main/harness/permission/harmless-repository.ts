import { lstat, realpath } from 'node:fs/promises'
import path from 'node:path'
import { runGit } from '../../base/git/git.ts'

/** Any other could make git start a program while it only looks. */
const harmlessSettings = new RegExp(
  `^(?:${[
    'core\\.(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf)',
    'core\\.(?:eol|safecrlf|quotepath|hookspath|longpaths|untrackedcache|commitgraph|sparsecheckout(?:cone)?)',
    'remote\\..+\\.(?:url|fetch|pushurl|prune|tagopt|gh-resolved)',
    '(?:branch|maintenance)\\..+',
    '(?:user|pull|push|rebase|merge|fetch|init|color|commit|tag|advice|credential|gc|index|feature)\\.[^.]+',
    'diff\\.(?:algorithm|renames|colormoved|mnemonicprefix)|extensions\\.objectformat|lfs\\.repositoryformatversion',
    'submodule\\.(?:active|.+\\.(?:url|active|branch))',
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
  const [settings, places, files] = await Promise.all([
    runGit(folder, ['config', '--local', '--list', '-z']),
    runGit(folder, ['rev-parse', '--path-format=absolute', '--git-common-dir', '--show-toplevel']),
    runGit(folder, ['ls-files', '--stage', ':/'], { maxOutputBytes: longestList }),
  ])
  if (!settings.ok || !places.ok || !files.ok) return false
  const known = new Map(settings.stdout.split('\0').map((setting) => [setting.split('\n')[0]!, setting.split('\n')[1]]))
  const [own = '', root = ''] = places.stdout.split('\n')
  // A submodule names its own folder. Another one could hold keys, which a diff would show.
  if (depth > 0 && root === (await realpath(folder))) known.delete('core.worktree')
  const areHarmless = [...known.keys()].every((name) => name === '' || harmlessSettings.test(name))
  const hooks = known.get('core.hookspath')
  if (!areHarmless || (hooks !== undefined && !plainPath.test(hooks))) return false
  // Git also writes down what it has seen of the files.
  const [from, way] = hooks === undefined ? [path.dirname(own), `${path.basename(own)}/hooks`] : [root, hooks]
  if (await mayLeadSomewhere(from, `${way}/post-index-change`)) return false
  const inner = [...files.stdout.matchAll(innerRepository)].map(([, name = '']) => path.resolve(folder, name))
  const answers = await Promise.all(inner.map((each) => isHarmlessSubmodule(each, depth + 1)))
  return answers.every(Boolean)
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
