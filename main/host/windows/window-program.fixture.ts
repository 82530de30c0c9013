/*
 * Starts a bare program for the window tests: schemes and handlers are registered before the app
 * starts, and the first window opens after that.
 */
import { desktopShell } from '../../base/shell.ts'
import { registerPrivilegedSchemes } from '../schemes/schemes.ts'
import { createPrimaryWindow } from './desktop-window.ts'
import { registerEarlyIpcHandlers } from './early-handlers.ts'

/** A program that has windows and nothing behind them. */
const { app } = desktopShell
await app.requestSingleInstance()
registerPrivilegedSchemes()
registerEarlyIpcHandlers()
app.on('all-windows-closed', () => app.quit())
await app.start({})
createPrimaryWindow()
