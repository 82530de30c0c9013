import { realpath } from 'node:fs/promises'
import path from 'node:path'

export type ArtifactFileCheck = { ok: true; canonicalFilePath: string } | { ok: false; reason: string }

/** Finds an HTML artifact that an agent left in the workspace. It can't lead out of the folder for them. */
export async function checkHtmlArtifactFile(workspaceDir: string, artifactSubpath: string): Promise<ArtifactFileCheck> {
  try {
    const root = await realpath(path.join(workspaceDir, '.context/artifacts'))
    const file = await realpath(path.join(root, artifactSubpath))
    if (file.startsWith(root + path.sep)) return { ok: true, canonicalFilePath: file }
    return { ok: false, reason: 'Artifact path escapes .context/artifacts root.' }
  } catch {
    return { ok: false, reason: 'Artifact file does not exist.' }
  }
}
