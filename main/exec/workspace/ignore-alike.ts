import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { slashed } from '#platform/engine/tools/resolve-links.ts'
import { runGit } from '../../base/git/git.ts'
import { detectGitLayout } from '../sandbox/git-layout.ts'
import { readFoundFile } from './found-file.ts'
import { isInside, realPathOf } from './paths.ts'

/**
 * Before a copy is put beside a file: where git ignores the file alone, the next `git add` would take the copy, perhaps with
 * keys. Then its name joins the person's own list of what is ignored. Fails if that doesn't hide it.
 */
export async function ignoreAlike(file: string, copy: string): Promise<void> {
  const layout = await detectGitLayout(path.dirname(file))
  if (layout.kind === 'non_git') return
  const { commonGitDir, repoRoot } = layout
  const isIgnored = async (name: string) => (await runGit(repoRoot, ['check-ignore', '--quiet', '--', name])).ok
  if (!(await isIgnored(file)) || (await isIgnored(copy))) return

  const list = await realPathOf(path.join(commonGitDir, 'info/exclude'))
  if (!isInside(commonGitDir, list)) throw new Error('What git is to ignore stands elsewhere.')
  const known = (await readFoundFile(list, { inside: commonGitDir }))?.toString() ?? ''
  const name = slashed(path.relative(repoRoot, copy)).replace(/[\\*?[]| $/g, '\\$&')
  await mkdir(path.dirname(list), { recursive: true })
  await writeFile(list, `${known && !known.endsWith('\n') ? '\n' : ''}/${name}\n`, { flag: 'a' })
  if (!(await isIgnored(copy))) throw new Error('The project wants git to take such files.')
}
