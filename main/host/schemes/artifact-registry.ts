import { personal } from '../../base/person.ts'
import type { ArtifactKind } from './artifact-document.ts'
import { OffThreadArtifactRewriter } from './artifact-rewriter.ts'
import { framedPolicy } from './framed-policy.ts'

export interface ArtifactVersion {
  /** From 1. */
  version: number
  title: string
  kind: ArtifactKind
  language?: string
  rawSource: string
  /** The document that frames show. */
  rewrittenHtml: string
  createdAtMs: number
}

export interface ArtifactRecord {
  id: string
  latestVersion: number
  /** Oldest first. */
  versions: ArtifactVersion[]
}

export interface ArtifactUpdate {
  id: string
  title: string
  kind: ArtifactKind
  language?: string
  rawSource: string
}

const longestId = 96

/** What frames may do with an artifact. */
export const artifactPolicy = framedPolicy({ media: true })

/** Keeps every version of every artifact, as long as the program runs and its person is there. */
export class ArtifactRegistry {
  readonly #artifacts = personal(() => new Map<string, ArtifactVersion[]>())
  readonly #rewriter = new OffThreadArtifactRewriter()

  async createOrUpdate(update: ArtifactUpdate): Promise<{ record: ArtifactRecord; version: ArtifactVersion }> {
    const { title, kind, language, rawSource } = update
    const id = normalizeArtifactId(update.id)
    if (!id) throw new Error('Artifact ID must be non-empty.')
    const artifacts = this.#artifacts()
    const rewrittenHtml = await this.#rewriter.rewrite({ kind, title, rawSource, cspMeta: artifactPolicy })
    const versions = artifacts.get(id) ?? []
    const version: ArtifactVersion = {
      version: versions.length + 1,
      title: title.trim() || id,
      kind,
      ...(language && { language }),
      rawSource,
      rewrittenHtml,
      createdAtMs: Date.now(),
    }
    artifacts.set(id, [...versions, version])
    return { record: recordOf(id, [...versions, version]), version }
  }

  getRecord(id: string): ArtifactRecord | undefined {
    const knownId = normalizeArtifactId(id)
    const versions = this.#artifacts().get(knownId)
    return versions && recordOf(knownId, [...versions])
  }

  /** The latest version, unless another one is asked for. */
  getVersion(id: string, version?: number): ArtifactVersion | undefined {
    const versions = this.#artifacts().get(normalizeArtifactId(id))
    if (version === undefined || !Number.isFinite(version)) return versions?.at(-1)
    return versions?.[Math.floor(version) - 1]
  }

  dispose(): void {
    this.#artifacts().clear()
    this.#rewriter.dispose()
  }
}

const recordOf = (id: string, versions: ArtifactVersion[]): ArtifactRecord => ({
  id,
  latestVersion: versions.length,
  versions,
})

/** The id as it can stand in an address; empty when there is none. */
export function normalizeArtifactId(id: string): string {
  return id
    .trim()
    .replace(/[^A-Za-z0-9._-]/g, '_')
    .slice(0, longestId)
}
