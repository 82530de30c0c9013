import { execFile } from 'node:child_process'

export interface ProgramOptions {
  readonly env?: NodeJS.ProcessEnv
  readonly input?: string | Uint8Array
  readonly signal?: AbortSignal
  readonly timeoutMs?: number
  readonly maxOutputBytes?: number
}

export interface ProgramEnd {
  /** 127 for a program that can't be started, 1 for one that was killed. */
  readonly exitCode: number
  readonly output: Uint8Array
  /** The end of what it complained about, or why it was ended. */
  readonly errors: string
}

const longestErrors = 16_000
const largestOutput = 64 * 1024 * 1024

/** Runs a program to its end. Never fails: its end tells what has happened. */
export function runProgram(
  program: string,
  args: readonly string[],
  { env, input, maxOutputBytes = largestOutput, signal, timeoutMs = 30_000 }: ProgramOptions = {},
): Promise<ProgramEnd> {
  const limits = { timeout: timeoutMs, maxBuffer: maxOutputBytes, killSignal: 'SIGKILL' } as const
  return new Promise((resolve) => {
    const notStarted = ({ message }: Error) => resolve({ exitCode: 127, output: new Uint8Array(), errors: message })
    try {
      const child = execFile(
        program,
        args,
        { ...limits, env, signal, encoding: 'buffer', windowsHide: true },
        (error, output, complaints) => {
          if (error && !child.pid) return notStarted(error)
          const hasOwnCode = typeof error?.code === 'number'
          const reason = error && !hasOwnCode ? `\n${error.message}` : ''
          const exitCode = hasOwnCode ? Number(error.code) : error ? 1 : 0
          resolve({ exitCode, output, errors: (complaints.toString() + reason).slice(-longestErrors).trim() })
        },
      )
      // It may end before it has read everything.
      child.stdin?.on('error', () => {})
      child.stdin?.end(input)
    } catch (error) {
      notStarted(error instanceof Error ? error : new Error(String(error)))
    }
  })
}
