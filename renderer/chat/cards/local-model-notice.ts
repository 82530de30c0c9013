/*
 * Decides which single status banner the chat shows for a model that runs on this machine, or that
 * none is due. `localModelNotice` gathers the state into one `Situation` and hands it to builders
 * that each return a finished notice, or null to let another speak. Trouble with the server or the
 * GPU's memory outranks a transfer, and a missing file comes last. Buttons and menu items carry
 * `AppMsg` values as data, so building a notice starts nothing by itself.
 */
import {
  type LocalModelHardwareView,
  type LocalModelSnapshot,
  MODEL_SERVER_MISSING,
  modelFaults,
} from '#shared/contracts/local-model.ts'
import { isAgentTavikModelId, isQwen4ModelId, isZuzuravModelId } from '#shared/models/model-ids.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { isModelElsewhere, localVariantInQuestion, otherModel, ownServerOf } from '../../app/model/local-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { chosenName } from '../../app/model/model-rows.ts'
import { formatBytesPerSec, formatEtaSeconds, localEngineLabel } from '../../base/format.ts'
import { failureOf } from '../transcript/message-error.tsx'
import { cleanProgressText } from '../transcript/progress-label.ts'
import { amountOf, wholePercent } from './local-model-progress.tsx'
import {
  canFetchModels,
  hasStandIn,
  isOwnModel,
  runsAnyModel,
  variantSize,
  wayOfModelFile,
} from './local-model-setup.ts'
import type { MessageItem } from './message-menu.tsx'
import { alertRing, type StatusNotice } from './status-banner.tsx'

/** What a model on this machine does or lacks before it can answer. `setupShown`: the setup card tells of its file. */
export function localModelNotice(model: AppModel, setupShown: boolean): StatusNotice | null {
  const { authState, localModel: snapshot, selectedModel } = model
  const localOnly = authState === 'local_only'
  // An Agent Tavik id passes `isOwnModel` too, but it gets a notice only in `local_only`; in any
  // other auth state the result is null.
  if (!snapshot || !isOwnModel(selectedModel) || (isAgentTavikModelId(selectedModel) && !localOnly)) return null
  // `ways` holds one or two entries: the login only in `local_only`, then the local models
  // settings.
  const situation: Situation = {
    snapshot,
    selectedModel,
    name: chosenName(model),
    busy: model.localModelActionBusy,
    canRetryReply: failureOf(model.messages.at(-1)) !== '',
    ways: [
      ...(localOnly ? [{ label: 'Log in for Cloud', message: AppMsg.RequestedSignInFromLocalOnly() }] : []),
      localModelsItem,
    ],
  }
  // Worked out before the checks below because two of the returns need it.
  const transfer = transferNotice(situation, setupShown)
  // For a model that runs elsewhere, this machine's server, memory and files don't matter, so only
  // a transfer is worth telling.
  if (isModelElsewhere(snapshot, selectedModel)) return transfer
  // The memory is looked at only when the server has nothing to tell, so a starting or failed
  // server hides the memory notice.
  const server = serverNotice(situation) ?? memoryNotice(situation)
  if (!server && transfer) return transfer
  const isMissed = !setupShown && !hasStandIn(model)
  const notice = server ?? (isMissed ? missingNotice(situation) : null)
  // What was tried last, perhaps by the notice's own button, was refused.
  const refusal = notice?.ring.state !== 'working' && model.localModelError
  // A refusal replaces only the detail; ring, title and buttons stay. `notice` is tested again
  // because without one the ring's state is undefined, which also counts as not working.
  return notice && refusal ? { ...notice, detail: refusal } : notice
}

interface Situation {
  readonly snapshot: LocalModelSnapshot
  readonly selectedModel: string
  /** Of what answers in its place. */
  readonly name: string
  readonly busy: boolean
  /** The last reply failed and offers to try again, which starts the server too. */
  readonly canRetryReply: boolean
  /** Other ways to an answer. */
  readonly ways: readonly MessageItem[]
}

