import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { resolveLinks, slashed } from '#platform/engine/tools/resolve-links.ts'
import { isInside } from './paths.ts'

export interface WorkspacePath {
  readonly absPath: string
  /** Seen from the working folder, with "/" between the names; empty for the folder itself. */
  readonly relPath: string
}

/**
 * What a page or an agent names in the working folder, found as the agent's tools find it. Undefined when it doesn't exist, or
 * when it lies outside.
 */
export async function resolveWorkspacePath(folder: string, named: string): Promise<WorkspacePath | undefined> {
  try {
    const root = await realpath(folder)
    const absPath = await realpath(await resolveLinks(path.resolve(root, named.replace(/^[\\/]+/, ''))))
    if (!isInside(root, absPath)) return
    return { absPath, relPath: slashed(path.relative(root, absPath)) }
  } catch {
    return
  }
}
