/*
 * Draws the whole page from the model: a header for those with an account, the chosen tab or the
 * invitation to log in, and the notice below. Nothing here changes the model; clicks go out
 * through `send` as messages, and the handlers of the page answer them. The header sums up the
 * network, the balance and the earning state from whichever loads have arrived, and leaves out
 * what isn't known yet.
 */
import type { ComponentChildren } from 'preact'
import { Port } from '#platform/page/index.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { SegmentedControl } from '../../ui/controls/segmented-control.tsx'
import { ScreenKeys } from '../../ui/headless/screen-keys.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { CreditsTab } from '../credits/credits-tab.tsx'
import { isEarning } from '../earn/earn.ts'
import { EarnTab } from '../earn/earn-tab.tsx'
import { ForgeTab } from '../forge/forge-tab.tsx'
import { KeysTab } from '../keys/keys-tab.tsx'
import { formatCents, microsToCents } from '../labels.ts'
import { NetworkTab } from '../network/network-tab.tsx'
import { type MeshPageModel, Msg } from '../page-shape.ts'
import { PlaygroundTab } from '../playground/playground-tab.tsx'
import { type MeshPageTab, normalizeMeshTab, offeredTabs } from '../tabs.ts'
import { WalletTab } from '../wallet/wallet-tab.tsx'
import type { Shown } from './pieces.tsx'
import { SignedOut } from './signed-out.tsx'
import './mesh-page.css'

/**
 * The record must have an entry for each `MeshPageTab`, so a tab added to the list in tabs.ts
 * doesn't compile until it has a view here.
 */
const tabViews: Readonly<Record<MeshPageTab, (here: Shown) => ComponentChildren>> = {
  earn: EarnTab,
  network: NetworkTab,
  playground: PlaygroundTab,
  forge: ForgeTab,
  api: KeysTab,
  credits: CreditsTab,
  // Gets nothing of the page's model or `send`, unlike the other tabs, which are handed all of
  // `here`. The column around it is added here for the same reason.
  wallet: () => (
    <div class="vx-mesh-column">
      <WalletTab />
    </div>
  ),
}

export const PageView = (here: Shown) => {
  const { model, props, send } = here
  // The same precedence as in the page's handlers and subscriptions. If it differed here, one tab
  // would be shown while the data of another was loaded.
  const { account, tab = model.tab } = props
  // A missing account goes before any tab, so the views of the tabs are drawn only with an
  // account. Since the element is keyed by the tab, changing tabs mounts a new view, and state
  // held inside the old one is gone.
  const Tab = account === null ? SignedOut : tabViews[tab]
  const { notice } = model
  return (
    <Port of={ScreenKeys} on={() => send(Msg.ClickedBackToChat())}>
      <main class="vx-mesh" aria-label="Mesh" tabIndex={-1} data-testid="mesh-workspace">
        {account !== null && <Header {...here} />}
        <div class="vx-mesh-body">
          <Tab key={tab} {...here} />
        </div>
        {notice && (
          <Alert
            color={notice.tone}
            title={notice.text}
            className="vx-mesh-notice"
            testId="mesh-workspace-notice"
            actions={
              <Button
                color="secondary"
                variant="ghost"
                size="sm"
                testId="mesh-notice-dismiss"
                onClick={() => send(Msg.DismissedNotice())}
              >
                Dismiss
              </Button>
            }
          />
        )}
      </main>
    </Port>
  )
}

/**
 * Title and way back appear only where the page stands alone; the tabs and the standing are there
 * in both cases. The control's value goes through `normalizeMeshTab`, which turns it into one of
 * the offered tabs, so a value it doesn't know leads to 'earn'.
 */
const Header = ({ model, props: { standsAlone, tab = model.tab }, send }: Shown) => (
  <header class="vx-mesh-header">
    {standsAlone && (
      <>
        <h1>
          <StatusRing state="mark" size={14} label="Vantrel" />
          Zadiz Urur
        </h1>
        <Button
          color="secondary"
          variant="ghost"
          size="sm"
          testId="mesh-back-chat"
          attrs={{ 'aria-label': 'Back to chat' }}
          onClick={() => send(Msg.ClickedBackToChat())}
        >
          Chat
        </Button>
      </>
    )}
    <div class="vx-mesh-tabs">
      <SegmentedControl
        size="sm"
        ariaLabel="Zadiz Urur navigation"
        options={offeredTabs()}
        value={tab}
        testId="mesh-workspace-nav"
        onChange={(value) => send(Msg.ClickedTab({ tab: normalizeMeshTab(value) }))}
      />
    </div>
    <Standing {...model} />
  </header>
)

/** How the network and the account stand, as far as that is known. */
const Standing = (model: MeshPageModel) => {
  const { overview } = model
  // Undefined means not known and hides the figure, while a balance of 0 is known and is shown.
  // `balanceOf` prefers the credits, converted from micros, then the earn status, then the account
  // in the overview.
  const [cents, earning] = [balanceOf(model), isEarning(model)]
  return (
    <p class="vx-mesh-standing">
      {overview && (
        <span>
          <StatusRing {...(overview.onlineNodes > 0 ? { state: 'semantic' } : {})} decorative />
          {overview.onlineNodes} online
        </span>
      )}
      {cents !== undefined && <span data-testid="mesh-header-balance">{formatCents(cents)}</span>}
      {earning !== undefined && (
        <StatusRing
          size={12}
          {...(earning ? { state: 'working', label: 'Earning active' } : { state: 'idle', label: 'Earning paused' })}
        />
      )}
    </p>
  )
}

/** By who has told it last. */
const balanceOf = ({ credits, earn, overview }: MeshPageModel) =>
  credits ? microsToCents(credits.balanceUsdMicros) : (earn?.balanceCents ?? overview?.account?.balanceCents)