/**
 * Both items are built once when the module loads and shared by several notices, so they must not
 * be changed in place.
 */
const localModelsItem: MessageItem = { label: 'Local models', message: AppMsg.RequestedOpenLocalModelsSettings() }
const recheckItem: MessageItem = { label: 'Re-check GPU', message: AppMsg.LocalModelClickedReprobeHardware() }

/** It starts, or couldn't. */
function serverNotice({ snapshot, selectedModel, name, busy, canRetryReply, ways }: Situation): StatusNotice | null {
  const { hardware, qwen4 } = snapshot
  const needsQwen4 = isAgentTavikModelId(selectedModel) || isQwen4ModelId(selectedModel)
  // Agent Tavik and Qwen4 ids look at the server under `qwen4`, all others at the snapshot's own.
  // Without `qwen4` in the snapshot the server is undefined and the result is null.
  const server = needsQwen4 ? qwen4?.server : snapshot.server
  if (server?.state === 'starting') {
    const engine = localEngineLabel(server.engine, hardware.backend)
    // Only the Qwen4 server's phase and detail are read; for the other server both fall back to
    // the general words below.
    const phase = cleanProgressText((needsQwen4 && qwen4?.server.startupPhase) || '')
    const detail = cleanProgressText((needsQwen4 && qwen4?.server.startupDetail) || '')
    // A known phase takes the title and moves the model's name into the detail. Without one the
    // title is "Starting" and the name.
    return {
      testId: 'app-local-warmup-banner',
      ring: { state: 'working' },
      title: phase || `Starting ${name}`,
      detail: detail || (phase ? `${name} · ${engine}` : `Loading local weights on ${engine}`),
    }
  }
  // A failure without a text gives null, which leaves the turn to the memory notice.
  if (server?.state !== 'failed' || !server.error) return null
  const { error } = server
  // The `s` flag lets `.*` run across line breaks, so "GPU" on one line and "memory" on a later
  // one still match.
  const lacksMemory = /VRAM|GPU.*memory|out of memory/is.test(error)
  // Comparing only the beginning lets an error carry more text after a known fault.
  const wantsOtherModel = Object.values(modelFaults).some((fault) => error.startsWith(fault))
  const bring = canFetchModels(snapshot) && importModel(busy)
  // The failed reply has a button for it.
  const retry = !canRetryReply && {
    label: 'Retry',
    testId: 'app-local-error-retry-btn',
    message: AppMsg.LocalModelClickedServerStart(),
    disabled: busy,
  }
  // Import leads when the error blames the model file, otherwise retry. If the failed reply
  // already offers a retry and the file isn't to blame, there is no button and import moves to the
  // menu.
  const action = (wantsOtherModel && bring) || retry || undefined
  // Compares by identity, so the step that became the button isn't repeated in the menu; steps
  // that are `false` drop out as well.
  const others = [retry, bring].flatMap((step) => (step && step !== action ? step : []))
  // The missing server must match exactly and is tested before the memory wording. Any other error
  // is titled as a failed load, with its full text as detail.
  return {
    testId: 'app-local-model-error-banner',
    ring: alertRing,
    title: error === MODEL_SERVER_MISSING ? 'Model server missing' : lacksMemory ? LOW_MEMORY : 'Weights load failed',
    detail: error,
    action,
    more: { testId: 'app-local-error-more', items: [...others, recheckItem, ...ways], disabled: busy },
  }
}

const importModel = (busy: boolean) => ({
  label: 'Import model',
  testId: 'app-local-composer-import-btn',
  message: AppMsg.LocalModelClickedImportGguf(),
  disabled: busy,
})

const LOW_MEMORY = 'Low free GPU memory'

