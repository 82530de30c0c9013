type ArtifactKind = 'html' | 'svg' | 'mermaid' | 'markdown' | 'code'

interface ArtifactVersion {
  version: number
  title: string
  kind: ArtifactKind
  previewUrl: string
}

/** Documents that agents make, each with its older versions. */
export interface ArtifactCalls {
  artifactCreateOrUpdate(said: {
    id: string
    title?: string
    kind?: ArtifactKind
    rawSource: string
    language?: string
  }): {
    id: string
    latestVersion: number
    version: number
    previewUrl: string
    versions: readonly (ArtifactVersion & { createdAtMs: number })[]
  }
  artifactGet(said: { id: string; version?: number }): ArtifactVersion & {
    id: string
    latestVersion: number
    rawSource: string
  }
  /** Whether a frame may show an HTML artifact of the workspace. */
  artifactVerifyFrameIsolation(said: {
    frameProcessId: number
    appPageProcessId: number
    artifactSubpath?: string
    /** Another name for the same. */
    artifactHtmlPath?: string
  }): { decision: { ok: true; canonicalFilePath: string } | { ok: false; reason: string } }
}
