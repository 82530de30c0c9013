import type { DriftmarkCalls } from '#shared/ipc/calls/local-models.ts'
import { invokeFamily } from '../../../host/ipc/invoke-family.ts'
import { validateDriftmarkKeyPayload } from '../../../host/ipc/payload-checks.ts'
import type { ModelDesk } from '../model-desk.ts'
import { checked } from './checked.ts'

/** The key for a catalogue of models that people share. */
export const driftmarkInvokes = invokeFamily<DriftmarkCalls, ModelDesk>({
  localModelSetDriftmarkKey({ driftmarkKey, swarm }, params) {
    const { key } = checked(validateDriftmarkKeyPayload(params))
    if (!driftmarkKey) throw new Error('No secret storage configured to persist Driftmark key.')
    driftmarkKey.save(key)
    swarm?.useDriftmarkKey()
    return { ok: true }
  },
  localModelClearDriftmarkKey({ driftmarkKey, swarm }) {
    driftmarkKey?.clear()
    swarm?.useDriftmarkKey()
    return { ok: true }
  },
})
