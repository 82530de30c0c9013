import { stat } from 'node:fs/promises'
import path from 'node:path'
import type { SurgeryStudioCalls } from '#shared/ipc/calls/local-models.ts'
import type { IdeEvent } from '#shared/ipc/events.ts'
import { booleanOf, type JsonRecord, numberOf, trimmedTextOf } from '#shared/json/fields.ts'
import { boundedIpoProfile } from '#shared/surgery/admission.ts'
import { boundedIpoAdapterId, corvaneAdapterId, type SurgeryArmId, surgeryArmIds } from '#shared/surgery/arms.ts'
import { buildSurgeryCommissionSpec, type SurgeryCommissionedJob } from '#shared/surgery/commission.ts'
import { type SurgeryModelFamily, surgeryFamilyOf } from '#shared/surgery/families.ts'
import { referencePins } from '#shared/surgery/reference-pins.ts'
import { buildReferenceSurgerySnapshot, type SurgeryStudioSnapshot } from '#shared/surgery/snapshot.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { runInThread } from '../../base/thread.ts'
import type { Feature } from '../../host/feature.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { createDesktopWindow } from '../../host/windows/desktop-window.ts'
import type { AdapterFileInspection } from '../../models/surgery/adapter-file.ts'
import { CommissionedJobs } from '../../models/surgery/commissioned-jobs.ts'
import { Popout, popoutWindows } from '../hud/popout.ts'
import type { Qwen4LocalSupervisor } from './supervisor.ts'

export interface SurgeryStudioOptions {
  readonly homeDir: string
  readonly qwen4: Pick<Qwen4LocalSupervisor, 'getServerSnapshot'>
}

export interface SurgeryStudioHost {
  readonly windowBus: { pushIdeEventToWeb(event: IdeEvent): void }
}

const inspecting = runInThread<typeof import('../../models/surgery/adapter-file.ts')>(
  new URL('../../models/surgery/adapter-file.ts', import.meta.url),
)

/** Shows how an adapter changes a model, layer by layer. */
export function surgeryStudio(options: SurgeryStudioOptions, current: () => SurgeryStudioHost): Feature {
  const popout = new Popout({
    open: () => createDesktopWindow({ kind: 'popout', ...popoutWindows.surgeryStudio }),
    onChange: (poppedOut) => current().windowBus.pushIdeEventToWeb({ kind: 'surgery_studio_popout', poppedOut }),
  })
  const studio = { ...options, popout, jobs: new CommissionedJobs(options.homeDir) }
  return { invokes: surgeryStudioInvokes(() => studio) }
}

export interface Studio extends SurgeryStudioOptions {
  readonly popout: Pick<Popout, 'isOpen' | 'setPoppedOut'>
  readonly jobs: CommissionedJobs
}

export const surgeryStudioInvokes = invokeFamily<SurgeryStudioCalls, Studio>({
  async surgeryStudioGetSnapshot(studio, { modelFamily, protectEditedPreview, selectedArmId }) {
    const snapshot = await buildSnapshot(studio, {
      modelFamily: surgeryFamilyOf(modelFamily),
      selectedArmId: surgeryArmIds.find((id) => id === selectedArmId),
      protectEditedPreview: booleanOf(protectEditedPreview) ?? true,
    })
    return { poppedOut: studio.popout.isOpen(), snapshot }
  },

  async surgeryStudioInspectAdapter(_, said) {
    const adapterPath = trimmedTextOf(said.adapterPath)
    if (!adapterPath) throw new Error('adapterPath is required.')
    return {
      adapterPath,
      ...(await inspecting('hashAdapterFile', [adapterPath, surgeryFamilyOf(said.modelFamily)])),
    }
  },

  async surgeryStudioCommissionJob({ jobs }, said) {
    const input = readCommission(said)
    const createdAtMs = Date.now()
    const spec = buildSurgeryCommissionSpec(input, createdAtMs)
    const job: SurgeryCommissionedJob = {
      jobId: spec.job_id,
      modelFamily: input.modelFamily,
      objectiveProfile: input.objectiveProfile,
      usdCapCents: input.usdCapCents,
      varKeep: spec.var_keep,
      maxRank: spec.max_rank,
      maxKlNats: spec.max_kl_nats,
      status: 'queued',
      createdAtMs,
    }
    return { job, spec, recentCommissionedJobs: await jobs.add(job) }
  },

  surgeryStudioSetPopout: ({ popout }, { poppedOut }) => ({ poppedOut: popout.setPoppedOut(poppedOut === true) }),
})

