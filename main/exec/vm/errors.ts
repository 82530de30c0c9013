import { Data } from 'effect'
import type { CoworkVmReadiness } from './vm-images.ts'

/** A virtual machine can't start here until somebody provides what is missing. */
export class CoworkVmImageMissingError extends Data.TaggedError('CoworkVmImageMissingError')<
  Pick<CoworkVmReadiness, 'vmRootDir' | 'missingArtifacts'> & { readonly message: string }
> {
  static of({ missingArtifacts, vmRootDir }: CoworkVmReadiness): CoworkVmImageMissingError {
    const message = `Cowork VM missing ${missingArtifacts.join(', ')} in "${vmRootDir}" — provision under ~/.vantrel/vm/.`
    return new CoworkVmImageMissingError({ vmRootDir, missingArtifacts, message })
  }
}

/** Any other reason why a machine doesn't start. */
export class CoworkVmOperationError extends Data.TaggedError('CoworkVmOperationError')<{
  readonly message: string
  readonly cause?: unknown
}> {}

/** The way into a machine, or out of it, is closed. */
export class VsockBridgeError extends Data.TaggedError('VsockBridgeError')<{
  readonly message: string
  readonly cause?: unknown
}> {}
