import { Alert } from '../../ui/controls/alert.tsx'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { Badge } from '../../ui/primitives/badge.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { StatusRing, type StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { AdvancedArea } from './advanced-area.tsx'
import { History } from './history.tsx'
import { ReceiveSection } from './receive-section.tsx'
import { rings } from './rings.ts'
import { SendSection } from './send-section.tsx'
import { Msg, type Shown, type WalletTabModel } from './tab-shape.ts'
import { bitcoinText, satsText, shortened } from './wallet-texts.ts'
import './wallet.css'

/**
 * The section is named by its heading, so both must ask `here.id` for the same 'title'.
 */
export const WalletView = (here: Shown) => {
  const { model, props, send } = here
  const { busy, error, notice, status } = model
  // Without an address its whole section is left out. The row shows one of more than 29 characters
  // as its first 18 and last 10, but the copy button and the data attribute hand over the full
  // address.
  const address = status?.sparkAddress
  return (
    <section class="vx-wallet" aria-labelledby={here.id('title')} data-testid={props.testId ?? 'mesh-wallet-view'}>
      <header class="vx-mesh-head">
        <h2 id={here.id('title')}>Wallet</h2>
        <Badge pill color={isReady(model) ? 'success' : 'secondary'} testId="mesh-wallet-network-badge">
          {status?.network ?? 'offline'}
        </Badge>
        <span class="vx-mesh-space" />
        <Button
          color="secondary"
          variant="ghost"
          size="sm"
          loading={busy === 'refresh'}
          disabled={busy !== null}
          testId="mesh-wallet-refresh-btn"
          onClick={() => send(Msg.ClickedWalletRefresh())}
        >
          Refresh
        </Button>
      </header>
      <Strip {...model} />
      {notice && <Alert description={notice} testId="mesh-wallet-notice" />}
      {error && <Alert color="danger" description={error} testId="mesh-wallet-error" />}
      {address && (
        <SettingsSection
          title="Address"
          hideTitle
          testId="mesh-wallet-address-section"
          rows={
            <Row
              size="settings"
              ring={rings.ok}
              label="Spark address"
              subtitle={shortened(address, 18, 10)}
              hint={{ id: here.id('address'), sentence: 'Share this address to receive instant Spark payments.' }}
              testId="mesh-wallet-spark-address-row"
              attrs={{ 'data-spark-address': address }}
              control={
                <CopyButton
                  copyValue={address}
                  label="Copy"
                  ariaLabel="Copy Spark address"
                  disabled={busy !== null}
                  testId="mesh-wallet-copy-spark-btn"
                />
              }
            />
          }
        />
      )}
      <ReceiveSection {...here} />
      <SendSection {...here} />
      <History {...here} />
      <AdvancedArea {...here} />
    </section>
  )
}

/**
 * False also while no status has come. It colours the network badge and picks the ring the figures
 * fall back on.
 */
const isReady = ({ status }: WalletTabModel) => status?.status === 'ready'

/**
 * Keyed by the status's `transport` and read without a fallback, so a new transport needs a name
 * here.
 */
const hosts = {
  'desktop-ipc': 'Desktop',
  'ios-bridge': 'iOS',
  'android-bridge': 'Android',
  'web-dev': 'Web dev',
} as const

const Strip = (model: WalletTabModel) => {
  const { busy, status } = model
  const isLoading = busy === 'refresh'
  // The defaults fill in only what is undefined, so a reported 0 stays 0. Before any status the
  // strip reads as a balance of 0 and nothing spent of 20,000.
  const { balanceSats = 0, dailyLimitSats: limit = 20_000, dailySpentSats: spent = 0 } = status ?? {}
  // The wallet's own figure goes first. Where it must be worked out, it stops at zero: 25,000
  // spent of 20,000 leaves 0, not -5,000.
  const left = status?.dailyRemainingSats ?? Math.max(0, limit - spent)
  // 5,000 spent of 20,000 gives 25, and 25,000 is held at 100 to stay within the meter. A limit of
  // 0 gives 0, which avoids dividing by it.
  const percent = limit > 0 ? Math.min(100, Math.max(0, Math.round((spent / limit) * 100))) : 0
  const ready = isReady(model) ? rings.ok : rings.idle
  // The balance's ring shows work only before the first status; later refreshes leave it as it
  // was. The policy ring warns when nothing is left, but not when the limit itself is 0. Without a
  // status the host reads 'Syncing' during a refresh and 'Offline' otherwise.
  return (
    <dl class="vx-mesh-figures" data-testid="mesh-wallet-kpi-strip">
      <Figure
        name="Balance"
        ring={isLoading && !status ? rings.working : ready}
        value={`${satsText(balanceSats)} sats`}
        detail={bitcoinText(balanceSats)}
        testId="mesh-wallet-balance-cell"
      />
      <Figure
        name="Policy"
        ring={left === 0 && limit > 0 ? rings.warn : ready}
        value={`${satsText(left)} sats`}
        detail={`Daily cap · ${satsText(limit)} sats`}
        percent={percent}
        testId="mesh-wallet-policy-cell"
      />
      <Figure
        name="Host"
        ring={status?.status === 'disabled' ? rings.alert : ready}
        value={status ? hostStates[status.status] : isLoading ? 'Syncing' : 'Offline'}
        detail={status ? hosts[status.transport] : 'No host'}
        testId="mesh-wallet-transport-cell"
      />
    </dl>
  )
}

/**
 * Declared below `Strip`, which is fine because it is read only when the strip is drawn, after the
 * module has loaded.
 */
const hostStates = { ready: 'Ready', disabled: 'Disabled', not_ready: 'Not ready' } as const

interface FigureProps {
  readonly name: string
  readonly ring: StatusRingProps
  readonly value: string
  readonly detail: string
  /** Of what may be spent, how much is gone. */
  readonly percent?: number
  readonly testId: string
}

/**
 * The ring is marked decorative because name, value and detail already say things in words. The
 * meter is left out only when `percent` is undefined; at 0 it is drawn empty. Its scale ends at
 * 100, so callers pass a share already held within 0 to 100.
 */
const Figure = ({ name, ring, value, detail, percent, testId }: FigureProps) => (
  <div data-testid={testId}>
    <dt class="vx-wallet-figure">
      <StatusRing decorative {...ring} />
      {name}
    </dt>
    <dd>{value}</dd>
    <dd>
      {detail}
      {percent !== undefined && <meter class="vx-wallet-meter" aria-label="Spent today" max={100} value={percent} />}
    </dd>
  </div>
)
