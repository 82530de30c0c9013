import { Data } from 'effect'

interface SidecarFailure {
  /** The program's name. */
  readonly sidecarName: string
  readonly message: string
}

/** No port is left for the program. */
export class SidecarPortUnavailableError extends Data.TaggedError('SidecarPortUnavailableError')<SidecarFailure> {}

/** The program could not be started at all. */
export class SidecarSpawnError extends Data.TaggedError('SidecarSpawnError')<
  SidecarFailure & { readonly command: string; readonly cause?: unknown }
> {}

/** The program ended before it was ready. */
export class SidecarEarlyExitError extends Data.TaggedError('SidecarEarlyExitError')<
  SidecarFailure & {
    readonly exitCode: number | null
    readonly exitSignal: NodeJS.Signals | null
    readonly logTail: readonly string[]
  }
> {}

/** The program runs, but never became ready. */
export class SidecarHealthTimeoutError extends Data.TaggedError('SidecarHealthTimeoutError')<
  SidecarFailure & { readonly timeoutMs: number; readonly logTail: readonly string[] }
> {}