/** Another program holds the memory that it needs. */
function memoryNotice({ snapshot, selectedModel, busy, ways }: Situation): StatusNotice | null {
  const { hardware } = snapshot
  // One of the three signs is enough. `devices` may be absent, and `=== true` turns the undefined
  // from that into false.
  const isOccupied =
    hardware.verdict === 'LM_HW_VRAM_CONTENTION' ||
    hardware.temporarilyBlocked === true ||
    hardware.devices?.some(({ contentionWarning }) => contentionWarning) === true
  const isReady = localVariantInQuestion(snapshot, selectedModel).server === 'ready'
  // Another model may not need it, or run elsewhere.
  const isOther = !isZuzuravModelId(selectedModel) && otherModel(snapshot) !== null
  // Before the probe nothing is claimed about the memory, and a server that is ready answers
  // despite the shortage.
  if (!hardware.probed || !isOccupied || isReady || isOther) return null
  return {
    testId: 'app-local-vram-contention-banner',
    ring: alertRing,
    title: LOW_MEMORY,
    detail: gpuMemoryHint(hardware),
    action: {
      label: 'Re-check GPU',
      testId: 'app-local-vram-reprobe-btn',
      message: AppMsg.LocalModelClickedReprobeHardware(),
      disabled: busy,
    },
    more: { testId: 'app-local-vram-more', items: ways, disabled: busy },
  }
}

/** Less is not worth a word. */
const NOTABLE_MB = 512

/** How much of the GPU's memory is free, and what to do about it. */
export function gpuMemoryHint({ devices = [], ...hardware }: LocalModelHardwareView): string {
  // The device with a warning is the one to talk about; otherwise the first stands for all.
  const device = devices.find(({ contentionWarning }) => contentionWarning) ?? devices[0]
  // `??` keeps a reported 0, so a full device isn't replaced by the general figure.
  const freeMB = device?.vramFreeMB ?? hardware.gpuVramFreeMB ?? 0
  const usedMB = device?.vramUsedByOthersMB ?? 0
  // Zero also stands for an unknown amount here, so no number is printed and the reason speaks
  // instead.
  if (freeMB <= 0) return hardware.reason || 'Low free GPU memory. Close GPU apps and retry.'
  const gigabytes = (megabytes: number) => `${(megabytes / 1024).toFixed(1)} GB`
  const others = usedMB > NOTABLE_MB ? ` (~${gigabytes(usedMB)} used by another app)` : ''
  const name = device?.name || hardware.deviceName || 'GPU'
  // With 2048 MB free, 6144 MB used by others and no name known: "GPU has 2.0 GB free (~6.0 GB
  // used by another app). Close GPU apps and retry." At 512 MB or less the part in brackets is
  // left out.
  return `${name} has ${gigabytes(freeMB)} free${others}. Close GPU apps and retry.`
}

/** Files that add to a model. The setup card doesn't tell of them. */
const companions: Readonly<Record<string, string>> = {
  'duzeze-mtp': 'Fast Decode (DUzeze)',
  'qwen4-mtp-q4km': 'Qwen4 Turbo Decode (MTP)',
  'qwen4-mmproj-bf16': 'Qwen4 Vision Encoder',
}

