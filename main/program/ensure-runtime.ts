/*
 * Builds the process's single runtime on first demand and gives the same one to every later
 * caller. `findWorld` gathers what comes from the machine, such as the store, the keyring, the
 * launch folder and the account, and `assembleRuntime` makes the runtime of it. A keyring that
 * doesn't work isn't fatal: the program then runs without local keys.
 */
import { homedir } from 'node:os'
import path from 'node:path'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { resolveLaunchWorkspace } from '../base/env/launch-workspace.ts'
import { type DesktopLogger, getDesktopLogger } from '../base/logger.ts'
import { getDesktopStore } from '../base/settings/desktop-store.ts'
import { type SecretSlot, secretSlot } from '../base/settings/secret-slot.ts'
import { desktopShell } from '../base/shell.ts'
import { DesktopAuthManager } from '../host/account/desktop-auth-manager.ts'
import { getPrimaryWindow } from '../host/windows/desktop-window.ts'
import { DesktopLocalKeyManager } from '../memory/keys/local-key-manager.ts'
import { localStoreFiles } from '../memory/local-stores.ts'
import { storeFileName as toolServersFile } from '../tools/mcp/store/store-tables.ts'
import { assembleRuntime, type World } from './assemble-runtime.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'
import { searchPlaces } from './local-servers.ts'

let runtime: DesktopRuntime | undefined

/** The process's one runtime. It's there at once: what takes time starts when it is first needed. */
export function ensureDesktopRuntime(): DesktopRuntime {
  // `findWorld` runs only while `runtime` is unset. If it throws, nothing is stored, and the next
  // call tries again from the start.
  runtime ??= assembleRuntime(findWorld())
  return runtime
}

function findWorld(): World {
  const logger = getDesktopLogger()
  const store = getDesktopStore()
  // The account manager and the assembled runtime share this function, so both reach their secrets
  // through the same store and the same cipher.
  const secret = (name: string): SecretSlot => secretSlot(store, name, desktopShell.strings)
  return {
    logger,
    store,
    secret,
    account: new DesktopAuthManager({ secret }),
    localKeys: openLocalKeys(logger, [
      ...localStoreFiles(homedir()),
      path.join(path.dirname(store.dbPath), toolServersFile),
    ]),
    workspace: resolveLaunchWorkspace(),
    places: searchPlaces(),
  }
}

/** Without the keyring there are no keys, and what is kept of conversations lies open. */
function openLocalKeys(logger: DesktopLogger, sealedFiles: readonly string[]): DesktopLocalKeyManager | undefined {
  try {
    // The constructor is given every file sealed with these keys: the local stores under the home
    // folder and the tool servers' file, which lies beside the settings database.
    const keys = new DesktopLocalKeyManager({ keyringCipher: desktopShell.strings, sealedFiles })
    if (keys.putAside.length > 0) tellOfLostKeys(keys.putAside)
    return keys
  } catch (error) {
    const reason = messageOf(error)
    // The function ends without a value after this, and that undefined is what callers see as
    // `localKeyManager`.
    logger.warn(
      'security',
      `Local at-rest encryption is unavailable because the keyring encryption is inactive: ${reason}`,
    )
  }
}

/** Agents remember nothing of before, and tool servers have to be added again. */
function tellOfLostKeys(files: readonly string[]): void {
  // The dialog isn't awaited, so the start goes on while it is open; a failure to show it is only
  // logged.
  const told = desktopShell.dialogs.message(getPrimaryWindow(), {
    kind: 'warning',
    title: 'New Keyring',
    message: 'Agents begin with an empty memory and without tool servers.',
    detail: `They were sealed with another keyring than this one, and are kept here:\n\n${files.join('\n')}`,
    buttons: ['OK'],
    defaultId: 0,
    cancelId: 0,
  })
  told.catch((error) => logNonFatalError('desktop/main', error, 'tell-of-lost-keys'))
}
