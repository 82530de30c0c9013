import { type ChildProcess, spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { type JsonRecord, parseRecord } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { stopChild } from '../../base/processes/process.ts'
import { redactTrackerCredentials } from './redact-swarm.ts'

/** How to run the helper that fetches files from others and shares them. */
export interface SwarmHelper {
  readonly binaryPath: string
  readonly env: NodeJS.ProcessEnv
}

export interface HelperEnd {
  /** Null after a signal, and when it could not be started. */
  readonly code: number | null
  /** What it has complained of, without secrets. */
  readonly error: string
}

export interface HelperOptions {
  /** Secrets travel here: everyone can read the arguments of a program. */
  readonly secrets?: Readonly<Record<string, string | null | undefined>>
  readonly onRecord: (record: JsonRecord) => void
  /** Hears each complaint as it comes. */
  readonly onError?: (text: string) => void
}

const MOST_ERROR_TEXT = 4096

/** One run of the helper. It tells its state in lines of JSON and takes orders, one a line. */
export class HelperProcess {
  readonly ended: Promise<HelperEnd>
  readonly #child: ChildProcess

  constructor({ binaryPath, env }: SwarmHelper, args: readonly string[], options: HelperOptions) {
    const secrets = Object.entries(options.secrets ?? {}).flatMap(([name, secret]) =>
      secret?.trim() ? [[name, secret.trim()]] : [],
    )
    const child = spawn(binaryPath, args, { env: { ...env, ...Object.fromEntries(secrets) }, stdio: 'pipe' })
    this.#child = child
    let error = ''
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      if (error.length < MOST_ERROR_TEXT) error += text
      options.onError?.(redactTrackerCredentials(text.trim()))
    })
    child.stdin.on('error', (cause) => logNonFatalError('swarmSeedManager', cause, 'send-line-broken-pipe'))
    createInterface(child.stdout).on('line', (line) => {
      const record = parseRecord(line)
      if (record) options.onRecord(record)
    })
    this.ended = new Promise((resolve) => {
      child.once('error', ({ message }) => resolve({ code: null, error: message }))
      child.once('close', (code) => resolve({ code, error: redactTrackerCredentials(error.trim()) }))
    })
  }

  /** A line break would begin another order. */
  say(order: string, argument = ''): void {
    const line = argument ? `${order} ${argument}` : order
    if (/[\r\n\0]/.test(line)) throw new Error("A file name with a line break can't be shared.")
    if (this.#child.stdin?.writable) this.#child.stdin.write(`${line}\n`)
  }

  /** Lets it finish what it writes, for a moment. */
  async stop(graceMs: number): Promise<void> {
    this.#child.stdin?.end('QUIT\n')
    await Promise.race([this.ended, new Promise((done) => setTimeout(done, graceMs).unref())])
    await stopChild(this.#child, 0)
  }
}
