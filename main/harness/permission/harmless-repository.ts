import { existsSync } from 'node:fs'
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
  ].join('|')})$`,
)
/** Of a repository within this one: git goes there, and obeys its settings. */
const innerRepository = /^160000 /m
/** In bytes. Large projects have long lists of files. */
const longestList = 64 * 1024 * 1024

/** Whether git runs nothing that a repository brings along when it looks at it. */
export async function isHarmlessRepository(folder: string): Promise<boolean> {
  const [settings, places, files] = await Promise.all([
    runGit(folder, ['config', '--local', '--list', '-z']),
    runGit(folder, ['rev-parse', '--path-format=absolute', '--git-common-dir', '--show-toplevel']),
    runGit(folder, ['ls-files', '--stage', ':/'], { maxOutputBytes: longestList }),
  ])
  if (!settings.ok || !places.ok || !files.ok || innerRepository.test(files.stdout)) return false
  const known = new Map(settings.stdout.split('\0').map((setting) => [setting.split('\n')[0]!, setting.split('\n')[1]]))
  const [own = '', root = ''] = places.stdout.split('\n')
  const hooks = path.resolve(root, known.get('core.hookspath') ?? path.join(own, 'hooks'))
  const areHarmless = [...known.keys()].every((name) => name === '' || harmlessSettings.test(name))
  // Git also writes down what it has seen of the files.
  return areHarmless && !existsSync(path.join(hooks, 'post-index-change'))
}
