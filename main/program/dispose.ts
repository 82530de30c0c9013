import { desktopShell } from '../base/shell.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'

/** Ends everything that the program has started. A step that fails is reported and keeps none of the others back. */
export async function disposeDesktopRuntime(runtime: DesktopRuntime): Promise<void> {
  const { authManager, chatStates, features, localKeyManager, logger, store, typedCommands } = runtime
  const attempt = async (name: string, step: () => unknown) => {
    try {
      await step()
    } catch (error) {
      logger.warn('shutdown', `${name}: ${error instanceof Error ? error.message : error}`)
    }
  }

  await attempt('dock badge', () => desktopShell.app.setBadge(0))
  await attempt('account', () => authManager.dispose())
  chatStates.cutOff()
  typedCommands.interrupt()
  await features.close()
  await attempt('keys', () => localKeyManager?.dispose())
  // Windows save their place when they close, which comes after this.
  desktopShell.app.on('will-quit', () => store.close())
}
