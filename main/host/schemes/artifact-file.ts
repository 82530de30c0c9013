import { realpath } from 'node:fs/promises'
import path from 'node:path'

export type ArtifactFileCheck = { ok: true; canonicalFilePath: string } | { ok: false; reason: string }

export interface ArtifactFileRequest {
  /** Of the frame that is to show it, and of the page around that, as the system numbers them. */
  readonly frameProcessId: number
  readonly appPageProcessId: number
  readonly workspaceDir: string
  readonly artifactSubpath: string
}

/**
 * Finds an HTML artifact that an agent left in the workspace. It can't lead out of the folder for them, nor be shown in the
 * process of the program's own page.
 */
export async function checkHtmlArtifactFile(asked: ArtifactFileRequest): Promise<ArtifactFileCheck> {
  const { appPageProcessId, artifactSubpath, frameProcessId, workspaceDir } = asked
  if (!(Number.isFinite(frameProcessId) && frameProcessId > 0)) {
    return { ok: false, reason: 'Missing valid out-of-process frame processId.' }
  }
  if (frameProcessId === appPageProcessId) {
    return { ok: false, reason: 'Refusing to serve HTML artifact in same renderer OS process as Vantrel app page.' }
  }
  try {
    const root = await realpath(path.join(workspaceDir, '.context/artifacts'))
    const file = await realpath(path.join(root, artifactSubpath))
    if (file.startsWith(root + path.sep)) return { ok: true, canonicalFilePath: file }
    return { ok: false, reason: 'Artifact path escapes .context/artifacts root.' }
  } catch {
    return { ok: false, reason: 'Artifact file does not exist.' }
  }
}
