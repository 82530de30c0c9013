import { setTimeout as wait } from 'node:timers/promises'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { RemoteHostTailnetRpcClient } from './remote-host-client.ts'

export interface RemoteCommandOptions {
  readonly cwd?: string
  /** 0: as long as it takes. */
  readonly timeoutMs?: number
  /** Kills the command, whose end is still waited for. */
  readonly signal?: AbortSignal
  readonly onStdout?: (text: string) => void
  readonly onStderr?: (text: string) => void
}

export interface RemoteCommandResult {
  readonly handle: string
  /** How often the host couldn't be asked. */
  readonly reconnectCount: number
  readonly exitCode: number
  /** Both without their beginning when a command has printed more than anybody reads. */
  readonly stdout: string
  readonly stderr: string
  readonly truncated: boolean
  readonly durationMs: number
  readonly timedOut: boolean
}

type Host = Pick<RemoteHostTailnetRpcClient, 'execStart' | 'execPoll' | 'execKill' | 'isClosed'>

const pollMs = 50
const bytesAPoll = 32_768
const mostFailures = 12
/** For a host that ends the command itself at its limit. */
const graceMs = 15_000
/** In characters, of each stream. */
const longestOutput = 4 * 1024 * 1024
/** What shells say of commands that ended so. A host mostly tells no code for them, and 0 would be a success. */
const usualCodes = { killed: 137, timeout: 124, failed: 1, completed: 0, running: 0 }

/** Looks again and again until the command has ended, also over a connection that is lost for a while. */
export async function runRemoteCommand(
  host: Host,
  command: string,
  { cwd, onStderr, onStdout, signal, timeoutMs = 120_000 }: RemoteCommandOptions = {},
): Promise<RemoteCommandResult> {
  const startedAt = Date.now()
  const handle = await host.execStart(command, { cwd, timeoutMs })
  let isKilled = false
  const kill = async () => {
    isKilled = true
    await host.execKill(handle, cwd).catch((error) => {
      isKilled = false
      report(error, `kill ${handle}`)
    })
  }
  signal?.addEventListener('abort', kill, { once: true })
  if (signal?.aborted) void kill()

  const [stdout, stderr] = [new Output(onStdout), new Output(onStderr)]
  let since = { cursor: 0, stderrCursor: 0 }
  let reconnectCount = 0
  const result = (exitCode: number, timedOut: boolean): RemoteCommandResult => ({
    handle,
    reconnectCount,
    exitCode,
    timedOut,
    stdout: stdout.text,
    stderr: stderr.text,
    truncated: stdout.isCut || stderr.isCut,
    durationMs: Math.max(0, Date.now() - startedAt),
  })
  try {
    for (;;) {
      const isLate = timeoutMs > 0 && Date.now() >= startedAt + timeoutMs + graceMs
      const poll = await host.execPoll(handle, { ...since, maxBytes: bytesAPoll }, { cwd }).catch((error) => {
        reconnectCount++
        if (reconnectCount > mostFailures || host.isClosed) throw error
      })
      if (!poll) {
        await wait(Math.min(500, 80 * reconnectCount))
        continue
      }
      stdout.add(poll.stdout)
      stderr.add(poll.stderr)
      since = { cursor: poll.cursor, stderrCursor: poll.stderrCursor }
      if (poll.eof) return result(poll.exitCode ?? usualCodes[poll.status], poll.status === 'timeout')
      // While this computer slept, the command may have ended long ago. Then only its output is still to come.
      if (isLate && (poll.status === 'running' || !poll.hasMore)) {
        await kill()
        return result(usualCodes.timeout, true)
      }
      // The connection may have been lost just then, which is why many press "Stop".
      if (signal?.aborted && !isKilled) await kill()
      if (!poll.hasMore) await wait(pollMs)
    }
  } finally {
    signal?.removeEventListener('abort', kill)
  }
}

/** What a stream has printed. A command that prints without end must not fill the memory. */
class Output {
  text = ''
  isCut = false
  readonly #listen: ((text: string) => void) | undefined

  constructor(listen?: (text: string) => void) {
    this.#listen = listen
  }

  add(text: string): void {
    if (!text) return
    this.text += text
    if (this.text.length > 2 * longestOutput) {
      this.text = this.text.slice(-longestOutput)
      this.isCut = true
    }
    this.#listen?.(text)
  }
}

const report = (error: unknown, context: string) => logNonFatalError('remoteExecutionWorld', error, context)
