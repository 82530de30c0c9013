import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import type { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { endGroup, endOrphans } from '#platform/engine/shell/processes.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { posixShell } from './posix-shell.ts'

export interface CommandLimits {
  readonly timeoutMs: number
  /** Of each of both outputs. */
  readonly maxOutputBytes: number
}

export interface CommandEnd {
  /** 1 when the command was ended or couldn't start. */
  readonly exitCode: number
  /** It was ended at one of its limits. */
  readonly timedOut: boolean
  /** Both outputs, and why it failed. */
  readonly output: string
}

/** How long the output may stay open after the command: something in the background still holds it. */
const lastOutputMs = 500

/** Nobody is there to answer a question, and no program should update itself on the way. */
const quiet = { GIT_TERMINAL_PROMPT: '0', GIT_EDITOR: 'true', SSH_CONNECTION: '1', AGY_CLI_DISABLE_AUTO_UPDATE: 'true' }

/** Runs a command line. Whatever it has started ends with it. */
export async function runCommand(command: string, cwd: string, limits: CommandLimits): Promise<CommandEnd> {
  const { detached, program } = posixShell()
  const child = spawn(program, ['-c', command], {
    cwd,
    env: { ...process.env, ...quiet },
    stdio: ['ignore', 'pipe', 'pipe'],
    detached,
  })
  let limit = ''
  const stopAt = (reached: string) => {
    if (!limit && child.pid) void endGroup(child.pid)
    limit ||= reached
  }
  const timer = setTimeout(stopAt, limits.timeoutMs, `it ran for ${limits.timeoutMs} ms`)
  const tooMuch = `it printed more than ${limits.maxOutputBytes} bytes`
  const streams = [child.stdout, child.stderr]
  const texts = streams.map((stream) => collect(stream, limits.maxOutputBytes, () => stopAt(tooMuch)))
  const closed = once(child, 'close').catch(() => {})
  const { exitCode, failure } = await exitOf(child, cwd)
  clearTimeout(timer)
  await Promise.race([closed, wait(lastOutputMs)])
  if (child.pid) await endOrphans(child.pid)
  // Now nobody holds it. On a busy computer what was printed may still be on its way.
  await Promise.race([closed, wait(4 * lastOutputMs)])
  for (const stream of streams) stream.destroy()

  const told = limit ? `The command was ended: ${limit}.` : failure
  return {
    exitCode: limit ? exitCode || 1 : exitCode,
    timedOut: limit !== '',
    output: [...texts.map((text) => text()), told].filter(Boolean).join('\n'),
  }
}

async function exitOf(child: ChildProcess, cwd: string): Promise<{ exitCode: number; failure: string }> {
  try {
    const [code] = await once(child, 'exit')
    const exitCode = code ?? 1
    return { exitCode, failure: exitCode === 0 ? '' : `The command failed with exit code ${exitCode}.` }
  } catch (error) {
    // The system says the same of a missing program and of a missing folder.
    return { exitCode: 1, failure: existsSync(cwd) ? messageOf(error) : `There is no folder ${cwd}.` }
  }
}

/** Gives the way to read what has arrived. */
function collect(stream: Readable, maxBytes: number, onFull: () => void): () => string {
  const chunks: Buffer[] = []
  let room = maxBytes
  stream.on('data', (chunk: Buffer) => {
    if (room < 0) return
    chunks.push(chunk.subarray(0, room))
    room -= chunk.length
    if (room < 0) onFull()
  })
  return () => Buffer.concat(chunks).toString()
}
