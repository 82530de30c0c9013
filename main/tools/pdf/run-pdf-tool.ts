/*
 * Runs command-line programs under limits of time and output, and lends them a temporary folder.
 * `runPdfTool` turns failures into a `PdfToolError`, but a cancellation throws the signal's own
 * reason. Work inside `inTemporaryFolder` must hand on the signal it gets, not the caller's, since
 * only that one also fires when the process exits.
 */
import { type ExecFileException, execFile } from 'node:child_process'
import { rmSync } from 'node:fs'
import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { Data } from 'effect'
import { logNonFatalError } from '#shared/text/non-fatal.ts'

export class PdfToolError extends Data.TaggedError('PdfToolError')<{
  readonly message: string
  readonly isMissing: boolean
}> {}

export interface PdfToolLimits {
  readonly timeoutMs?: number
  readonly signal?: AbortSignal
}

const usualLimitMs = 20_000
const shortestLimitMs = 500
const largestOutput = 16 * 1024 * 1024

/** Gives what the program prints. Its failure tells what it wrote about it. */
export async function runPdfTool(
  program: string,
  args: readonly string[],
  { signal, timeoutMs = usualLimitMs }: PdfToolLimits = {},
): Promise<string> {
  // Raised to at least 500 ms; a 0 would otherwise switch the limit off in `execFile`.
  const timeout = Math.max(shortestLimitMs, timeoutMs)
  const limits = { timeout, killSignal: 'SIGKILL', maxBuffer: largestOutput, signal } as const
  try {
    return (await promisify(execFile)(program, args, limits)).stdout
  } catch (error) {
    // This `signal` names what killed the program. When the time runs out and nothing was written
    // to stderr, there is no exit code either, and the message ends in "SIGKILL".
    const { code, signal: killedBy, stderr = '' } = error as ExecFileException
    signal?.throwIfAborted()
    const isMissing = code === 'ENOENT'
    const message = isMissing
      ? `${program} is not installed in this runtime.`
      : `${program}: ${stderr.trim() || code || killedBy}`
    throw new PdfToolError({ message, isMissing })
  }
}

/** A folder for as long as the work takes. Nothing stays behind, not even when the program ends in the middle of it. */
export async function inTemporaryFolder<Result>(
  work: (folder: string, signal: AbortSignal) => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  const folder = await mkdtemp(path.join(tmpdir(), 'vx-pdf-'))
  const leaving = new AbortController()
  const remove = () => {
    try {
      // Synchronous, because an `exit` handler can't wait for promises.
      rmSync(folder, { recursive: true, force: true })
    } catch (error) {
      logNonFatalError('pdfReader', error, 'cleanup-tmp-pdf')
    }
  }
  const leave = () => {
    leaving.abort()
    remove()
  }
  process.once('exit', leave)
  try {
    return await work(folder, AbortSignal.any([leaving.signal, ...(signal ? [signal] : [])]))
  } finally {
    process.off('exit', leave)
    remove()
  }
}
