import { messageOf } from '#shared/text/message-of.ts'
import { resolveLaunchWorkspace } from '../base/env/launch-workspace.ts'
import { type DesktopLogger, getDesktopLogger } from '../base/logger.ts'
import { getDesktopStore } from '../base/settings/desktop-store.ts'
import { type SecretSlot, secretSlot } from '../base/settings/secret-slot.ts'
import { desktopShell } from '../base/shell.ts'
import { DesktopAuthManager } from '../host/account/desktop-auth-manager.ts'
import { DesktopLocalKeyManager } from '../memory/keys/local-key-manager.ts'
import { assembleRuntime, type World } from './assemble-runtime.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'
import { searchPlaces } from './local-servers.ts'

let runtime: DesktopRuntime | undefined

/** The process's one runtime. It's there at once: what takes time starts when it is first needed. */
export function ensureDesktopRuntime(): DesktopRuntime {
  runtime ??= assembleRuntime(findWorld())
  return runtime
}

function findWorld(): World {
  const logger = getDesktopLogger()
  const store = getDesktopStore()
  const secret = (name: string): SecretSlot => secretSlot(store, name, desktopShell.strings)
  return {
    logger,
    store,
    secret,
    account: new DesktopAuthManager({ secret }),
    localKeys: openLocalKeys(logger),
    workspace: resolveLaunchWorkspace(),
    places: searchPlaces(),
  }
}

/** Without the keyring there are no keys, and what is kept of conversations lies open. */
function openLocalKeys(logger: DesktopLogger): DesktopLocalKeyManager | undefined {
  try {
    return new DesktopLocalKeyManager({ keyringCipher: desktopShell.strings })
  } catch (error) {
    const reason = messageOf(error)
    logger.warn(
      'security',
      `Local at-rest encryption is unavailable because the keyring encryption is inactive: ${reason}`,
    )
  }
}
