import { execFile } from 'node:child_process'
import { access } from 'node:fs/promises'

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
export const endOfGit = ({ args, input, options: { cwd, ...options } }: GitCommand): Promise<GitEnd> =>
  new Promise((resolve) => {
    const git = execFile(
      'git',
      // Git goes there itself: a start in a folder whose drive is silent would hold up this thread.
      ['-C', cwd, ...args],
      { ...options, env: { ...process.env, ...options.env }, encoding: 'buffer', windowsHide: true },
      async (error, output, errors) => {
        if (!error) return resolve({ output, errors: errors.toString() })
        const isGone =
          error.code === 128 &&
          (await access(cwd).then(
            () => false,
            () => true,
          ))
        const failure = { code: isGone ? 'ENOENT' : error.code, message: error.message }
        resolve({ output, errors: isGone ? '' : errors.toString(), failure })
      },
    )
    // What waits for a silent drive can't be ended.
    const failure = { message: "The folder's drive doesn't answer." }
    setTimeout(() => resolve({ output: new Uint8Array(), errors: '', failure }), options.timeout + 1000).unref()
    // Git may end before it has read everything.
    git.stdin?.on('error', () => {})
    git.stdin?.end(input)
  })
