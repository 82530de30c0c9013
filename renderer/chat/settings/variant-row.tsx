/*
 * Draws one variant of a local model as a selectable row with at most one main button, a menu of
 * further actions and, during a transfer, its progress. Everything is derived anew from the
 * snapshot and the variant; the row keeps no state and reports presses through `onMessage`.
 * `nextStep` picks the button, `factsOf` the line below the name and `ringOf` the mark beside it.
 * `isCutOff` links them: a partial file changes the button, the menu and the text alike.
 */
import type { LocalModelSnapshot, LocalModelVariantView } from '#shared/contracts/local-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { formatBytes } from '../../base/format.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { LocalModelProgress, transferOf } from '../cards/local-model-progress.tsx'
import { canFetchModels, variantSize } from '../cards/local-model-setup.ts'
import { messageMenu } from '../cards/message-menu.tsx'

export interface VariantRowProps {
  /**
   * Needed besides the variant because transfers, sharing and the reason that concerns the device
   * are kept there.
   */
  readonly snapshot: LocalModelSnapshot
  readonly variant: LocalModelVariantView
  /** The one that answers. */
  readonly active: boolean
  /**
   * Blocks the button and the menu, but not the choice of the row, which depends on the hardware
   * alone.
   */
  readonly busy: boolean
  readonly onMessage: (message: AppMsg) => void
}

/** One file of a model: whether it is here, and all that can be done with it. */
export const VariantRow = ({ snapshot, variant, active, busy, onMessage }: VariantRowProps) => {
  const { filePath, id, name, installed } = variant
  // Missing when nothing is being fetched for this variant; a partial file from earlier is then
  // recognised by `isCutOff`.
  const transfer = transferOf(snapshot, variant)
  const isManaged = canFetchModels(snapshot)
  // Where models cannot be fetched, neither the button nor the menu is drawn, and the row serves
  // for choosing. Otherwise a transfer or a partial file reduces the menu to cancelling, since
  // checking, trying, sharing and deleting are offered for a file that is complete.
  const step = isManaged ? nextStep(variant, transfer?.phase) : null
  return (
    // biome-ignore lint/a11y/useSemanticElements: as the list around it
    <div class="vx-variant" role="listitem">
      <Row
        isInItem
        size="settings"
        title={name}
        subtitle={factsOf(variant, snapshot.hardware.reason)}
        subtitleTone={variant.error ? 'alert' : undefined}
        ring={ringOf(variant, active)}
        selected={active}
        disabled={!variant.supportedOnHardware}
        onSelect={active ? undefined : () => onMessage(AppMsg.LocalModelSelectedVariant({ variantId: id }))}
        control={
          <>
            {step && (
              <Button
                color="secondary"
                variant="outline"
                size="sm"
                disabled={busy || !variant.supportedOnHardware}
                testId={`app-local-model-${step.label.toLowerCase()}-${id}`}
                attrs={{ 'aria-label': `${step.label} ${name}` }}
                onClick={() => onMessage(step.message)}
              >
                {step.label}
              </Button>
            )}
            {isManaged &&
              (installed || transfer || isCutOff(variant)) &&
              messageMenu({
                label: `More for ${name}`,
                testId: `app-local-model-more-${id}`,
                disabled: busy,
                items:
                  transfer || isCutOff(variant)
                    ? [{ label: 'Cancel download', message: AppMsg.LocalModelClickedCancel({ variantId: id }) }]
                    : [
                        ...(variant.isCustom
                          ? [{ label: 'Replace', message: AppMsg.LocalModelClickedImportGguf() }]
                          : []),
                        { label: 'Check the file', message: AppMsg.LocalModelClickedVerify({ variantId: id }) },
                        { label: 'Try it out', message: AppMsg.LocalModelClickedQualify({ variantId: id }) },
                        ...(filePath && isUnshared(snapshot, filePath)
                          ? [{ label: 'Share', message: AppMsg.LocalModelClickedShare({ filePath }) }]
                          : []),
                        {
                          label: 'Delete',
                          danger: true,
                          separatorBefore: true,
                          message: AppMsg.LocalModelClickedDelete({ variantId: id }),
                        },
                      ],
                onMessage,
              })}
          </>
        }
      />
      {transfer && <LocalModelProgress transfer={transfer} idPrefix={`app-local-model-${id}`} />}
    </div>
  )
}

/**
 * The paths must be exactly equal. The comparison with `true` turns a missing list into false, so
 * Share is not offered while nothing is known about sharing.
 */
const isUnshared = ({ swarmSeeding }: LocalModelSnapshot, file: string) =>
  swarmSeeding?.torrents?.some(({ filePath, state }) => state === 'unshared' && filePath === file) === true

/** A failure or the end of the program has cut it off. */
const isCutOff = ({ downloadedBytes, state }: LocalModelVariantView) =>
  downloadedBytes > 0 && (state === 'not_installed' || state === 'error')

/**
 * The order of the tests decides. A running phase comes before what the file says, as a download
 * in progress also has bytes on disk. With 500 bytes here, state `not_installed` and no phase, the
 * result is Resume; the same for a custom file gives Import.
 */
function nextStep(variant: LocalModelVariantView, phase: string | undefined) {
  const { id: variantId, installed, isCustom } = variant
  // Pausing names no variant, unlike resuming.
  if (phase === 'downloading') return { label: 'Pause', message: AppMsg.LocalModelClickedPause() }
  // A custom file that was cut off cannot be resumed from here and falls through to Import.
  if (phase === 'paused' || (isCutOff(variant) && !isCustom)) {
    return { label: 'Resume', message: AppMsg.LocalModelClickedResume({ variantId }) }
  }
  // During verification there is nothing to press, and an installed file has its actions in the
  // menu.
  if (phase === 'verifying' || installed) return null
  // The file decides which model it becomes.
  return isCustom
    ? { label: 'Import', message: AppMsg.LocalModelClickedImportGguf() }
    : { label: 'Download', message: AppMsg.LocalModelClickedDownload({ variantId }) }
}

/** A reason that holds for the whole device stands above the list already. */
function factsOf(variant: LocalModelVariantView, deviceReason: string): string {
  const { error, hardwareReason, installed, measuredTokPerSec, name, supportedOnHardware } = variant
  // A failure displaces all other facts, and the row colours the line as an alert by the same
  // field.
  if (error) return error
  // The name already stands above, so for a variant named `X` the reason `X requires 32 GB` is
  // shortened to `Requires 32 GB`. A reason with other wording is shown unchanged.
  if (!supportedOnHardware && hardwareReason && hardwareReason !== deviceReason)
    return hardwareReason.replace(`${name} requires`, 'Requires')
  // A speed of 41.6 is shown as `42 tok/s`. One that is missing or zero gives nothing, and the
  // filter below removes it together with its separator.
  const speed = measuredTokPerSec ? `${Math.round(measuredTokPerSec)} tok/s` : ''
  // False when no part of the file is here. The bytes are mentioned for a file that was cut off,
  // not for one still being fetched in another state.
  const there = installed ? 'On this machine' : isCutOff(variant) && `${formatBytes(variant.downloadedBytes)} here`
  return [variantSize(variant), there, speed].filter(Boolean).join(' · ')
}

function ringOf({ error, installed }: LocalModelVariantView, active: boolean): StatusRingProps {
  // Comes first so that a failure shows even on the variant that is active.
  if (error) return { state: 'semantic', tone: 'alert' }
  // Being chosen is not enough for the active ring: a variant that is not installed stays idle and
  // unsettled.
  return active && installed ? { state: 'active', activeForm: 'ring' } : { state: 'idle', settled: installed }
}
