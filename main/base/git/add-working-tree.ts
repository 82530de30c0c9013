import { mkdir, readFile, realpath, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { statsOf } from '../files/stats-of.ts'
import type { SettingsCopy } from './settings-copy.ts'

/**
 * Lets git make a further working tree by a copy of the settings. Up to version 2.47, git then names the copy as the new
 * tree's repository. We mend that ourselves: by `worktree repair`, a project could write such files anywhere.
 */
export async function addWorkingTree<End>(tree: string, copy: SettingsCopy, add: () => Promise<End>): Promise<End> {
  await mkdir(path.join(copy.sharedFolder, 'worktrees'), { recursive: true }) // a link to nothing would stop git
  if (!statsOf(path.join(copy.folder, 'worktrees'))) {
    throw new Error('Here no further working tree can be made: its repository lies on a network drive.')
  }
  const end = await add()
  const file = path.join(tree, '.git')
  const text = await readFile(file, 'utf8').catch(() => '')
  const named = `gitdir: ${slashed(await realpath(copy.folder))}/`
  if (text.startsWith(named)) await writeFile(file, `gitdir: ${slashed(copy.sharedFolder)}/${text.slice(named.length)}`)
  return end
}

const slashed = (place: string) => place.replaceAll(path.sep, '/')
