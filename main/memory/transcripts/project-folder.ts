import { hash } from 'node:crypto'
import { homedir } from 'node:os'
import path from 'node:path'
import { safePathSegment } from '../../base/files/path-segment.ts'
import { workingFolder } from '../../base/files/resolve-directory.ts'

/** Where the program keeps what belongs to the person's working folders. */
export function resolveProjectsRoot(given = '', env: NodeJS.ProcessEnv = process.env): string {
  const chosen = given.trim() || env.VX_PROJECTS_DIR?.trim()
  return chosen ? path.resolve(chosen) : path.join(homedir(), '.vantrel', 'projects')
}

/** The name of a working folder's own folder there. Folders of the same name in different places differ. */
export function workspaceProjectKey(workspaceRoot: string): string {
  const folder = workingFolder(workspaceRoot)
  return `${safePathSegment(path.basename(folder), 'workspace')}-${hash('sha256', folder).slice(0, 10)}`
}
