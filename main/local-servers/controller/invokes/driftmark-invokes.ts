/*
 * Saves or clears the key in swarm.driftmarkKey, which is loaded again when files are submitted to
 * the catalogue. A payload that fails its check throws before anything is saved, and neither
 * answer carries the key.
 */
import type { DriftmarkKeyCalls } from '#shared/ipc/calls/local-models.ts'
import { invokeFamily } from '../../../host/ipc/invoke-family.ts'
import { validateDriftmarkKeyPayload } from '../../../host/ipc/payload-checks.ts'
import type { ModelDesk } from '../model-desk.ts'
import { checked } from './checked.ts'

/** The key for a catalogue of models that people share. */
export const driftmarkInvokes = invokeFamily<DriftmarkKeyCalls, ModelDesk>({
  localModelSetDriftmarkKey({ swarm }, params) {
    const { key } = checked(validateDriftmarkKeyPayload(params))
    swarm.driftmarkKey.save(key)
    return { ok: true }
  },
  localModelClearDriftmarkKey({ swarm }) {
    swarm.driftmarkKey.clear()
    return { ok: true }
  },
})
