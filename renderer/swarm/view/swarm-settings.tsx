/*
 * Draws the advanced part of the swarm screen as two lists: settings that can be changed, and
 * network facts that can only be read. It keeps no state of its own. Values come in through the
 * props, and a change leaves through `onChange` or `onArrange` as an object with only the fields
 * concerned. `Limit` translates between numbers and the strings of a select, and `networkFacts`
 * turns the status into rows of a text and a ring.
 */
import type { ComponentChildren } from 'preact'
import type { SwarmSeedingStatus } from '#shared/contracts/swarm.ts'
import type { SwarmSpeed } from '../../app/model/swarm-speeds.ts'
import { formatBytes } from '../../base/format.ts'
import { Advanced } from '../../ui/controls/rows/advanced.tsx'
import { Row, RowList } from '../../ui/controls/rows/row.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import type { Arrangement, SortKey } from './arrange-transfers.ts'
import type { SwarmScreenShape } from './screen-shape.ts'
import { SpeedLine } from './speed-line.tsx'
import { isTrackerReached, portText } from './swarm-facts.ts'

interface SwarmSettingsProps {
  readonly status: SwarmSeedingStatus
  readonly speeds: readonly SwarmSpeed[]
  readonly arrangement: Arrangement
  readonly open: boolean
  readonly onOpen: (open: boolean) => void
  /**
   * Gets only the fields that change, so whoever listens has to merge them into the arrangement it
   * holds.
   */
  readonly onArrange: (arrangement: Partial<Arrangement>) => void
  /**
   * The type is taken from the message, so this panel and the screen's handler can't drift apart
   * unnoticed.
   */
  readonly onChange: (settings: SwarmScreenShape['messages']['ChangedSettings']['settings']) => void
}

/**
 * The order here is the order in the menu. The type catches a wrong key but not a missing one: a
 * new `SortKey` can't be picked until it has a line here.
 */
const sortKeys: ReadonlyArray<{ value: SortKey; label: string }> = [
  { value: 'name', label: 'Name' },
  { value: 'size', label: 'Size' },
  { value: 'progress', label: 'Progress' },
  { value: 'downSpeed', label: 'Download speed' },
  { value: 'upSpeed', label: 'Upload speed' },
  { value: 'peers', label: 'Peers' },
  { value: 'uploaded', label: 'Uploaded' },
  { value: 'ratio', label: 'Share ratio' },
]

/** What few people change or want to know. */
export const SwarmSettings = ({
  status,
  speeds,
  arrangement,
  open,
  onOpen,
  onArrange,
  onChange,
}: SwarmSettingsProps) => {
  const { isDescending, sortBy } = arrangement
  // Names the direction in force, not the one that a press would bring. The button shows only an
  // arrow, so this is its accessible name and its tooltip as well.
  const direction = isDescending ? 'Descending' : 'Ascending'
  // The numbers given to `Limit` are offers, not bounds. A status without a download limit is
  // shown as 0, which reads "No limit".
  return (
    <Advanced open={open} testId="swarm-advanced" onOpenChange={onOpen}>
      <div class="vx-swarm-settings">
        <RowList label="Swarm settings">
          <Setting label="Seed">
            <SwitchControl
              checked={status.enabled}
              ariaLabel="Seed"
              testId="swarm-hud-seed-switch"
              onCheckedChange={(seedEnabled) => onChange({ seedEnabled })}
            />
          </Setting>
          <Setting label="Upload limit">
            <Limit
              label="Upload limit"
              limits={[2, 10, 50]}
              value={status.maxUploadMbps}
              testId="swarm-hud-upload-limit"
              onPicked={(maxUploadMbps) => onChange({ maxUploadMbps })}
            />
          </Setting>
          <Setting label="Download limit">
            <Limit
              label="Download limit"
              limits={[5, 25, 100]}
              value={status.maxDownloadMbps ?? 0}
              testId="swarm-hud-download-limit"
              onPicked={(maxDownloadMbps) => onChange({ maxDownloadMbps })}
            />
          </Setting>
          <Setting label="Sort">
            <SelectControl
              value={sortBy}
              items={sortKeys}
              ariaLabel="Sort by"
              testId="swarm-sort-select"
              onPicked={({ value }) => {
                // The lookup gives the value its `SortKey` type, and an unknown value does
                // nothing. Going from name to size sends `isDescending: true`, and going back to
                // name sends false. Picking the current key again is ignored, or it would undo a
                // direction that was chosen with the button.
                const picked = sortKeys.find((key) => key.value === value)?.value
                // Of amounts, people want to see the largest first.
                if (picked && picked !== sortBy) onArrange({ sortBy: picked, isDescending: picked !== 'name' })
              }}
            />
            <Button
              color="secondary"
              variant="outline"
              size="sm"
              uniform
              testId="swarm-sort-dir"
              attrs={{ 'aria-label': direction, title: direction }}
              onClick={() => onArrange({ isDescending: !isDescending })}
            >
              <Icon name={isDescending ? 'arrow-down' : 'arrow-up'} size={14} />
            </Button>
          </Setting>
          <Setting label="Speed">
            <SpeedLine speeds={speeds} width={120} height={24} testId="swarm-hud-sparkline" />
          </Setting>
        </RowList>
        <RowList label="Swarm network" testId="swarm-advanced-network-rows">
          {networkFacts(status).map(({ label, value, isOn }) => (
            <Row
              key={label}
              size="settings"
              label={label}
              ring={isOn ? { state: 'semantic', tone: 'ok' } : { state: 'idle' }}
              control={value}
            />
          ))}
        </RowList>
      </div>
    </Advanced>
  )
}

