import { messageOf } from '#shared/text/message-of.ts'
import { redactSecrets } from '#shared/text/redact.ts'
import { isSmokeExit } from '../../base/env/smoke-env.ts'
import { getDesktopLogger } from '../../base/logger.ts'
import { desktopShell } from '../../base/shell.ts'

/** Says why the program isn't there, in the log, in the terminal and, when no window is open, on the desktop. */
export function reportFailedStart(error: unknown): void {
  const { app, windows } = desktopShell
  const message = redactSecrets(`Vantrel Desktop failed to boot: ${describeFault(error)}`)
  getDesktopLogger().error('boot', message)
  process.stderr.write(`${message}\n`)
  if (windows.all().length > 0 && !isSmokeExit()) return
  app.complain(redactSecrets(messageOf(error)))
  app.exit(1) // without a window nobody could end it
}

export const describeFault = (error: unknown) =>
  error instanceof Error ? (error.stack ?? error.message) : String(error)
