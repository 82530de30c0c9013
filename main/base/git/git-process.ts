import { execFile } from 'node:child_process'
import { access } from 'node:fs/promises'

export interface GitCommand {
  readonly args: readonly string[]
  readonly input: string | Uint8Array | undefined
  readonly options: {
    readonly cwd: string
    /** Added to that of this process. */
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

/** What `git-starter.ts` asks of this process. */
export interface GitQuestion {
  readonly id: number
  readonly command: GitCommand
}

export interface GitAnswer {
  readonly id: number
  readonly end: GitEnd
}

process.on('disconnect', () => process.exit())
process.on('message', async ({ id, command }: GitQuestion) => {
  const end = await endOfGit(command).catch(({ message }: Error) => withoutAnswer(message))
  process.send?.({ id, end } satisfies GitAnswer)
})

const withoutAnswer = (message: string): GitEnd => ({ output: new Uint8Array(), errors: '', failure: { message } })

/** Fails only when git can't be asked at all, as in a path with a zero. */
const endOfGit = ({ args, input, options: { cwd, ...options } }: GitCommand): Promise<GitEnd> =>
  new Promise((resolve) => {
    const git = execFile(
      'git',
      // Git goes there itself: a start in a folder whose drive is silent would hold up this process.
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
    setTimeout(() => resolve(withoutAnswer("The folder's drive doesn't answer.")), options.timeout + 1000).unref()
    // Git may end before it has read everything.
    git.stdin?.on('error', () => {})
    git.stdin?.end(input)
  })
