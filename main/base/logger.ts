import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import path from 'node:path'
import { redactSecrets } from '#shared/text/redact.ts'
import { resolveConfigRoot } from './env/config-folder.ts'

export type LogLevel = 'info' | 'warn' | 'error'

export interface DesktopLogEntry {
  /** ISO 8601, in UTC. */
  at: string
  level: LogLevel
  scope: string
  message: string
}

const keptEntries = 200
const longestMessage = 600
const fileLimit = 2 * 1024 * 1024

let processLogger: DesktopLogger | undefined

/** The process's one log. */
export function getDesktopLogger(): DesktopLogger {
  processLogger ??= new DesktopLogger()
  return processLogger
}

/**
 * Writes the program's log: one line for each entry, without secrets. A full file becomes the one older file that is
 * kept. The last entries stay at hand for the logs view and for diagnostics. Logging never fails its caller.
 */
export class DesktopLogger {
  readonly #file: string
  readonly #entries: DesktopLogEntry[] = []

  /** `:memory:` writes no file. */
  constructor(file = path.join(resolveConfigRoot(), 'logs', 'desktop.log')) {
    this.#file = file
  }

  getLogFilePath(): string {
    return this.#file
  }

  /** Oldest first. */
  getRecentEntries(): DesktopLogEntry[] {
    return [...this.#entries]
  }

  info(scope: string, message: string): void {
    this.log('info', scope, message)
  }

  warn(scope: string, message: string): void {
    this.log('warn', scope, message)
  }

  error(scope: string, message: string): void {
    this.log('error', scope, message)
  }

  log(level: LogLevel, scope: string, message: string): void {
    const entry = { at: new Date().toISOString(), level, scope, message: cleanMessage(message) }
    this.#entries.push(entry)
    if (this.#entries.length > keptEntries) this.#entries.shift()
    if (this.#file !== ':memory:') this.#append(entry)
  }

  #append({ at, level, scope, message }: DesktopLogEntry) {
    try {
      mkdirSync(path.dirname(this.#file), { recursive: true, mode: 0o700 })
      this.#makeRoom()
      appendFileSync(this.#file, `${at} [${level.toUpperCase()}] [${scope}] ${message}\n`, { mode: 0o600 })
    } catch {
      // A log that can't be written has nowhere to say so.
    }
  }

  #makeRoom() {
    const size = statSync(this.#file, { throwIfNoEntry: false })?.size ?? 0
    if (size < fileLimit) return
    try {
      renameSync(this.#file, `${this.#file}.1`)
    } catch {
      // The file grows on.
    }
  }
}

/** One line without secrets. They are looked for in a little more than is kept, so that a cut can't hide one. */
const cleanMessage = (message: string) =>
  redactSecrets(message.slice(0, 4 * longestMessage))
    .replace(/\r?\n/g, ' ')
    .slice(0, longestMessage)
