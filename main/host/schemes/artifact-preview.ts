/*
 * Gives artifacts their addresses and answers requests for them from a registry held in memory.
 * Addresses and lookups both work with normalized ids, so an id as the agent wrote it leads to the
 * stored record.
 */
import { desktopShell } from '../../base/shell.ts'
import { ArtifactRegistry, artifactPolicy, normalizeArtifactId } from './artifact-registry.ts'
import { decoded, framedDocument, refusal } from './responses.ts'

let processRegistry: ArtifactRegistry | undefined

/** The artifacts of this run. */
export function getArtifactRegistry(): ArtifactRegistry {
  // Created on first use and then shared, so artifacts saved through this getter are the ones that
  // the default handler serves.
  processRegistry ??= new ArtifactRegistry()
  return processRegistry
}

/** Where a frame finds an artifact. Without a version it always shows the latest. */
export function artifactPreviewUrl(id: string, version?: number): string {
  // Rounds down and starts at 1: 2.7 becomes `v=2` and 0 becomes `v=1`.
  const query = version === undefined ? '' : `?v=${Math.max(1, Math.floor(version))}`
  return `vx-artifact://preview/${normalizeArtifactId(id)}${query}`
}

/** Serves artifacts to the frames that show them. */
export function registerArtifactProtocol(registry = getArtifactRegistry()): void {
  desktopShell.schemes.handle('vx-artifact', ({ url }) => handleArtifactRequest(url, registry))
}

export function handleArtifactRequest(address: string, registry: ArtifactRegistry): Response {
  const url = new URL(address)
  // Slashes are trimmed after decoding, so `/report_1/` gives `report_1`. Undefined means
  // undecodable, an empty string means no id.
  const id = decoded(url.pathname)?.replace(/^\/+|\/+$/g, '')
  if (id === undefined) return refusal(400, 'Bad artifact URL')
  if (url.host !== 'preview') return refusal(404, 'Not found')
  if (!id) return refusal(404, 'Missing artifact ID')
  // Without `v`, parsing the empty string gives NaN, which the registry answers with the latest
  // version.
  const artifact = registry.getVersion(id, Number.parseInt(url.searchParams.get('v') ?? '', 10))
  if (!artifact) return refusal(404, 'Artifact version not found')
  // As plain text, the source is shown and not run as a page.
  return url.searchParams.get('view') === 'source'
    ? framedDocument(artifact.rawSource, artifactPolicy, 'text/plain; charset=utf-8')
    : framedDocument(artifact.rewrittenHtml, artifactPolicy)
}
