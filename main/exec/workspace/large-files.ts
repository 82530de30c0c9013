import { chmod, constants, copyFile, lstat, readFile, rename } from 'node:fs/promises'
import path from 'node:path'
import { type CheckpointTree, runCheckpointGit } from './checkpoint-git.ts'

/** In bytes. A file that only points to its content holds no more. */
const longestPointer = 1024
const pointer = /^version https:\/\/git-lfs\.github\.com\/spec\/v1\n(?:.*\n)*?oid sha256:([0-9a-f]{64})\nsize \d+\n/

/**
 * Puts the content of large files in the place of their pointers, where git-lfs has it on this computer. Nothing is
 * downloaded. Gives the names of the files that stay pointers.
 */
export async function fillLargeFiles({ git, root }: CheckpointTree): Promise<string[]> {
  const list = await git(['ls-files', '-z', '--', ':(attr:filter=lfs)'], 'Failed to enumerate large files.')
  const files = list.split('\0').filter(Boolean)
  if (files.length === 0 || !(await ask(root, 'config', '--get-regexp', '^filter\\.lfs\\.(smudge|process)$'))) return []
  const ownStore = await ask(root, 'config', '--type=path', 'lfs.storage')
  const gitFolder = path.resolve(root, await ask(root, 'rev-parse', '--git-common-dir'))
  const store = path.resolve(gitFolder, ownStore || 'lfs')
  const missing: string[] = []
  for (const name of files) {
    const file = path.join(root, name)
    const stats = await lstat(file).catch(() => undefined)
    if (!stats) continue // a sparse checkout leaves it out
    const { mode, size } = stats
    const [, hash] = (size <= longestPointer && pointer.exec(await readFile(file, 'utf8'))) || []
    if (!hash) continue
    const content = path.join(store, 'objects', hash.slice(0, 2), hash.slice(2, 4), hash)
    const draft = `${file}.${hash.slice(0, 8)}.tmp`
    try {
      await copyFile(content, draft, constants.COPYFILE_FICLONE)
      await chmod(draft, mode)
      await rename(draft, file)
    } catch {
      missing.push(name)
    }
  }
  return missing
}

const ask = async (root: string, ...args: string[]) => (await runCheckpointGit(root, args)).stdout.trim()
