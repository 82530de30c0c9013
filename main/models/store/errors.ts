import { Data } from 'effect'

interface ModelFailure {
  /** Of a variant or a companion. */
  readonly variantId: string
  /** For the person. */
  readonly message: string
}

/** A file could not be fetched, or the person has stopped it. */
export class ModelDownloadError extends Data.TaggedError('ModelDownloadError')<
  ModelFailure & { readonly url?: string; readonly status?: number; readonly cause?: unknown }
> {}

/** A file isn't what it should be. */
export class ModelVerificationError extends Data.TaggedError('ModelVerificationError')<
  ModelFailure & { readonly filePath?: string; readonly expectedSha256?: string; readonly actualSha256?: string }
> {}

/** The disk has no room for it. */
export class ModelDiskSpaceError extends Data.TaggedError('ModelDiskSpaceError')<
  ModelFailure & { readonly requiredBytes: number; readonly availableBytes: number }
> {}

/** The catalogue doesn't have what was asked for, or has it in another form. */
export class ModelManifestError extends Data.TaggedError('ModelManifestError')<
  Partial<ModelFailure> & { readonly message: string; readonly path?: string; readonly cause?: unknown }
> {}
