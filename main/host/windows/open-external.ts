import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { desktopShell } from '../../base/shell.ts'

/**
 * Opens a web or mail address with the person's own program for it, and shows it to them where there is none. Other
 * addresses stay closed.
 */
export function openExternalUrl(url: string): void {
  desktopShell.files.openExternal(url).catch(async (error) => {
    report(error)
    if (/^(?:https?|mailto):/i.test(url)) await showAddress(url).catch(report)
  })
}

async function showAddress(url: string): Promise<void> {
  const { clipboard, dialogs, windows } = desktopShell
  const chosen = await dialogs.message(windows.all()[0] ?? null, {
    kind: 'info',
    title: 'Vantrel',
    message: 'No program here opens links',
    detail: url,
    buttons: ['Copy address', 'Close'],
    defaultId: 0,
    cancelId: 1,
  })
  if (chosen === 0) clipboard.writeText(url)
}

const report = (error: unknown) => logNonFatalError('desktop/early-window', error, 'open-external-url')
