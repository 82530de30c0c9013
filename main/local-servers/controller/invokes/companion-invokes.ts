/*
 * Switches, downloads, verifies and deletes the extra files that a model's server loads beside the
 * model. The DUzeze calls fix the id and the others take it from the checked payload; after that
 * both go through the same helpers. The companions table leads from an id to the server to restart
 * and the pref to write. Downloads run in the background, so the answer is back before the file is
 * there.
 */
import type { Qwen4CompanionId } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { ModelCompanionCalls } from '#shared/ipc/calls/local-models.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import { invokeFamily } from '../../../host/ipc/invoke-family.ts'
import { validateQwen4CompanionPayload } from '../../../host/ipc/payload-checks.ts'
import type { ModelDesk } from '../model-desk.ts'
import type { ManagedServer } from '../model-servers.ts'
import { checked } from './checked.ts'
import { fetchInBackground } from './fetch-in-background.ts'

type CompanionId = Qwen4CompanionId | 'duzeze-mtp'

/** Whose server loads it, and the setting that says whether it does. */
const companions: Readonly<Record<CompanionId, { server: ManagedServer; setting: keyof DesktopPrefs }>> = {
  'duzeze-mtp': { server: 'zuzurav', setting: 'localModelDuzezeEnabled' },
  'qwen4-mtp-q4km': { server: 'qwen4', setting: 'localModelQwen4MtpEnabled' },
  'qwen4-mmproj-bf16': { server: 'qwen4', setting: 'localModelQwen4VisionEnabled' },
}

/** Files that add to a model. DUzeze, the one of Zuzurav, has methods of its own. */
export const companionInvokes = invokeFamily<ModelCompanionCalls, ModelDesk>({
  localModelToggleDuzeze: (desk, params) => toggle(desk, 'duzeze-mtp', params),
  localModelDownloadDuzeze: (desk) => downloadCompanion(desk, 'duzeze-mtp'),
  localModelVerifyDuzeze: (desk) => verify(desk, 'duzeze-mtp'),
  localModelDeleteDuzeze: (desk) => remove(desk, 'duzeze-mtp'),

  localModelToggleCompanion: (desk, params) => toggle(desk, named(params), params),
  localModelDownloadCompanion: (desk, params) => downloadCompanion(desk, named(params)),
  localModelVerifyCompanion: (desk, params) => verify(desk, named(params)),
  localModelDeleteCompanion: (desk, params) => remove(desk, named(params)),
})

/**
 * The compiler demands a row for each id in the companions table, but not here: an id that is
 * missing from this list would go unrecognised by checkedCompanion.
 */
const companionIds = ['duzeze-mtp', 'qwen4-mtp-q4km', 'qwen4-mmproj-bf16'] as const
/** What was named, if it is one. */
export const checkedCompanion = (id: unknown): CompanionId | undefined => companionIds.find((known) => known === id)

const named = (params: JsonRecord): CompanionId => checked(validateQwen4CompanionPayload(params)).companionId

/** One that is wanted and isn't here is fetched, unless something else is just on its way. */
async function toggle(desk: ModelDesk, id: CompanionId, params: JsonRecord) {
  const { activeVariant, buildSnapshot, getPrefs, hardware, savePrefs, servers, transfers } = desk
  const { server, setting } = companions[id]
  // Only a real true switches it on; a missing value, 1 or the text "true" switches it off.
  const enabled = params.enabled === true
  await desk.ensureProbed()
  // Compared before the save, since afterwards the two would be equal.
  const hasChanged = getPrefs()[setting] !== enabled
  const prefs = savePrefs({ [setting]: enabled })
  const { duzeze, qwen4 } = buildSnapshot()
  const files = { 'duzeze-mtp': duzeze, 'qwen4-mtp-q4km': qwen4?.mtp, 'qwen4-mmproj-bf16': qwen4?.mmproj }
  // A wanted file that is missing takes this path and needs no restart now, because
  // fetchInBackground lets the server take it up later. With autoDownload false, or the file
  // installed, the server restarts if the setting has changed.
  if (enabled && !files[id]?.installed && params.autoDownload !== false) {
    // No verdict yet doesn't stop the download; only a clear refusal does, and the setting saved
    // above then stays.
    const verdict = hardware.lastVerdict(activeVariant(server))
    if (verdict?.supported === false) return { ok: false, error: verdict.reason, prefs }
    if (!transfers.isBusy()) fetch(desk, id)
  } else if (hasChanged) await servers.restartIfRunning(server, `${id} toggle`)
  return { ok: true, prefs }
}

export async function downloadCompanion(desk: ModelDesk, id: CompanionId) {
  const { server, setting } = companions[id]
  await desk.ensureProbed()
  // Both refusals come before the save, so a download that is turned down leaves the setting as it
  // was.
  desk.refuseMisfit(desk.activeVariant(server))
  desk.refuseWhileBusy()
  const prefs = desk.savePrefs({ [setting]: true })
  fetch(desk, id)
  return { ok: true, started: true, companionId: id, prefs }
}

const fetch = (desk: ModelDesk, id: CompanionId) =>
  fetchInBackground(desk, id, companions[id].server, desk.transfers.downloadCompanion(id))

async function verify({ transfers }: ModelDesk, id: CompanionId) {
  return { ok: true, manifest: await transfers.verifyCompanion(id) }
}

/** The server has the file open, and goes on without it. */
async function remove(desk: ModelDesk, id: CompanionId) {
  const { inBackground, isTurnActive, servers, transfers } = desk
  const { server } = companions[id]
  // Noted before the deletion, which may stop the server; a server that wasn't running isn't
  // started afterwards.
  const wasRunning = servers.isRunning(server)
  // The stop goes along as a callback, so that deleteCompanion decides when it happens.
  await transfers.deleteCompanion(id, { isTurnActive, stopServer: () => desk[server].stop() })
  if (wasRunning) inBackground(servers.start(server))
  return { ok: true }
}
