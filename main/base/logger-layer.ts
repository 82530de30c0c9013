/*
 * Joins Effect's logging to the program's log. The layer offers the given logger as a service and
 * also installs an Effect logger that writes to the same instance, so direct calls and
 * `Effect.log` fill one list of entries.
 */
import { Cause, Context, Formatter, Layer, Logger, type LogLevel } from 'effect'
import type { DesktopLogger, LogLevel as DesktopLogLevel } from './logger.ts'

/** The program's log, for services. */
export class DesktopLoggerService extends Context.Service<DesktopLoggerService, DesktopLogger>()(
  '@vantrelinc/desktop/DesktopLoggerService',
) {}

/** Provides the log, and writes into it what services tell by `Effect.log`. */
export function makeDesktopLoggerLayer(logger: DesktopLogger): Layer.Layer<DesktopLoggerService> {
  const intoDesktopLog = Logger.make(({ logLevel, message, cause }) =>
    logger.log(toDesktopLogLevel(logLevel), 'effect', renderPlatformLogMessage(message, cause)),
  )
  return Layer.merge(Layer.succeed(DesktopLoggerService, logger), Logger.layer([intoDesktopLog]))
}

function toDesktopLogLevel(level: LogLevel.LogLevel): DesktopLogLevel {
  if (level === 'Error' || level === 'Fatal') return 'error'
  // Effect has more levels than the log, so the rest, such as `Debug`, becomes `info`.
  return level === 'Warn' ? 'warn' : 'info'
}

function renderPlatformLogMessage(message: unknown, cause: Cause.Cause<unknown>): string {
  // Opens one level of array: `'a', { n: 1 }` becomes two parts and then `a {"n":1}`.
  const parts = [message].flat().filter((part) => part !== undefined)
  const texts = parts.map((part) => (typeof part === 'string' ? part : Formatter.formatJson(part)))
  return [...texts, ...(cause.reasons.length > 0 ? [Cause.pretty(cause)] : [])].join(' ')
}
