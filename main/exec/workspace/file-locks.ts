import path from 'node:path'
import { Data } from 'effect'

/** Whoever waited for a lock was stopped. */
export class FileOperationLockAbortedError extends Data.TaggedError('FileOperationLockAbortedError')<{
  /** "*" for the exclusive lock. */
  readonly pathKey: string
  readonly message: string
}> {}

/** Gives a lock back. Only the first call counts. */
export type Release = () => void

interface Request {
  /** Undefined for all files. */
  readonly key?: string
  isGranted: boolean
  readonly proceed: () => void
}

/**
 * Orders whatever changes files: one at a time for each path, and sometimes one for all. Who asks first comes first, but
 * a free path doesn't wait for a taken one. Not re-entrant, so several paths are asked for in sorted order.
 *
 * Paths are compared as they are written: callers give real ones.
 */
export class FileOperationLockManager {
  readonly #lockedFiles = new Set<string>()
  #isExclusive = false
  #queue: Request[] = []
  #contentionWaits = 0

  get activeFileCount(): number {
    return this.#lockedFiles.size
  }

  /** How many requests have had to wait so far. */
  get contentionWaits(): number {
    return this.#contentionWaits
  }

  acquireFileLock(file: string, signal?: AbortSignal): Promise<Release> {
    const key = path.resolve(file)
    const texts = {
      early: 'File operation lock acquisition aborted.',
      late: `File operation lock aborted while waiting for ${key}.`,
    }
    return this.#acquire(key, texts, signal)
  }

  /** Waits until nothing is locked, and lets nobody else in. */
  acquireExclusiveLock(signal?: AbortSignal): Promise<Release> {
    const texts = { early: 'Exclusive lock acquisition aborted.', late: 'Exclusive file lock aborted while waiting.' }
    return this.#acquire(undefined, texts, signal)
  }

  async #acquire(
    key: string | undefined,
    abortTexts: { readonly early: string; readonly late: string },
    signal?: AbortSignal,
  ): Promise<Release> {
    const aborted = (message: string) => new FileOperationLockAbortedError({ pathKey: key ?? '*', message })
    if (signal?.aborted) throw aborted(abortTexts.early)
    const { promise, resolve } = Promise.withResolvers<void>()
    const proceed = () => resolve()
    const request: Request = { key, isGranted: false, proceed }
    this.#queue.push(request)
    this.#grantNext()
    if (!request.isGranted) this.#contentionWaits += 1

    signal?.addEventListener('abort', proceed, { once: true })
    await promise
    signal?.removeEventListener('abort', proceed)
    if (!signal?.aborted) return () => this.#end(request)
    this.#end(request)
    throw aborted(abortTexts.late)
  }

  /** Gives the lock back, or up. */
  #end(request: Request): void {
    this.#queue = this.#queue.filter((other) => other !== request)
    if (request.isGranted) {
      request.isGranted = false
      if (request.key === undefined) this.#isExclusive = false
      else this.#lockedFiles.delete(request.key)
    }
    this.#grantNext()
  }

  /** Up to the first request for all files, which waits until nothing is locked. */
  #grantNext(): void {
    for (const request of this.#queue) {
      if (this.#isExclusive) break
      if (request.key === undefined) {
        if (this.#lockedFiles.size > 0) break
        this.#isExclusive = true
      } else if (this.#lockedFiles.has(request.key)) continue
      else this.#lockedFiles.add(request.key)
      request.isGranted = true
      request.proceed()
    }
    this.#queue = this.#queue.filter(({ isGranted }) => !isGranted)
  }
}
