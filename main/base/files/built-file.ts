import path from 'node:path'
import { desktopShell } from '../shell.ts'

type BuiltFile = 'renderer' | 'bridge.js' | 'runner-daemon.cjs' | 'generated/wallet-policy.wasm'

/** Where a part of the program lies that the build makes: the pages' folder, a script or a module. */
export function builtFile(name: BuiltFile): string {
  return path.join(desktopShell.app.appPath, 'dist', name)
}
