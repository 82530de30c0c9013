/*
 * Reads and sets the adapter that belongs to one exact model. The payload is decoded, the server
 * checks and loads the adapter, and only then is its path saved in the prefs. Every answer, a
 * refusal included, also carries the adapter state that the server reports at that moment.
 */
import { Result, Schema } from 'effect'
import type { SurgicalLoraCalls } from '#shared/ipc/calls/local-models.ts'
import { invokeFamily } from '../../../host/ipc/invoke-family.ts'
import type { ModelDesk } from '../model-desk.ts'
import { changedEntry } from '../verified-models.ts'

/**
 * The spec key must be there even if it is null. Trim cuts the spaces around path and digest, and
 * Finite turns down NaN and infinity as a timeout.
 */
const decodeRequest = Schema.decodeUnknownResult(
  Schema.Struct({
    /** Null takes the adapter away. */
    spec: Schema.NullOr(
      Schema.Struct({ adapterPath: Schema.Trim, manifest: Schema.Unknown, baseModelSha256: Schema.Trim }),
    ),
    ensureRunning: Schema.optional(Schema.Boolean),
    fallbackRestart: Schema.optional(Schema.Boolean),
    timeoutMs: Schema.optional(Schema.Finite),
  }),
)
const malformed =
  'Invalid localModelSetSurgicalLora payload (expected { spec: null | { adapterPath, manifest, baseModelSha256 } }).'

/** Adapters that were made for one certain model. They are let in only after a check of file and manifest. */
export const surgicalLoraInvokes = invokeFamily<SurgicalLoraCalls, ModelDesk>({
  localModelGetSurgicalLora: (desk) => ({ ok: true, ...adapterOf(desk) }),

  async localModelSetSurgicalLora(desk, params) {
    const { getPrefs, qwen4, savePrefs } = desk
    const refuse = (error: string) => ({ ok: false, error, ...adapterOf(desk) })
    const request = decodeRequest(params)
    if (Result.isFailure(request)) return refuse(malformed)
    const { spec, fallbackRestart = true, ...options } = request.success
    // A null spec passes, since it has no path to look at.
    if (spec?.adapterPath === '') return refuse('spec.adapterPath must be a non-empty file path.')
    const { activeLoraPath, error } = await qwen4.setVerifiedSurgicalLora(spec, { ...options, fallbackRestart })
    if (error !== null) return refuse(error)
    // Saves the path the server reports as active, not the one that was asked for.
    const prefs = savePrefs(changedEntry(getPrefs(), 'qwen4-35b-a3b', { activeLoraId: activeLoraPath }))
    return { ok: true, prefs, ...adapterOf(desk) }
  },
})

function adapterOf({ qwen4 }: ModelDesk) {
  // Fills in null for undefined, so that both keys are in the answer.
  const { activeLoraPath = null, activeSurgicalScorecard = null } = qwen4.getServerSnapshot()
  return { activeLoraPath, activeSurgicalScorecard, baseModelPath: qwen4.resolvePaths().modelPath }
}
