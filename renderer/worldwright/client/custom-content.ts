/*
 * Sends one's own models, packs and scripts to the server and shows the world that comes back.
 * Each request function prepares a body and three texts for the possible outcomes, and leaves the
 * rest to `ask`. That posts the body under the current world's content path, tells refusal from
 * failure, and on success passes the returned snapshot to `applyCustomContentSnapshot`. The
 * `custom…` builders turn what was typed into complete packs and scripts without touching the
 * session.
 */
import { type JsonRecord, listOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { type GameRequest, withoutSlash, worldPath, worldwrightHttpBoundary } from '../net/http.ts'
import { migrateWorldSnapshot } from '../world/migration.ts'
import { validateModScript } from '../world/mod-script.ts'
import type { ModPack, ModScript, WorldSnapshot } from '../world/model.ts'
import { stateOfSnapshot } from '../world/snapshot.ts'
import type { WorldwrightSession } from './session.ts'

/** Models, packs and scripts of one's own. The game server keeps, checks and runs them. */

/** Only a server can take a model; elsewhere the file is left alone. */
export async function uploadCustomAsset(session: WorldwrightSession, file: File): Promise<void> {
  // Returns without a notice, also while the mode is still 'connecting' or 'reconnecting'.
  if (session.state.mode !== 'online') return
  const query = new URLSearchParams({
    name: file.name || 'custom.glb',
    kind: 'glb',
    audioProvenance: 'mod-unverified',
  })
  // The body is the bare file, so the player's id travels in a header and the file's name in the
  // query. The other requests carry the id in their JSON.
  const headers = { 'content-type': 'model/gltf-binary', 'x-actor-id': actorOf(session) }
  await ask(
    session,
    `/assets?${query}`,
    { headers, body: file.arrayBuffer(), timeoutMs: 15_000 },
    {
      refused: 'Asset upload failed',
      unreachable: 'Could not upload asset',
      done: (body) => `Uploaded ${textOf(recordOf(body.asset)?.name) ?? file.name}`,
    },
  )
}

/** A pack that changes how the world pulls. It is switched on at once. */
export async function uploadCustomModPack(session: WorldwrightSession, name: string, gravity: number): Promise<void> {
  const modPack = customModPack(name, gravity)
  await ask(
    session,
    '/mods',
    { json: { actorId: actorOf(session), modPack, activateModPack: true }, timeoutMs: 10_000 },
    {
      refused: 'Pack upload failed',
      unreachable: 'Could not upload pack',
      done: () => `Enabled ${modPack.name}`,
    },
  )
}

export async function uploadModScript(session: WorldwrightSession, name: string, source: string): Promise<void> {
  // Checked here first, so a faulty script costs no request. Only the first error is shown.
  const { ok, errors } = validateModScript(source)
  if (!ok) return session.notify(errors[0] ?? 'Invalid mod script', 'warn')
  const modScript = customModScript(name, source)
  await ask(
    session,
    '/mods',
    { json: { actorId: actorOf(session), modScript }, timeoutMs: 10_000 },
    {
      refused: 'Script upload failed',
      unreachable: 'Could not upload script',
      done: () => `Enabled ${name.trim() || modScript.name}`,
    },
  )
}

/** Lets the server run a script as if somebody had called it in the chat. */
export async function runModChatTrigger(session: WorldwrightSession, modId: string): Promise<void> {
  const { streamerSafeMode, identity } = session.state
  const event = { actorId: identity.actorId, actorName: identity.displayName, text: '!mod' }
  // The server is told whether safe mode is on, since the script runs there and not in this page.
  const json = { hook: 'onChatTrigger', streamerSafeMode, event }
  await ask(
    session,
    `/mods/${encodeURIComponent(modId)}/trigger`,
    { json, timeoutMs: 10_000 },
    {
      refused: 'Mod run failed',
      unreachable: 'Could not run mod',
      done: (body) => listOf(body.notices, textOf)[0] ?? 'Mod ran',
    },
  )
}

export function customModPack(typedName: string, typedGravity: number): ModPack {
  const name = typedName.trim() || 'Custom Pack'
  // Gravity stays between -40 and -1, so it always pulls down: 5 becomes -1, -100 becomes -40, and
  // NaN or an infinite number becomes -12.
  const gravity = Number.isFinite(typedGravity) ? Math.min(-1, Math.max(-40, typedGravity)) : -12
  // -9.8 is light and gets a jump of 11.2 and a speed of 10; exactly -10 isn't, and gets 8.4 and
  // 8.
  const isLight = gravity > -10
  return {
    id: `pack-${slug(name) || 'custom-pack'}`,
    name: name.slice(0, 48),
    description: `Gravity ${gravity} m/s²`,
    gravity,
    jumpVelocity: isLight ? 11.2 : 8.4,
    moveSpeed: isLight ? 10 : 8,
    roverTint: [0.32, 0.82, 0.92, 1],
    skyTint: [0.08, 0.1, 0.18, 1],
    ambientProvenance: 'procedural-synth',
    customItems: [{ itemId: 'custom_core', name: 'Custom Core', qty: 1 }],
  }
}

/** The server adds the digest. */
export function customModScript(typedName: string, source: string): Omit<ModScript, 'sha256'> {
  // A blank name becomes 'World Script', with the id `mod-world-script`. A name without Latin
  // letters or digits keeps its text but gets `mod-script`. Equal names give equal ids.
  const name = typedName.trim() || 'World Script'
  return {
    modId: `mod-${slug(name) || 'script'}`,
    name: name.slice(0, 48),
    version: '1.0.0',
    apiVersion: 1,
    capabilities: ['world_read', 'spawn_piece', 'chat_trigger', 'audio_cue'],
    source,
    enabled: true,
  }
}

/**
 * 'Moon Base!' becomes 'moon-base-' and then 'moon-base'. A run of other characters gives a single
 * dash, so taking one from each end is enough. The result can be empty, and callers need a
 * substitute for that.
 */
const slug = (name: string) =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 32)