function readCommission(said: JsonRecord) {
  const baseModelSha256 = trimmedTextOf(said.baseModelSha256)
  return {
    modelFamily: surgeryFamilyOf(said.modelFamily),
    objectiveProfile: trimmedTextOf(said.objectiveProfile) || boundedIpoProfile,
    baseModelSha256: baseModelSha256?.length === 64 ? baseModelSha256 : referencePins.baseModel,
    varKeep: numberOf(said.varKeep) ?? 0.85,
    maxRank: numberOf(said.maxRank) ?? 32,
    maxKlNats: numberOf(said.maxKlNats) ?? 0.05,
    usdCapCents: Math.max(0, Math.round(numberOf(said.usdCapCents) ?? 1500)),
  }
}

interface SnapshotChoices {
  readonly modelFamily: SurgeryModelFamily
  readonly selectedArmId: SurgeryArmId | undefined
  readonly protectEditedPreview: boolean
}

/** The recorded figures, with what this computer has in their place. */
async function buildSnapshot(
  { homeDir, jobs, qwen4 }: Studio,
  choices: SnapshotChoices,
): Promise<SurgeryStudioSnapshot> {
  const { modelFamily } = choices
  const { activeLoraPath = null, activeSurgicalScorecard = null } = qwen4.getServerSnapshot()
  const reference = buildReferenceSurgerySnapshot({
    ...choices,
    activeLoraPath,
    activeScorecard: activeSurgicalScorecard,
  })
  const find = (folder: string) => (modelFamily === 'qwen4' ? findAdapter(homeDir, folder) : null)
  const [corvane, quorlix, recentCommissionedJobs] = await Promise.all([
    find('corvane-lora'),
    activeLoraPath ?? find('quorlix-surgical-lora'),
    jobs.list(),
  ])
  const files: Readonly<Record<SurgeryArmId, string | null>> = {
    arm1_base: null,
    arm2_corvane: corvane,
    arm3_quorlix: quorlix,
  }
  const installed = { [corvaneAdapterId]: corvane, [boundedIpoAdapterId(modelFamily)]: quorlix }
  const measured = await measure(files[reference.selectedArmId], modelFamily)
  return {
    ...reference,
    source: 'desktop_ipc',
    ...(measured && {
      source: 'live_runtime',
      layers: measured.layers,
      editedTensorCount: measured.pairCount,
      frozenTensorCount: Math.max(0, reference.totalTensors - measured.pairCount),
      hasMoeOrGateEdits: measured.hasMoeOrGateEdits,
    }),
    arms: reference.arms.map((arm) => {
      const adapterPath = files[arm.armId]
      if (!adapterPath) return arm
      return { ...arm, adapterPath, ...(arm.armId === 'arm2_corvane' && { sourceTag: 'on_disk' }) }
    }),
    marketplace: reference.marketplace.map((entry) => ({
      ...entry,
      installedLocalPath: installed[entry.adapterId] ?? entry.installedLocalPath,
    })),
    recentCommissionedJobs,
  }
}

async function findAdapter(homeDir: string, folder: string): Promise<string | null> {
  const file = path.join(homeDir, '.vantrel', 'models', 'qwen4-35b-a3b', folder, 'adapter_model.safetensors')
  const found = await stat(file).catch(() => null) // hardly anybody has one
  return found?.isFile() ? file : null
}

/** Null when there is nothing to measure: then the map that goes with the recorded figures stays. */
async function measure(file: string | null, family: SurgeryModelFamily): Promise<AdapterFileInspection | null> {
  if (!file?.endsWith('.safetensors')) return null
  return inspecting('hashAdapterFile', [file, family]).catch((error) => {
    logNonFatalError('desktop/surgery-studio', error, file)
    return null
  })
}
