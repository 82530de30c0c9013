import { hash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { detectSecretLabel } from '../transcripts/transcript-text.ts'

/** What a store knows of a file's content. */
export interface StoreContent {
  readonly sizeBytes: number
  readonly sha256: string
  /** Changes with the content, as servers name the state of a file. */
  readonly etag: string
  /** What kind of secret it holds. Such a file never leaves this computer. */
  readonly secret: string | null
}

export function describeContent(bytes: Buffer): StoreContent {
  const sha256 = hash('sha256', bytes)
  return {
    sizeBytes: bytes.length,
    sha256,
    etag: `"sha256:${sha256.slice(0, 32)}:${bytes.length}"`,
    secret: detectSecretLabel(bytes.toString()) ?? null,
  }
}

export const describeFile = (file: string): StoreContent => describeContent(readFileSync(file))