function transferNotice(
  { snapshot, selectedModel, name: chosen }: Situation,
  setupShown: boolean,
): StatusNotice | null {
  const { download, variants } = snapshot
  const id = download.variantId ?? ''
  // Undefined for an ordinary model, despite the record's type; the checks below rely on that to
  // tell the two apart.
  const companion = companions[id]
  if (download.phase === 'idle' || (setupShown && !companion)) return null
  const name = companion ?? variants.find((variant) => variant.id === id)?.name ?? chosen
  const common = {
    testId: 'app-local-download-banner',
    more: { testId: 'app-local-composer-more', items: [localModelsItem] },
  }
  // Verification counts on its own scale, so the percentage starts over once the bytes are here.
  const percent = `${wholePercent(download.phase === 'verifying' ? download.verifyPct : download.pct)}%`
  switch (download.phase) {
    case 'downloading': {
      const eta = formatEtaSeconds(download.etaSeconds)
      // A companion can only be cancelled here, by its id, while a model's own download can be
      // paused.
      return {
        ...common,
        ring: { state: 'working' },
        title: `${name} ${percent}`,
        detail: formatBytesPerSec(download.bytesPerSec) + (eta && ` · ${eta} left`),
        action: companion
          ? {
              label: 'Cancel',
              testId: 'app-local-composer-cancel-btn',
              message: AppMsg.LocalModelClickedCancel({ variantId: id }),
            }
          : { label: 'Pause', testId: 'app-local-composer-pause-btn', message: AppMsg.LocalModelClickedPause() },
      }
    }
    case 'verifying':
      return { ...common, ring: { state: 'working' }, title: `Verifying ${percent}`, detail: `Verifying ${name}` }
    case 'paused': {
      // Without an id in the download, the variant of the selected model is the one to resume.
      const variantId = id || localVariantInQuestion(snapshot, selectedModel).variant?.id
      return {
        ...common,
        ring: { state: 'idle' },
        title: `Paused ${percent}`,
        detail: `${name} · ${amountOf(download.downloadedBytes, download.totalBytes)}`,
        action: {
          label: 'Resume',
          testId: 'app-local-composer-resume-btn',
          message: AppMsg.LocalModelClickedResume({ variantId }),
        },
      }
    }
  }
}

/** Its file isn't here. A server that is ready needs none of ours. */
function missingNotice({ snapshot, selectedModel, busy, canRetryReply, ways }: Situation): StatusNotice | null {
  const { variant, installed, server, supported } = localVariantInQuestion(snapshot, selectedModel)
  if (!variant || installed || server === 'ready') return null
  const common = { testId: 'app-local-download-banner', more: { testId: 'app-local-composer-more', items: ways } }
  const toSettings = {
    label: 'Local models',
    testId: 'app-local-composer-settings-btn',
    message: AppMsg.RequestedOpenLocalModelsSettings(),
    quiet: true,
  }
  // Asked before the hardware probe, because a silent server at the person's own address can be
  // reported whatever the GPU is.
  const ownServer = ownServerOf(snapshot, variant)
  if (ownServer) {
    return {
      ...common,
      ring: alertRing,
      title: 'No model server',
      detail: `Nothing answers at ${ownServer}`,
      action: {
        label: 'Check again',
        testId: 'app-local-server-look-btn',
        message: AppMsg.LocalModelClickedReprobeHardware(),
        quiet: true,
        disabled: busy,
      },
    }
  }
  if (!snapshot.hardware.probed) return null
  // A server that runs any model needs just some file, unless this very variant can be downloaded
  // for this hardware; then the download at the end is offered. A custom variant therefore gets
  // "Import model" where models can be fetched.
  if (runsAnyModel(snapshot, variant) && !(canFetchModels(snapshot) && supported && !variant.isCustom)) {
    // The failed reply has said it.
    const detail = canRetryReply ? undefined : wayOfModelFile(snapshot)
    const action = canFetchModels(snapshot) ? importModel(busy) : toSettings
    return { ...common, ring: { state: 'idle' }, title: 'No local model', detail, action }
  }
  if (!supported) {
    const detail = variant.hardwareReason || 'Requires Apple Silicon (12+ GB) or NVIDIA GPU (8+ GB).'
    return { ...common, ring: alertRing, title: 'No local hardware', detail, action: toSettings }
  }
  // An unknown size is an empty text, and the filter keeps it from leaving a dangling separator.
  const title = [variant.name, variantSize(variant)].filter(Boolean).join(' · ')
  if (!canFetchModels(snapshot)) {
    const detail = `Put its file into ${snapshot.modelsRootDir}/${variant.id}`
    return { ...common, ring: { state: 'idle' }, title, detail, action: toSettings }
  }
  // Has no detail of its own; if the last attempt was refused, `localModelNotice` fills in the
  // reason.
  return {
    ...common,
    ring: { state: 'idle' },
    title,
    action: {
      label: 'Download',
      testId: 'app-local-composer-download-btn',
      message: AppMsg.LocalModelClickedDownload({ variantId: variant.id }),
      disabled: busy,
    },
  }
}
