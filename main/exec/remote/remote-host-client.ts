import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { quoteForPosixShell } from '../../base/processes/quote-for-posix-shell.ts'
import { runRemoteCommand } from './run-remote-command.ts'
import { type RpcCall, WorkspaceRpc, type WorkspaceRpcOptions } from './workspace-rpc.ts'

type Place = Pick<RpcCall, 'cwd'>

const existsLimitMs = 5000

/** The folder on another computer, and what runs it. */
export interface StepZeroProbe {
  readonly os: string
  readonly arch: string
  readonly shell: string
  readonly cwd: string
  readonly gitBranch: string
  readonly gitHead: string
  readonly gitDirtyCount: number
  readonly topLevelEntries: readonly string[]
  readonly toolchains: readonly string[]
}

/** What a command has printed since the last look, and where the next one goes on. */
export interface ExecPoll {
  readonly status: 'running' | 'completed' | 'killed' | 'timeout' | 'failed'
  readonly exitCode: number | undefined
  readonly stdout: string
  readonly stderr: string
  readonly cursor: number
  readonly stderrCursor: number
  /** More is ready. */
  readonly hasMore: boolean
  /** The command has ended, and this was all. */
  readonly eof: boolean
}

/** Files and commands in a folder of another computer, which serves it over the tailnet. */
export class RemoteHostTailnetRpcClient {
  readonly #rpc: WorkspaceRpc

  constructor(options: WorkspaceRpcOptions) {
    this.#rpc = new WorkspaceRpc(options)
  }

  get rootCwd(): string {
    return this.#rpc.rootCwd
  }

  getHostId = (): string => this.#rpc.getHostId()
  getHostLabel = (): string => this.#rpc.getHostLabel()

  get isClosed(): boolean {
    return this.#rpc.isClosed
  }

  close(): void {
    this.#rpc.close()
  }

  /** Lines are counted from 1. */
  async fsRead(path: string, { cwd, ...part }: Place & { readonly offset?: number; readonly limit?: number } = {}) {
    const reply = await this.#rpc.invoke('FsRead', { path, ...part }, { cwd })
    const content = textOf(reply.content) ?? ''
    return {
      path: textOf(reply.path) ?? path,
      binary: reply.binary === true,
      content,
      /** A host may give fewer than it was asked for. */
      lines: content.replace(/\n$/, '').split('\n').length,
      offset: numberOf(reply.offset) ?? part.offset ?? 1,
      totalLines: numberOf(reply.totalLines) ?? 0,
      truncated: reply.truncated === true,
    }
  }

  /** Fails when the host can't tell: whoever takes a file for missing may replace it. */
  async exists(path: string, place: Place = {}): Promise<boolean> {
    // Reading tells nothing of folders.
    const isRead = await this.fsRead(path, { offset: 1, limit: 1, ...place }).then(
      () => true,
      () => false,
    )
    if (isRead) return true
    const command = `test -e ${quoteForPosixShell(path)}`
    const { exitCode } = await this.execStreaming(command, { ...place, timeoutMs: existsLimitMs })
    if (exitCode > 1) throw new Error(`${this.getHostLabel()} doesn't say whether ${path} is there.`)
    return exitCode === 0
  }

  async fsWrite(
    path: string,
    content: string | Uint8Array,
    { createDirs = true, cwd }: Place & { readonly createDirs?: boolean } = {},
  ) {
    const contentBase64 = Buffer.from(content).toString('base64')
    const reply = await this.#rpc.invoke('FsWrite', { path, contentBase64, createDirs }, { cwd })
    return { path: textOf(reply.path) ?? path, bytesWritten: numberOf(reply.bytesWritten) ?? 0 }
  }

  async fsEdit(
    path: string,
    edits: readonly { readonly target: string; readonly replacement: string }[],
    place: Place = {},
  ) {
    const reply = await this.#rpc.invoke('FsEdit', { path, edits }, place)
    return {
      path: textOf(reply.path) ?? path,
      appliedEdits: numberOf(reply.appliedEdits) ?? edits.length,
      bytesWritten: numberOf(reply.bytesWritten) ?? 0,
    }
  }

  async fsGlob(pattern: string, { cwd, ...most }: Place & { readonly maxEntries?: number } = {}) {
    const reply = await this.#rpc.invoke('FsGlob', { pattern, ...most }, { cwd })
    return { entries: listOf(reply.entries, textOf), truncated: reply.truncated === true }
  }

  async fsGrep(
    query: string,
    search: Place & { readonly path?: string; readonly glob?: string; readonly regex?: boolean } = {},
  ) {
    const { cwd, glob, path, regex } = search
    const narrowed = { ...(path && { path }), ...(glob && { glob }), ...(regex !== undefined && { regex }) }
    const reply = await this.#rpc.invoke('FsGrep', { query, ...narrowed }, { cwd })
    const matches = listOf(reply.matches, recordOf).map((match) => ({
      path: textOf(match.path) ?? '',
      line: numberOf(match.line) ?? 1,
      text: textOf(match.text) ?? '',
    }))
    return { matches, truncated: reply.truncated === true }
  }

  async stepZeroProbe(cwd?: string): Promise<StepZeroProbe> {
    const reply = await this.#rpc.invoke('StepZeroProbe', {}, { cwd })
    const filled = (name: keyof StepZeroProbe, otherwise = '') => trimmedTextOf(reply[name]) ?? otherwise
    return {
      os: filled('os', 'unknown'),
      arch: filled('arch', 'unknown'),
      shell: filled('shell', '/bin/sh'),
      cwd: filled('cwd', cwd || this.rootCwd),
      gitBranch: filled('gitBranch'),
      gitHead: filled('gitHead'),
      gitDirtyCount: numberOf(reply.gitDirtyCount) ?? 0,
      topLevelEntries: listOf(reply.topLevelEntries, textOf),
      toolchains: listOf(reply.toolchains, textOf),
    }
  }

  /** Gives the handle by which the command is followed. */
  async execStart(command: string, { cwd, ...limit }: Place & { readonly timeoutMs?: number } = {}): Promise<string> {
    const reply = await this.#rpc.invoke('ExecStart', { command, ...limit }, { cwd })
    return textOf(reply.handle) ?? ''
  }

  async execPoll(
    handle: string,
    since: Pick<ExecPoll, 'cursor' | 'stderrCursor'> & { readonly maxBytes?: number },
    place: Place = {},
  ): Promise<ExecPoll> {
    return readPoll(await this.#rpc.invoke('ExecPoll', { handle, ...since }, place), since)
  }

  async execKill(handle: string, cwd?: string): Promise<boolean> {
    const reply = await this.#rpc.invoke('ExecKill', { handle }, { cwd })
    return reply.killed === true
  }

  /** Runs a command to its end. */
  execStreaming = (command: string, options?: Parameters<typeof runRemoteCommand>[2]) =>
    runRemoteCommand(this, command, options)
}

const endings = ['completed', 'killed', 'timeout', 'failed'] as const

function readPoll(reply: JsonRecord, since: Pick<ExecPoll, 'cursor' | 'stderrCursor'>): ExecPoll {
  return {
    status: endings.find((ending) => ending === reply.status) ?? 'running',
    exitCode: numberOf(reply.exitCode),
    stdout: textOf(reply.stdout) ?? '',
    stderr: textOf(reply.stderr) ?? '',
    cursor: numberOf(reply.cursor) ?? since.cursor,
    stderrCursor: numberOf(reply.stderrCursor) ?? since.stderrCursor,
    hasMore: reply.hasMore === true || reply.errHasMore === true,
    eof: reply.eof === true,
  }
}
