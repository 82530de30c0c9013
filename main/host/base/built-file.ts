import path from 'node:path'
import { desktopShell } from './shell.ts'

/** Where a part of the program lies that the build makes: the pages' folder or a script. */
export function builtFile(name: 'renderer' | 'bridge.js' | 'runner-daemon.cjs'): string {
  return path.join(desktopShell.app.appPath, 'dist', name)
}
