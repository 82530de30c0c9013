import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { desktopShell } from '../../base/shell.ts'

/** Opens a web or mail address with the person's own program for it. Other addresses stay closed. */
export function openExternalUrl(url: string): void {
  desktopShell.files
    .openExternal(url)
    .catch((error) => logNonFatalError('desktop/early-window', error, 'open-external-url'))
}