/**
 * Takes one control or several, as the sort row does with its select and its button. The controls
 * carry accessible names of their own besides this label.
 */
const Setting = ({ label, children }: { label: string; children: ComponentChildren }) => (
  <Row size="settings" label={label} control={children} />
)

/**
 * The menu is made of `limits` and `value` together, sorted, with "No limit" last. Limits of 2, 10
 * and 50 with a value of 25 give 2, 10, 25, 50 and "No limit". A value of 10 isn't listed twice,
 * because the set drops the double, and a value of 0 is filtered out first and meets the 0 added
 * at the end.
 */
interface LimitProps {
  readonly label: string
  /** In MB/s; 0 is none. */
  readonly limits: readonly number[]
  /**
   * The limit in force, in the same unit and with the same meaning of 0. It needn't be among
   * `limits`.
   */
  readonly value: number
  readonly testId: string
  /**
   * Gets a number again, although the select works with strings; "No limit" arrives as 0.
   */
  readonly onPicked: (limit: number) => void
}

/** A limit that was set elsewhere can be kept. */
const Limit = ({ label, limits, value, testId, onPicked }: LimitProps) => (
  <SelectControl
    value={`${value}`}
    items={[...new Set([...limits, value].filter((limit) => limit > 0))]
      .sort((a, b) => a - b)
      .concat(0)
      .map((limit) => ({ value: `${limit}`, label: limit > 0 ? `${limit} MB/s` : 'No limit' }))}
    ariaLabel={label}
    testId={testId}
    onPicked={(picked) => onPicked(Number(picked.value))}
  />
)

/** How others are found, and how they find this computer. */
function networkFacts(status: SwarmSeedingStatus) {
  // Parts of the status may be absent. Without trackers the row reads "0 of 0", and without
  // `discovery` its three rows read "Off".
  const { discovery, pausedOnBattery, trackers = [], uploadedBytesTotal } = status
  const reached = trackers.filter(isTrackerReached).length
  // An undefined switch counts as off, and then the count isn't shown, whatever it is. When on, a
  // missing count reads "0 found", and 12 with the unit "nodes" reads "12 nodes".
  const found = (isOn: boolean | undefined, count = 0, unit = 'found') => (isOn ? `${count} ${unit}` : 'Off')
  // Labels serve as keys of the rows and must differ from one another. `isOn` decides only about
  // the ring: a way of discovery that is on but has found nobody still gets the "ok" tone. The
  // port's ring hangs on the exact word "Idle" from `portText`, so the two have to change
  // together.
  return [
    { label: 'Uploaded', value: formatBytes(uploadedBytesTotal), isOn: uploadedBytesTotal > 0 },
    { label: 'Port', value: portText(status), isOn: portText(status) !== 'Idle' },
    {
      label: 'Local network',
      value: found(discovery?.lsdEnabled, discovery?.lsdPeerHits),
      isOn: discovery?.lsdEnabled,
    },
    {
      label: 'Peer table',
      value: found(discovery?.dhtEnabled, discovery?.dhtNodes, 'nodes'),
      isOn: discovery?.dhtEnabled,
    },
    { label: 'Trackers', value: `${reached} of ${trackers.length}`, isOn: reached > 0 },
    { label: 'Relays', value: found(discovery?.stobaEnabled, discovery?.stobaPeerHits), isOn: discovery?.stobaEnabled },
    { label: 'Power', value: pausedOnBattery ? 'Paused on battery' : 'Not paused', isOn: !pausedOnBattery },
  ]
}
