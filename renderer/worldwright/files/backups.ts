import { Schema } from 'effect'
import { type JsonRecord, listOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { askServer, type ServerQuestion, worldPath } from '../net/http.ts'
import { migrateWorldSnapshot } from '../world/migration.ts'
import type { WorldSnapshot } from '../world/model.ts'

/** Older states of a world. The game server keeps them. */
const WorldBackup = Schema.Struct({
  backupId: Schema.String,
  reason: Schema.Literals(['auto', 'hourly', 'daily', 'pre_migration', 'pre_restore', 'manual', 'offline_sync']),
  createdAtMs: Schema.Finite,
  worldRev: Schema.Finite,
  pieceCount: Schema.Finite,
})
export interface WorldBackup extends Schema.Schema.Type<typeof WorldBackup> {}

interface Actor {
  readonly actorId: string
  readonly actorName: string
}

type BackupReply<Answer> = ({ readonly ok: true } & Answer) | { readonly ok: false; readonly error: string }

const decodeBackup = Schema.decodeUnknownOption(WorldBackup)
const backupOf = (told: unknown) => {
  const decoded = decodeBackup(told)
  return decoded._tag === 'Some' ? decoded.value : undefined
}

/** In the server's order; none when it can't be asked. */
export async function listWorldBackups(worldId: string, origin = ''): Promise<readonly WorldBackup[]> {
  try {
    const { ok, body } = await askServer(worldPath(worldId, '/backups'), { origin, timeoutMs: 6000 })
    return ok ? listOf(body?.backups, backupOf) : []
  } catch {
    return []
  }
}

/** A server that plays the world knows its state; any other gets it with the request. */
export async function saveWorldBackup(
  { mode, snapshot, ...actor }: Actor & { readonly mode: string; readonly snapshot: WorldSnapshot },
  origin = '',
): Promise<{ ok: boolean; message: string }> {
  const isOnline = mode === 'online'
  if (!isOnline && globalThis.navigator?.onLine === false) return { ok: false, message: 'offline' }
  const json = isOnline ? { reason: 'manual', ...actor } : { reason: 'offline_sync', ...actor, snapshot }
  const reply = await post(
    worldPath(snapshot.manifest.worldId, '/backups'),
    { origin, json, timeoutMs: 8000 },
    ({ backup }) => (backup === undefined ? undefined : {}),
  )
  return reply.ok ? { ok: true, message: 'Backup saved' } : { ok: false, message: reply.error }
}

export interface RestoreRequest extends Actor {
  readonly backupId: string
  /** Leaves the world as it is and makes another one. */
  readonly cloneAsNewWorld: boolean
}

/** Gives the restored world, or the new one, if the server sends it. */
export function restoreWorldBackup(
  worldId: string,
  request: RestoreRequest,
  origin = '',
): Promise<BackupReply<{ readonly snapshot?: WorldSnapshot }>> {
  return post(worldPath(worldId, '/restore'), { origin, json: request, timeoutMs: 10_000 }, ({ snapshot }) =>
    snapshot === undefined ? {} : { snapshot: migrateWorldSnapshot(snapshot).snapshot },
  )
}

/** A reply that `read` gives nothing for counts as a refusal. */
async function post<Answer extends object>(
  path: string,
  question: ServerQuestion,
  read: (body: JsonRecord) => Answer | undefined,
): Promise<BackupReply<Answer>> {
  try {
    const { ok, status, body = {} } = await askServer(path, question)
    const answer = ok ? read(body) : undefined
    return answer ? { ok: true, ...answer } : { ok: false, error: textOf(body.error) ?? `HTTP ${status}` }
  } catch (error) {
    return { ok: false, error: messageOf(error) || 'Network error' }
  }
}
