import { realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { isInside } from '../../../exec/workspace/paths.ts'

const broadFolders = new Set([
  ...['/Users', '/home', '/var', '/private', '/private/var', '/Volumes', '/System', '/Library'],
])
/** The system asks the person before a program looks into some of these. */
const privateFolders = ['Library', 'Desktop', 'Documents', 'Downloads', 'Pictures', 'Photos', 'Movies', 'Music']

/** The real path of a folder that may be read as a whole. */
export function validateWorkspaceRoot(folder: string): string {
  const root = folder.trim() && realPath(folder.trim())
  if (!root) throw new Error(`Workspace directory does not exist: ${folder}`)
  if (!statSync(root).isDirectory()) throw new Error(`Workspace path is not a directory: ${root}`)
  // On Windows each drive has a root.
  if (broadFolders.has(root) || root === path.dirname(root))
    throw new Error(`Refusing broad filesystem scan outside project workspace: ${root}`)
  const home = realPath(homedir())
  if (root === home) throw new Error(`Refusing to index bare home directory: ${root}`)
  if (home && privateFolders.some((name) => isInside(path.join(home, name), root))) {
    throw new Error(`Refusing to index protected TCC directory: ${root}`)
  }
  return root
}

function realPath(folder: string): string | undefined {
  try {
    return realpathSync(folder)
  } catch {
    return undefined
  }
}
