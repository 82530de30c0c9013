import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { stat } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { killProcessTree } from '../base/processes/process.ts'
import { AcpTransportError, protocolError, toJsonRpcErrorObject } from './errors.ts'
import { type Frame, parseJsonRpcLine, writeLine } from './frame.ts'

export interface AgentLaunch {
  readonly command: string
  readonly args: readonly string[]
  readonly cwd: string
  /** All of it: nothing is inherited beside it. */
  readonly env: Readonly<Record<string, string>>
}

export interface AgentListener {
  readonly frame: (frame: Frame) => void
  /** It has ended or can't be understood, and nobody has asked it to. Comes once, and after it nothing else. */
  readonly end: (reason: AcpTransportError) => void
}

/** Of one line, without its end when it comes and with it when it goes. */
const maxLineBytes = 16 * 1024 * 1024
const keptErrorBytes = 64 * 1024
/** How long an agent may take to end when it's asked to. */
const graceMs = 300
/** Its streams close a little before the program's end is known, which tells the reason. Longer on a busy computer. */
const endDelayMs = 1000
/** It lives on, but will never say anything again. */
export const streamClosed = 'ACP transport stream closed before response arrived'

/** An agent's program, with which we speak line by line over its standard streams. */
export class AgentProcess {
  readonly pid: number
  readonly #child: ChildProcessWithoutNullStreams
  readonly #listener: AgentListener
  readonly #ended = Promise.withResolvers<AcpTransportError>()
  #isOver = false
  #closing: Promise<void> | undefined
  #line: Buffer[] = []
  #lineBytes = 0
  #errors = Buffer.alloc(0)

  static async start(launch: AgentLaunch, listener: AgentListener): Promise<AgentProcess> {
    const { command, args, cwd, env } = launch
    const child = spawn(command, args, {
      cwd,
      env,
      stdio: 'pipe',
      windowsHide: true,
      detached: process.platform !== 'win32', // a group of its own, so that all it has started ends with it
    })
    try {
      await once(child, 'spawn')
    } catch (cause) {
      // The system says the same of a missing program and of a missing folder.
      const folder = await stat(cwd).catch(() => undefined)
      const detail = folder?.isDirectory()
        ? `Failed to spawn ACP command '${command}'`
        : `The folder ${cwd} doesn't exist.`
      throw new AcpTransportError({ operation: 'spawn', detail, cause })
    }
    return new AgentProcess(child, listener)
  }

  private constructor(child: ChildProcessWithoutNullStreams, listener: AgentListener) {
    this.pid = child.pid ?? 0
    this.#child = child
    this.#listener = listener
    child.stdin.on('error', () => {}) // the write and the exit tell
    child.stdout.on('data', (chunk: Buffer) => this.#read(chunk))
    child.stdout.on('end', () => {
      this.#readLine()
      setTimeout(() => this.#break(streamClosed), endDelayMs).unref()
    })
    child.stderr.on('data', (chunk: Buffer) => {
      this.#errors = Buffer.concat([this.#errors, chunk]).subarray(-keptErrorBytes)
    })
    child.on('error', (cause) => this.#end('process', `ACP child process error: ${cause.message}`, { cause }))
    // What it has started could hold its streams open for ever.
    child.on('exit', () => this.#signalAll('SIGKILL'))
    child.on('close', (code, signal) => {
      const how = code === 0 ? '' : ' unexpectedly'
      const end = { ...(code !== null && { exitCode: code }), ...(signal && { signal }) }
      this.#end('exit', `ACP child process exited${how}`, end)
    })
  }

  /** Resolves when the system has taken it. */
  async send(frame: Readonly<Record<string, unknown>>): Promise<void> {
    const line = writeLine(frame)
    const size = Buffer.byteLength(line)
    if (size > maxLineBytes) {
      const detail = `Outgoing ACP stdio message exceeded MAX_LINE_BYTES (${size} > ${maxLineBytes})`
      throw new AcpTransportError({ operation: 'send', detail })
    }
    const { stdin } = this.#child
    if (!stdin.writable) throw await this.#whyClosed('Cannot write to closed ACP child stdin')
    const { promise, resolve } = Promise.withResolvers<Error | null | undefined>()
    stdin.write(line, resolve)
    const cause = await promise
    if (cause) throw await this.#whyClosed(`Failed to write to ACP child stdin: ${cause.message}`, cause)
  }

  /** Ends the program and all that it has started. The listener hears nothing of it. */
  close(): Promise<void> {
    this.#isOver = true
    this.#closing ??= this.#stop()
    return this.#closing
  }

  async #stop(): Promise<void> {
    const child = this.#child
    if (child.exitCode !== null || child.signalCode !== null) return
    const exit = once(child, 'exit')
    // There the system knows what it has started only while it lives, and it may end as soon as nobody speaks to it.
    if (process.platform === 'win32') await killProcessTree(this.pid)
    child.stdin.end()
    this.#signalAll('SIGTERM')
    await Promise.race([exit, wait(graceMs, undefined, { ref: false })])
    this.#signalAll('SIGKILL')
  }

  /** Also those that the program has started. */
  #signalAll(signal: NodeJS.Signals): void {
    try {
      if (process.platform === 'win32') this.#child.kill(signal)
      else process.kill(-this.pid, signal)
    } catch {
      // All have gone.
    }
  }

  #read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(10); end >= 0; end = chunk.indexOf(10, start)) {
      this.#keep(chunk.subarray(start, end))
      this.#readLine()
      start = end + 1
    }
    this.#keep(chunk.subarray(start))
  }

  #keep(piece: Buffer): void {
    if (this.#isOver || piece.length === 0) return
    this.#lineBytes += piece.length
    this.#line.push(piece)
    if (this.#lineBytes <= maxLineBytes) return
    this.#break(`Incoming ACP stdio line exceeded MAX_LINE_BYTES (${this.#lineBytes} > ${maxLineBytes})`)
  }

  #readLine(): void {
    const text = Buffer.concat(this.#line).toString().trim()
    this.#line = []
    this.#lineBytes = 0
    // Programs greet, warn and log wherever they like.
    if (this.#isOver || !/^[{[]/.test(text)) return
    const line = parseJsonRpcLine(text)
    if (line.kind === 'batch') {
      const message = 'Invalid Request: JSON-RPC batches are not supported in ACP'
      const error = toJsonRpcErrorObject(protocolError('invalidRequest', { message }))
      void this.send({ id: null, error }).catch(() => {})
      this.#break('Received disallowed JSON-RPC batch array on ACP stdio stream')
    } else if (line.kind !== 'invalid') this.#listener.frame(line)
    else if (text.startsWith('{')) this.#break(`Malformed JSON-RPC frame on ACP stdio stream: ${line.reason}`)
  }

  /** It says what can't be understood. */
  #break(detail: string): void {
    this.#end('read', detail)
    void this.close()
  }

  #end(
    operation: AcpTransportError['operation'],
    detail: string,
    more: { exitCode?: number; signal?: string; cause?: unknown } = {},
  ) {
    const reason = new AcpTransportError({ operation, detail, stderr: this.#errors.toString(), ...more })
    this.#ended.resolve(reason)
    if (this.#isOver) return
    this.#isOver = true
    this.#listener.end(reason)
  }

  async #whyClosed(detail: string, cause?: unknown): Promise<AcpTransportError> {
    const end = await Promise.race([this.#ended.promise, wait(endDelayMs, undefined, { ref: false })])
    return end ?? new AcpTransportError({ operation: 'send', detail, stderr: this.#errors.toString(), cause })
  }
}
