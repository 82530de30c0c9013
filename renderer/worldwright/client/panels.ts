/*
 * Serves the drawers beside the game: the history of a piece or world, and the backups that can be
 * made or restored. Opening a drawer patches the session's state at once and starts the loading it
 * needs, and the answers are patched in when they arrive. History comes from the server while one
 * plays the world, otherwise from the audit log in the world itself. Saving and restoring a backup
 * both end by loading the list again, so the drawer shows the result.
 */
import { Schema } from 'effect'
import { listWorldBackups, restoreWorldBackup, saveWorldBackup } from '../files/backups.ts'
import { askServer, worldPath } from '../net/http.ts'
import { queryAuditLog } from '../world/commands/audit-log.ts'
import { AuditEntry } from '../world/model.ts'
import { stateOfSnapshot, worldStateToSnapshot } from '../world/snapshot.ts'
import { refreshFamilyPermissions } from './family.ts'
import { refreshLanWorlds } from './lan.ts'
import type { WorldwrightSession } from './session.ts'
import type { Panel } from './state.ts'
import { playOffline } from './worlds.ts'

/**
 * Limits only the log read on this page; the query to the server carries no limit.
 */
const HISTORY_LINES = 50
const decodeEntries = Schema.decodeUnknownOption(Schema.Array(AuditEntry))

/** Opens a drawer with what it needs, or closes the one that is open. */
export function setPanel(session: WorldwrightSession, wanted: Panel): void {
  // Asking for the open panel again gives 'none', so none of the loads below starts.
  const openPanel = wanted === session.state.openPanel ? 'none' : wanted
  session.patch({ openPanel })
  if (openPanel === 'worlds') void refreshLanWorlds(session)
  if (openPanel === 'share') void refreshFamilyPermissions(session)
  if (openPanel === 'inspect') {
    // Not awaited, so the drawer is open before either answer. With no piece given, this takes the
    // targeted one.
    void inspectTarget(session)
    void refreshBackups(session)
  }
}

/** Shows what has happened to a piece, or in the whole world. */
export async function inspectTarget(session: WorldwrightSession, pieceId?: string): Promise<void> {
  // Stays undefined if no piece is given or targeted, which asks for the whole world's history.
  const targetId = pieceId ?? session.state.targetedPieceId
  session.patch({ openPanel: 'inspect', inspectedTargetId: targetId })
  const told = session.state.mode === 'online' ? await historyOfServer(session, targetId) : undefined
  // An empty list from the server counts as an answer; only undefined falls back to the local log.
  session.patch({ inspectEntries: told ?? queryAuditLog(session.world, { targetId, limit: HISTORY_LINES }) })
}

export async function refreshBackups(session: WorldwrightSession): Promise<void> {
  const { worldId } = session.world.manifest
  session.patch({ worldBackups: await listWorldBackups(worldId, session.serverOrigin) })
}

export async function createManualBackup(session: WorldwrightSession): Promise<void> {
  // The player has already been told why by hasServer.
  if (!session.hasServer()) return
  const { mode } = session.state
  const snapshot = worldStateToSnapshot(session.world)
  const { ok, message } = await saveWorldBackup({ mode, snapshot, ...actorOf(session) }, session.serverOrigin)
  session.notify(message, ok ? 'info' : 'warn')
  if (ok) await refreshBackups(session)
}

/** The restored world is saved here. On a server, what is shown changes with its next word. */
export async function restoreBackup(
  session: WorldwrightSession,
  backupId: string,
  cloneAsNewWorld = false,
): Promise<void> {
  const request = { backupId, cloneAsNewWorld, ...actorOf(session) }
  const reply = await restoreWorldBackup(session.world.manifest.worldId, request, session.serverOrigin)
  // An empty error text gets the default message too.
  if (!reply.ok) return session.notify(reply.error || 'Restore failed', 'error')
  const { snapshot } = reply
  // Who plays alone would build on in the state before, and save that.
  const isShown = !session.connection && snapshot?.manifest.worldId === session.world.manifest.worldId
  // Skipped while a connection exists, and for a clone whose world id differs from the shown one.
  if (isShown) playOffline(session, stateOfSnapshot(snapshot), { openPanel: 'inspect' })
  if (snapshot) await session.keep(snapshot)
  session.notify(cloneAsNewWorld ? 'Cloned backup to new world' : 'Backup restored')
  await refreshBackups(session)
}

async function historyOfServer(session: WorldwrightSession, targetId: string | undefined) {
  // Encoded so that signs such as & or # in an id can't break the query.
  const query = targetId ? `?targetId=${encodeURIComponent(targetId)}` : ''
  const path = worldPath(session.world.manifest.worldId, `/audit${query}`)
  try {
    const { ok, body } = await askServer(path, { origin: session.serverOrigin, timeoutMs: 4000 })
    // Entries that don't fit the schema decode to None instead of throwing, and so count as no
    // answer.
    const entries = ok ? decodeEntries(body?.entries) : undefined
    return entries?._tag === 'Some' ? entries.value : undefined
  } catch {
    // A failed request ends like a refused one: inspectTarget shows the local log.
    return undefined
  }
}

const actorOf = ({ state }: WorldwrightSession) => ({
  actorId: state.identity.actorId,
  actorName: state.identity.displayName,
})
