import { execFile } from 'node:child_process'
import { parentPort } from 'node:worker_threads'

/** What `git.ts` asks of this thread. */
export interface GitCommand {
  readonly id: number
  readonly args: readonly string[]
  readonly input: string | Uint8Array | undefined
  readonly options: {
    readonly cwd: string
    readonly env: NodeJS.ProcessEnv
    readonly timeout: number
    readonly maxBuffer: number
  }
}

export interface GitEnd {
  readonly id: number
  readonly output: Uint8Array
  readonly errors: string
  /** Absent when git has ended well. */
  readonly failure?: { readonly code?: string | number | null; readonly message: string }
}

parentPort?.on('message', ({ id, args, input, options }: GitCommand) => {
  const end = (end: Omit<GitEnd, 'id'>) => parentPort?.postMessage({ id, ...end } satisfies GitEnd)
  try {
    const git = execFile(
      'git',
      args,
      { ...options, encoding: 'buffer', windowsHide: true },
      (error, output, errors) => {
        const failure = error && { code: error.code, message: error.message }
        end({ output, errors: errors.toString(), ...(failure && { failure }) })
      },
    )
    // Git may end before it has read everything.
    git.stdin?.on('error', () => {})
    git.stdin?.end(input)
  } catch (error) {
    end({ output: new Uint8Array(), errors: '', failure: { message: (error as Error).message } }) // of a path with a zero
  }
})
