import { setTimeout as wait } from 'node:timers/promises'
import { Data } from 'effect'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { runInThread } from '../../../base/thread.ts'
import type { IndexResult } from './build-index.ts'

export interface IndexOptions {
  /** Without it the usual folder. */
  readonly indexRootDir?: string
  /** The best ones; 100 if not said otherwise, and never more. */
  readonly maxLandmarks?: number
  /** How long the caller waits. */
  readonly timeoutMs?: number
}

export class WorkspaceIndexError extends Data.TaggedError('WorkspaceIndexError')<{ readonly message: string }> {}

const usualWaitMs = 2500
const shortestWaitMs = 250
const buildLimitMs = 10 * 60_000

const thread = runInThread<typeof import('./build-index.ts')>(new URL('./build-index.ts', import.meta.url))
const running = new Map<string, Promise<IndexResult>>()

/**
 * What a folder consists of, and which of its files to read first. A build that takes longer than its caller waits goes on
 * in its thread, so that the next caller finds its index. Callers who ask for the same folder meanwhile join it.
 */
export async function buildWorkspaceIndex(
  folder: string,
  { indexRootDir, maxLandmarks = Number.POSITIVE_INFINITY, timeoutMs = usualWaitMs }: IndexOptions = {},
): Promise<IndexResult & { readonly elapsedMs: number }> {
  const start = performance.now()
  const limitMs = Math.max(timeoutMs, shortestWaitMs)
  const waiting = new AbortController()
  const late = wait(limitMs, undefined, { signal: waiting.signal }).then(() => {
    throw new Error(`Workspace index scan exceeded ${limitMs}ms deadline.`)
  })
  try {
    const index = await Promise.race([build(folder, indexRootDir), late])
    const elapsedMs = Math.round((performance.now() - start) * 100) / 100
    return { ...index, landmarks: index.landmarks.slice(0, Math.max(1, maxLandmarks)), elapsedMs }
  } catch (error) {
    throw new WorkspaceIndexError({ message: messageOf(error) })
  } finally {
    late.catch(() => {})
    waiting.abort()
  }
}

/** The map that a session begins with; "" when there is none, for whatever reason. */
export async function captureLandmarkSection(folder: string, options?: IndexOptions): Promise<string> {
  if (!folder) return ''
  try {
    return (await buildWorkspaceIndex(folder, options)).landmarkSection
  } catch (error) {
    logNonFatalError('workspaceIndex', error)
    return ''
  }
}

function build(folder: string, indexRootDir?: string): Promise<IndexResult> {
  const key = JSON.stringify([folder, indexRootDir])
  const started =
    running.get(key) ?? thread('buildWorkspaceIndexSync', [folder, indexRootDir], { withinMs: buildLimitMs })
  running.set(key, started)
  const forget = () => running.delete(key)
  started.then(forget, forget)
  return started
}
