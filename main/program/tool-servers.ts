/*
 * Wires the tool servers to the running program. Nearly everything is passed as a function,
 * because the folder, the session and the preferences change while the servers live on. The larger
 * set of services is put together when `services` is called, from the runtime of that moment.
 */
import path from 'node:path'
import { desktopShell } from '../base/shell.ts'
import { showDesktopNotification } from '../host/windows/notification.ts'
import { openExternalUrl } from '../host/windows/open-external.ts'
import { redactTrackerUrlsInText } from '../models/swarm/redact-swarm.ts'
import { collectVantrelOsStatus } from '../tavik/core/os/status.ts'
import { VantrelOsVmmClient } from '../tavik/core/os/vm-monitor.ts'
import { confirmInDialog } from '../tools/host/confirm-command.ts'
import { ConnectedServers } from '../tools/mcp/connected-servers.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'

/**
 * Names the file beside the main store and is also what the local key is derived for, so a new
 * name changes both. A main store in memory keeps this one in memory too.
 */
const fileName = 'mcp-and-reviews.sqlite'

/** The person's tool servers, and the address at which agents from outside find the program. */
export function toolServers(current: () => DesktopRuntime): ConnectedServers {
  const activeFolder = () => current().activeCwd
  const session = () => current().authManager.currentSession
  return new ConnectedServers({
    activeFolder,
    // `||` rather than `??`, so that an empty address also counts as none.
    email: () => session()?.email || null,
    engine: () => current().engine.start(),
    services() {
      const { localKeyManager, outsideAgents, secret, store, tavikControl, windowBus } = current()
      return {
        store: {
          file: store.dbPath === ':memory:' ? store.dbPath : path.join(path.dirname(store.dbPath), fileName),
          cipher: desktopShell.strings,
          localKey: localKeyManager?.deriveStoreKey(fileName),
          secret,
        },
        neighbours: {
          activeFolder,
          recentFolders: () => current().recentCwds,
          person() {
            // The account id stands in where the session has no `workosUserId`. Without an email
            // there is no person, even if an id is known.
            const { accountId, email, workosUserId = accountId } = session() ?? {}
            return email === undefined ? null : { userId: workosUserId, email }
          },
          notify(title, body) {
            // Looked up for each notification, so a changed preference holds from the next one on.
            const isWanted = current().prefs.notificationsEnabled
            showDesktopNotification(windowBus.primaryWindow(), isWanted, title, body)
          },
          quoteForeignText: (sessionId, text) => tavikControl.quoteForeignText(sessionId, text),
          confirmCommand: confirmInDialog(() => windowBus.primaryWindow()),
          vantrelOs: { status: () => collectVantrelOsStatus(), vmm: new VantrelOsVmmClient() },
          turns: tavikControl,
          tavik: tavikControl,
          delegates: outsideAgents.runners,
          swarm: { models: current().localModels, redactText: redactTrackerUrlsInText },
        },
        control: tavikControl.handleHttpRequest,
        openBrowser: openExternalUrl,
        pushToPages: (event) => windowBus.pushIdeEventToWeb(event),
      }
    },
  })
}
