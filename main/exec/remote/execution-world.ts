import path from 'node:path'
import { quoteForPosixShell } from '../../base/processes/quote-for-posix-shell.ts'
import { RemoteHostTailnetRpcClient } from './remote-host-client.ts'
import type { WorkspaceRpcOptions } from './workspace-rpc.ts'

/** A place where tools run: its files, its programs and its git worktrees. */
export interface ExecutionWorld {
  readonly worldId: string
  readonly isolationKind: string
  /** Where relative paths and commands start from. */
  readonly rootCwd: string
  readonly fs: {
    readText(path: string): Promise<string>
    /** With its folders. */
    writeText(path: string, text: string): Promise<void>
    exists(path: string): Promise<boolean>
    listDir(path: string): Promise<readonly string[]>
  }
  readonly subprocess: {
    exec(
      program: string,
      args: readonly string[],
      options?: { readonly cwd?: string; readonly timeoutMs?: number },
    ): Promise<{
      readonly exitCode: number
      readonly stdout: string
      readonly stderr: string
      readonly durationMs: number
      readonly timedOut: boolean
    }>
  }
  readonly worktrees: {
    /** Belongs to no branch. Gives its path. */
    createIsolated(base: string, worktree: string): Promise<string>
    removeIsolated(worktree: string): Promise<void>
  }
}

/** Whoever keeps it closes it. */
export interface RemoteExecutionBundle {
  readonly world: ExecutionWorld
  readonly client: RemoteHostTailnetRpcClient
  close(): void
}

const linesAPage = 10_000
const gitLimitMs = 30_000

/** Fails at once for an address outside the tailnet. */
export function createRemoteHostExecutionWorld(options: WorkspaceRpcOptions): RemoteExecutionBundle {
  const client = new RemoteHostTailnetRpcClient(options)
  const { rootCwd } = client
  const run = (words: readonly string[], limits: { readonly cwd?: string; readonly timeoutMs: number }) =>
    client.execStreaming(words.map(quoteForPosixShell).join(' '), limits)
  const world: ExecutionWorld = {
    worldId: `remote-host:${options.hostIp}`,
    isolationKind: 'remote-host',
    rootCwd,
    fs: {
      readText: (file) => readWhole(client, file),
      async writeText(file, text) {
        await client.fsWrite(file, text)
      },
      exists: (file) => client.exists(file),
      listDir: async (folder) => (await client.stepZeroProbe(path.posix.resolve(rootCwd, folder))).topLevelEntries,
    },
    subprocess: {
      exec: (program, args, { cwd, timeoutMs = 60_000 } = {}) => run([program, ...args], { cwd, timeoutMs }),
    },
    worktrees: {
      async createIsolated(base, worktree) {
        const words = ['git', 'worktree', 'add', '--detach', worktree, base]
        const { exitCode, stderr, stdout } = await run(words, { timeoutMs: gitLimitMs })
        if (exitCode !== 0) throw new Error(`Remote git worktree add failed: ${stderr || stdout}`)
        return worktree
      },
      async removeIsolated(worktree) {
        await run(['git', 'worktree', 'remove', '--force', worktree], { timeoutMs: gitLimitMs })
      },
    },
  }
  return { world, client, close: () => client.close() }
}

/** The host gives so many lines at a time. A text without its end would be lost once somebody writes it back. */
async function readWhole(client: RemoteHostTailnetRpcClient, file: string): Promise<string> {
  let text = ''
  for (let offset = 1; ; ) {
    const page = await client.fsRead(file, { offset, limit: linesAPage })
    if (page.binary) throw new Error(`Refused text read of binary file: ${file}`)
    if (text && !text.endsWith('\n')) text += '\n'
    text += page.content
    if (!page.truncated) return text
    if (!page.content) throw new Error(`${file} can't be read to its end.`)
    offset += page.lines
  }
}
