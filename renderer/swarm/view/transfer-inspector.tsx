/*
 * Draws the panel for one transfer: its name and state, a sentence on what it is doing, a few
 * figures, its actions and the folded details. The actions come as one list and are split, so that
 * pausing or resuming gets a button of its own and the rest go into the menu. Both ways end in
 * `onPick`, and the panel changes nothing itself. What is open and what is busy is told to it by
 * props.
 */
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { SwarmSeedingStatus, SwarmTransfer } from '#shared/contracts/swarm.ts'
import { countOf, formatBytes, formatBytesPerSec } from '../../base/format.ts'
import { DropdownMenu } from '../../ui/controls/dropdown-menu.tsx'
import { Advanced } from '../../ui/controls/rows/advanced.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { swarmTransferActions, type TransferAction } from '../transfer-actions.ts'
import { swarmTransferStateLabel } from '../transfer-ring.ts'
import { swarmDisplayLabel, swarmProgressRatio } from '../transfer-texts.ts'
import { TransferDetails } from './transfer-details.tsx'
import './transfer-inspector.css'

interface TransferInspectorProps {
  readonly transfer: SwarmTransfer
  readonly status: SwarmSeedingStatus
  readonly models: LocalModelSnapshot | null
  /**
   * Only the large button shows this; the menu doesn't look at it.
   */
  readonly busy: boolean
  readonly detailsOpen: boolean
  readonly onDetails: (open: boolean) => void
  readonly onPick: (action: TransferAction) => void
  /** Of a file that belongs to it. */
  readonly onReveal: (filePath: string) => void
  /**
   * Called by the button with the cross. The panel doesn't hide itself, so the parent has to stop
   * rendering it.
   */
  readonly onClose: () => void
}

/** What there is to know of one file, and what can be done with it. */
export const TransferInspector = (props: TransferInspectorProps) => {
  const { transfer, status, models, busy, onPick } = props
  const { connectedPeers, downloadBytesPerSec, state, totalBytes, uploadBytesPerSec } = transfer
  const name = swarmDisplayLabel(transfer)
  const actions = swarmTransferActions(transfer, models)
  // Undefined when neither is offered. Then the large button is missing and the menu holds the
  // full list. The menu leaves this action out by comparing objects, which works because both come
  // from the same array.
  const main = actions.find(({ value }) => value === 'pause' || value === 'resume')
  // The third figure is the download speed while the state is "downloading" or bytes still arrive,
  // and the upload speed otherwise: a paused transfer with 0 bytes per second coming in shows
  // "Upload". "Verified" is rounded to whole percents, so a ratio of 0.456 reads 46%. The hint
  // about importing depends on the path as well as the state: a `.gguf` file somewhere below a
  // folder named `swarm`, with either kind of slash and in any case of letters.
  return (
    <aside class="vx-swarm-inspector" aria-label={name} data-testid="swarm-detail-inspector">
      <header>
        <StatusRing {...swarmTransferStateLabel(state)} />
        <h2>{name}</h2>
        <DropdownMenu
          triggerLabel={`More for ${name}`}
          triggerVariant="ghost"
          iconOnly
          align="end"
          items={actions.filter((action) => action !== main)}
          testId="swarm-inspector-more"
          onPicked={({ value }) => {
            // Looking the value up gives it the type `TransferAction`. A value that isn't in the
            // list does nothing.
            const action = actions.find((item) => item.value === value)
            if (action) onPick(action.value)
          }}
        />
        <Button
          color="secondary"
          variant="ghost"
          size="sm"
          uniform
          testId="swarm-inspector-close"
          attrs={{ 'aria-label': 'Close' }}
          onClick={props.onClose}
        >
          <Icon name="x" />
        </Button>
      </header>
      <p>
        {summaryOf(transfer)}
        {isWaitingForImport(transfer) && ' To chat with this model, import it in the settings.'}
      </p>
      {/* Of a download that has failed at once nothing is known. */}
      {(state !== 'error' || totalBytes > 0) && (
        <dl>
          <Fact name="Size" value={totalBytes > 0 ? formatBytes(totalBytes) : 'Not known yet'} />
          <Fact name="Verified" value={`${Math.round(swarmProgressRatio(transfer) * 100)}%`} />
          {state === 'downloading' || downloadBytesPerSec > 0 ? (
            <Fact name="Download" value={formatBytesPerSec(downloadBytesPerSec)} />
          ) : (
            <Fact name="Upload" value={formatBytesPerSec(uploadBytesPerSec)} />
          )}
          <Fact name="Peers" value={`${connectedPeers}`} />
        </dl>
      )}
      {main && (
        <Button
          color="secondary"
          variant="outline"
          size="sm"
          block
          loading={busy}
          testId="swarm-inspector-steer"
          onClick={() => onPick(main.value)}
        >
          {main.label}
        </Button>
      )}
      <Advanced
        label="Details"
        open={props.detailsOpen}
        testId="swarm-inspector-details"
        onOpenChange={props.onDetails}
      >
        <TransferDetails transfer={transfer} status={status} onReveal={props.onReveal} />
      </Advanced>
    </aside>
  )
}

/**
 * Must stand inside a `dl`, where HTML lets a `div` hold a name together with its value.
 */
const Fact = ({ name, value }: { name: string; value: string }) => (
  <div>
    <dt>{name}</dt>
    <dd>{value}</dd>
  </div>
)

/** A file that came by a link lies in a folder of its own. The program chats only with models that it was told to use. */
const isWaitingForImport = ({ filePath, state }: SwarmTransfer) =>
  (state === 'unshared' || state === 'seeding') && /[\\/]swarm[\\/].*\.gguf$/i.test(filePath)

/**
 * There is no default on purpose of the types: every state returns a string, so a new one without
 * a case is reported by the compiler. The hint about importing may follow on the same line.
 */
function summaryOf({ connectedPeers, error, state }: SwarmTransfer): string {
  switch (state) {
    case 'downloading':
      // With 0 peers the number is left out, so the text never says "from 0 peers". With 3 it
      // names them.
      return connectedPeers > 0 ? `Downloading from ${countOf(connectedPeers, 'peer')}.` : 'Downloading.'
    case 'verifying':
      return 'Checking pieces on disk.'
    case 'seeding':
      // Sharing with nobody is no fault: the file is on offer, and the sentence says so.
      return connectedPeers > 0 ? `Sharing with ${countOf(connectedPeers, 'peer')}.` : 'Ready for whoever asks for it.'
    case 'paused':
      return 'Paused.'
    case 'unshared':
      return 'Nobody else gets this file from you.'
    case 'error':
      // An error of nothing but spaces counts as empty and gets the general sentence.
      return error.trim() || 'This transfer stopped with an error.'
  }
}
