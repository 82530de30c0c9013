import { setTimeout as wait } from 'node:timers/promises'
import { desktopShell } from '../host/base/shell.ts'
import { getArtifactRegistry } from '../host/schemes/artifact-preview.ts'
import { conversationArchive } from '../memory/transcripts/conversation-archive.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'

/** However long a server takes to stop, the program goes. */
const longestGoodbye = 20_000

/** Ends everything that the program has started. A step that fails is reported and keeps none of the others back. */
export async function disposeDesktopRuntime(runtime: DesktopRuntime): Promise<void> {
  const { authManager, engine, localKeyManager, localModels, localServers, logger, store } = runtime
  const attempt = async (name: string, step: () => unknown) => {
    try {
      await step()
    } catch (error) {
      logger.warn('shutdown', `${name}: ${error instanceof Error ? error.message : error}`)
    }
  }

  await attempt('dock badge', () => desktopShell.app.setBadge(0))
  await attempt('account', () => authManager.dispose())
  const ended = Promise.all([
    attempt('local models', () => localModels?.dispose()),
    attempt('local servers', () => localServers.dispose()),
    attempt('engine', () => engine.close()).then(() => conversationArchive.settled()),
    attempt('artifacts', () => getArtifactRegistry().dispose()),
  ])
  const inTime = await Promise.race([ended.then(() => true), wait(longestGoodbye, false, { ref: false })])
  if (!inTime) logger.warn('shutdown', 'Something did not stop in time.')
  await attempt('keys', () => localKeyManager?.dispose())
  // Windows save their place when they close, which comes after this.
  desktopShell.app.on('will-quit', () => store.close())
}
