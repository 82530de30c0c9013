/*
 * Stores the documents that agents write, reads them back, and checks how a document's frame is
 * kept apart from the page. The first two share the one artifact registry, where a record holds
 * its versions; the check looks at process ids and a file in the working folder instead. Fields
 * from the page are read leniently, with a fallback where one is missing.
 */
import type { ArtifactCalls } from '#shared/ipc/calls/artifacts.ts'
import { numberOf, textOf } from '#shared/json/fields.ts'
import { oneOf } from '../../base/settings/rules.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { checkHtmlArtifactFile } from '../../host/schemes/artifact-file.ts'
import { artifactPreviewUrl, getArtifactRegistry } from '../../host/schemes/artifact-preview.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

/**
 * A kind outside this list counts as not given, and creating then falls back to 'html'.
 */
const kindOf = oneOf('html', 'svg', 'mermaid', 'markdown', 'code')

/** Documents that agents make, each with its older versions. */
export const artifactInvokes = invokeFamily<ArtifactCalls, Pick<DesktopRuntime, 'activeCwd'>>({
  async artifactCreateOrUpdate(_, params) {
    const id = textOf(params.id) ?? ''
    // Trimming serves this test alone; the id is stored as it was sent.
    if (!id.trim()) return { ok: false, error: 'Artifact id is required.' }
    const { record, version } = await getArtifactRegistry().createOrUpdate({
      id,
      title: textOf(params.title) ?? id,
      kind: kindOf(params.kind) ?? 'html',
      rawSource: textOf(params.rawSource) ?? '',
      language: textOf(params.language),
    })
    // Lists the versions with their preview addresses but without their source, which
    // `artifactGet` gives for one version at a time. Inside the `map`, `version` is the number of
    // that entry and no longer the one just made.
    return {
      ok: true,
      id: record.id,
      latestVersion: record.latestVersion,
      version: version.version,
      previewUrl: artifactPreviewUrl(record.id, version.version),
      versions: record.versions.map(({ version, title, kind, createdAtMs }) => ({
        version,
        title,
        kind,
        previewUrl: artifactPreviewUrl(record.id, version),
        createdAtMs,
      })),
    }
  },
  artifactGet(_, params) {
    const id = textOf(params.id) ?? ''
    const record = getArtifactRegistry().getRecord(id)
    // Without a number the registry picks the version. Asking for version 1 of a record whose
    // latest is 3 answers `version: 1` and `latestVersion: 3`.
    const found = getArtifactRegistry().getVersion(id, numberOf(params.version))
    if (!record || !found) return { ok: false, error: 'Artifact not found.' }
    const { version, title, kind, rawSource } = found
    return {
      ok: true,
      id: record.id,
      latestVersion: record.latestVersion,
      version,
      title,
      kind,
      rawSource,
      previewUrl: artifactPreviewUrl(record.id, version),
    }
  },
  async artifactVerifyFrameIsolation({ activeCwd }, params) {
    const decision = await checkHtmlArtifactFile({
      frameProcessId: numberOf(params.frameProcessId) ?? 0,
      appPageProcessId: numberOf(params.appPageProcessId) ?? 0,
      workspaceDir: activeCwd,
      artifactSubpath: textOf(params.artifactSubpath) ?? textOf(params.artifactHtmlPath) ?? '',
    })
    return { ok: decision.ok, decision }
  },
})
