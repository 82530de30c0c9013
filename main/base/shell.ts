import { createShell } from '#platform/shell/index.ts'

/** The one shell of the process: windows, schemes, messages, keyring and the rest of the desktop. */
export const desktopShell = createShell({ name: 'Vantrel', entry: process.argv[1]! })