/** The world with something new in it, until the server's next state of it comes. */
export function applyCustomContentSnapshot(
  session: WorldwrightSession,
  snapshot: WorldSnapshot,
  notice?: string,
): void {
  session.patch(session.showing(stateOfSnapshot(snapshot)))
  if (notice) session.notify(notice)
}

type Upload = Pick<GameRequest, 'headers' | 'timeoutMs'> &
  ({ readonly json: object } | { readonly body: Promise<ArrayBuffer> })

const actorOf = ({ state }: WorldwrightSession) => state.identity.actorId

/**
 * `refused` is used only when the server gives no reason of its own. `unreachable` also covers a
 * reply that can't be read.
 */
interface Texts {
  readonly refused: string
  readonly unreachable: string
  readonly done: (body: JsonRecord) => string
}

async function ask(session: WorldwrightSession, path: string, upload: Upload, texts: Texts): Promise<void> {
  const url = withoutSlash(session.serverOrigin) + worldPath(session.world.manifest.worldId, `/content${path}`)
  try {
    // The file is read inside the `try`, so a failure there ends in a notice too.
    const body = 'json' in upload ? JSON.stringify(upload.json) : await upload.body
    const { headers, timeoutMs } = upload
    const response = await worldwrightHttpBoundary.fetch(url, { method: 'POST', headers, body, timeoutMs })
    const reply = parseRecord(await response.text())
    if (!reply) return session.notify(texts.unreachable, 'warn')
    // Both must agree: a reply with status 200 but without `ok: true` is still a refusal.
    if (!response.ok || reply.ok !== true) {
      const reason = textOf(recordOf(reply.result)?.error) ?? textOf(reply.error)
      return session.notify(reason ?? texts.refused, 'warn')
    }
    // The snapshot is migrated before anything is shown. If that throws, the world on the screen
    // stays as it was.
    applyCustomContentSnapshot(session, migrateWorldSnapshot(reply.snapshot).snapshot, texts.done(reply))
  } catch {
    session.notify(texts.unreachable, 'warn')
  }
}
