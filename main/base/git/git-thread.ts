import { execFile } from 'node:child_process'

/** What `git.ts` asks of its thread. */
export interface GitCommand {
  readonly args: readonly string[]
  readonly input: string | Uint8Array | undefined
  readonly options: {
    readonly cwd: string
    /** Added to the process's own, which takes long to copy. */
    readonly env: NodeJS.ProcessEnv
    readonly timeout: number
    readonly maxBuffer: number
  }
}

export interface GitEnd {
  readonly output: Uint8Array
  readonly errors: string
  /** Absent when git has ended well. */
  readonly failure?: { readonly code?: string | number | null; readonly message: string }
}

/** Fails only when git can't be asked at all, as in a path with a zero. */
export const endOfGit = ({ args, input, options }: GitCommand): Promise<GitEnd> =>
  new Promise((resolve) => {
    const git = execFile(
      'git',
      args,
      { ...options, env: { ...process.env, ...options.env }, encoding: 'buffer', windowsHide: true },
      (error, output, errors) => {
        const failure = error && { code: error.code, message: error.message }
        resolve({ output, errors: errors.toString(), ...(failure && { failure }) })
      },
    )
    // Git may end before it has read everything.
    git.stdin?.on('error', () => {})
    git.stdin?.end(input)
  })
