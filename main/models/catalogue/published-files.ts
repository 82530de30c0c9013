import { repositoryFileUrl, repositoryUrl } from './hugging-face.ts'
import type { ModelFile, SwarmFileIds } from './model-variant.ts'

/**
 * What only the publisher of a file can tell, by the file's name. A release fills this in; these files are published
 * under digests that a build from source doesn't know.
 */
const identities: Readonly<Record<string, { readonly sha256: string; readonly swarm?: SwarmFileIds }>> = {}

interface Place {
  /** Within the repository. */
  readonly folder?: string
  /** In the torrent of the repository, when the file has another name there. */
  readonly pathInRepoTorrent?: string
}

export function publishedFile(
  repository: string,
  fileName: string,
  expectedBytes: number,
  { folder = '', pathInRepoTorrent }: Place = {},
): ModelFile & { readonly sourceURL: string } {
  const { sha256 = '', swarm } = identities[fileName] ?? {}
  return {
    fileName,
    downloadURL: repositoryFileUrl(repository, folder + fileName),
    sourceURL: repositoryUrl(repository),
    expectedBytes,
    sha256,
    ...(swarm && { swarm: { ...swarm, ...(pathInRepoTorrent && { pathInRepoTorrent }) } }),
  }
}
