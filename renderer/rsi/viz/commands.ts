import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import type { Qwen4ViewerSettings } from '#shared/contracts/qwen4-telemetry.ts'
import { type JsonRecord, trimmedTextOf } from '#shared/json/fields.ts'
import { buildSurgeryAdapterManifest, type SurgeryArm } from '#shared/surgery/arms.ts'
import type { SurgeryCommissionedJob, SurgeryCommissionInput } from '#shared/surgery/commission.ts'
import type { SurgeryModelFamily } from '#shared/surgery/families.ts'
import type { SurgeryStudioSnapshot } from '#shared/surgery/snapshot.ts'
import type { VizPane } from '../../app/model/app-model.ts'
import { askHost, type CallFields } from '../../host-bridge/ask-host.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'

/** What the panes that show models from inside ask of the desktop program. */

/** How the person last looked at Qwen4 is how it is shown the next time. */
export const SaveQwen4VizPrefs = command<Partial<Qwen4ViewerSettings>>(
  'vantrel/SaveQwen4VizPrefs',
  (settings) => Effect.asVoid(askHost('qwen4InferenceSetPrefs', settings)),
  { mode: 'queue' },
)

/** Gives a pane a window of its own. All pages hear of it once that stands. */
export const PopOutViz = command<{ pane: VizPane }>('vantrel/PopOutViz', ({ pane }) => {
  const said = { poppedOut: true }
  return Effect.asVoid(
    pane === 'surgery_studio' ? askHost('surgeryStudioSetPopout', said) : askHost('qwen4InferenceSetPopout', said),
  )
})

/** Null when the host can't tell what this computer has. */
export const FetchSurgeryStudioSnapshot = command<CallFields<'surgeryStudioGetSnapshot'>, SurgeryStudioSnapshot | null>(
  'vantrel/FetchSurgeryStudioSnapshot',
  (said) => Effect.map(askHost('surgeryStudioGetSnapshot', said), ({ ok, snapshot }) => (ok && snapshot) || null),
  { mode: 'switch' },
)

/** How something went, in words for the person. */
export interface Outcome {
  readonly ok: boolean
  readonly note: string
}

export interface HotSwap {
  readonly arm: SurgeryArm
  readonly modelFamily: SurgeryModelFamily
  readonly baseModelSha256: string
}

/** Lets the local server answer with the adapter of an arm, or without any. The host decides whether it may. */
export const HotSwapSurgeryArm = command<HotSwap, Outcome>(
  'vantrel/HotSwapSurgeryArm',
  ({ arm, modelFamily, baseModelSha256 }) => {
    if (!hasDesktopBridge()) {
      return refused('Live --lora hot-swap requires Vantrel Desktop with local Quorlix serving.')
    }
    if (arm.armId === 'arm1_base') {
      const unloaded = 'Reverted local serve to untouched Stock Base (0 LoRA overhead).'
      return Effect.map(askHost('localModelSetSurgicalLora', { spec: null }), (reply) =>
        outcomeOf(reply, unloaded, 'Failed to unload active LoRA.'),
      )
    }
    const adapterPath = arm.adapterPath?.trim()
    if (!adapterPath) return refused('Adapter weights not yet downloaded locally for this arm.')
    const manifest = buildSurgeryAdapterManifest(arm, baseModelSha256, modelFamily)
    const request = { spec: { adapterPath, manifest, baseModelSha256 }, ensureRunning: false, fallbackRestart: true }
    const loaded = `Hot-loaded ${arm.shortLabel} via fail-closed POST /v1/lora.`
    return Effect.map(askHost('localModelSetSurgicalLora', request), (reply) =>
      outcomeOf(reply, loaded, 'Fail-closed admission refused adapter.'),
    )
  },
  { mode: 'queue' },
)

/** Writes down that an adapter is wanted. Without a stored run there is no `job`. */
export const CommissionSurgeryJob = command<
  SurgeryCommissionInput,
  Outcome & { readonly job: SurgeryCommissionedJob | null }
>(
  'vantrel/CommissionSurgeryJob',
  (input) =>
    Effect.map(askHost('surgeryStudioCommissionJob', input), (reply) => {
      const job = (reply.ok && reply.job) || null
      const stored = job ? `Written down: ${job.jobId} ($${(job.usdCapCents / 100).toFixed(2)} cap).` : ''
      return { ...outcomeOf({ ...reply, ok: job !== null }, stored, 'The run could not be written down.'), job }
    }),
  { mode: 'queue' },
)

const refused = (note: string) => Effect.succeed<Outcome>({ ok: false, note })

const outcomeOf = ({ ok, error }: JsonRecord, done: string, failure: string): Outcome => ({
  ok: ok === true,
  note: ok === true ? done : (trimmedTextOf(error) ?? failure),
})
