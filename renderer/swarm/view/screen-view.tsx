/*
 * Turns the screen's model and props into its page and sends what the person does back as
 * messages, so the state is changed elsewhere. ScreenView names the transfers, finds the inspected
 * one and hands both to Centre, which chooses between the rewards, the empty place, the graph and
 * the list. The settings, the summary and the inspector also wait for the host's seeding status.
 * The sheets are drawn whatever the view is, and the model's sheet name decides which one is open.
 */
import { type Here, Port } from '#platform/page/index.ts'
import type { SwarmSeedingStatus, SwarmTransfer } from '#shared/contracts/swarm.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { DropdownMenu, type MenuItemSpec } from '../../ui/controls/dropdown-menu.tsx'
import { Input } from '../../ui/controls/input.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { WordSwitcher } from '../../ui/controls/word-switcher.tsx'
import { ScreenKeys } from '../../ui/headless/screen-keys.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { SwarmXpRewardsPanel } from '../rewards/rewards-panel.tsx'
import { AddSheet } from '../sheets/add-sheet.tsx'
import { FindSheet } from '../sheets/find-sheet.tsx'
import { PublishSheet } from '../sheets/publish-sheet.tsx'
import type { SheetEvents } from '../sheets/sheet.tsx'
import { SwarmStage } from '../stage/swarm-stage.tsx'
import { namedTransfers } from '../transfer-texts.ts'
import { arrangeTransfers, type TransferFilter } from './arrange-transfers.ts'
import { Msg, rowOf, type SheetName, type SwarmScreenModel, type SwarmScreenShape } from './screen-shape.ts'
import { groupSwarmBundles } from './shard-bundles.ts'
import { peersText, speedText, summarise } from './swarm-facts.ts'
import { SwarmSettings } from './swarm-settings.tsx'
import { TransferInspector } from './transfer-inspector.tsx'
import { TransferList } from './transfer-list.tsx'
import './swarm-screen.css'

/**
 * The parts below take this whole and pick from it what they need, so ScreenView can spread it
 * into them.
 */
type Shown = Here<SwarmScreenShape>

export const ScreenView = (here: Shown) => {
  const { model, props, ref, send } = here
  // Undefined until the host has told of its models, and also when those carry no seeding status.
  const status = props.models?.swarmSeeding
  const transfers = props.models ? namedTransfers(props.models) : []
  // The inspector belongs to the list. In the other views this is undefined even if the model
  // still remembers an inspected transfer, so the ScreenKeys port below then sends Left instead of
  // SwarmClosedInspector.
  const shown = model.view === 'list' ? inspectedOf(model, transfers) : undefined
  const hasTransfers = transfers.length > 0
  const isOfRewards = model.view === 'rewards'
  // The screen's own error goes before that of the page's program. There is one banner, so either
  // of them also hides a notice and takes away the data-passing mark.
  const error = model.error ?? props.modelError
  return (
    <Port of={ScreenKeys} on={() => send(shown ? Msg.SwarmClosedInspector() : Msg.Left())}>
      <main ref={ref('screen')} class="vx-swarm" aria-label="Swarm" tabIndex={-1} data-testid="app-swarm-client-pane">
        <div class="vx-swarm-main">
          <div class="vx-swarm-column">
            {(hasTransfers || isOfRewards) && <Tools {...here} />}
            {status && hasTransfers && !isOfRewards && <Summary status={status} />}
            {(error || model.notice) && (
              <div class="vx-swarm-banner" data-passing={error ? undefined : ''}>
                <Alert
                  color={error ? 'danger' : 'success'}
                  description={error ?? model.notice}
                  testId="swarm-status-banner"
                  actions={
                    <Button
                      color="secondary"
                      variant="ghost"
                      size="sm"
                      testId="swarm-status-dismiss"
                      onClick={() => send(Msg.SwarmDismissedBanner())}
                    >
                      Dismiss
                    </Button>
                  }
                />
              </div>
            )}
            <Centre {...here} transfers={transfers} shown={shown} />
            {status && !isOfRewards && (hasTransfers || model.advancedOpen) && (
              <SwarmSettings
                status={status}
                speeds={props.speeds}
                arrangement={model}
                open={model.advancedOpen}
                onOpen={(advancedOpen) => send(Msg.Unfolded({ advancedOpen }))}
                onArrange={(arrangement) => send(Msg.Arranged({ arrangement }))}
                onChange={(settings) => send(Msg.ChangedSettings({ settings }))}
              />
            )}
          </div>
        </div>
        {status && shown && (
          <TransferInspector
            key={shown.filePath || shown.id}
            transfer={shown}
            status={status}
            models={props.models}
            busy={model.busy}
            detailsOpen={model.detailsOpen}
            onDetails={(detailsOpen) => send(Msg.Unfolded({ detailsOpen }))}
            onPick={(action) => send(Msg.SwarmClickedAction({ transfer: shown, action }))}
            onReveal={(filePath) =>
              send(Msg.SwarmClickedAction({ transfer: { ...shown, filePath }, action: 'revealInFinder' }))
            }
            onClose={() => send(Msg.SwarmClosedInspector())}
          />
        )}
        <Sheets {...here} />
      </main>
    </Port>
  )
}

/**
 * The id is tried on all transfers before the path is, so an exact match wins wherever it stands.
 * Empty paths are ruled out, or else two transfers without a path would pass for the same one.
 * With nothing inspected both searches compare with undefined and find nothing.
 */
const inspectedOf = ({ inspected }: SwarmScreenModel, transfers: readonly SwarmTransfer[]) =>
  transfers.find(({ id }) => id === inspected?.id) ??
  transfers.find(({ filePath }) => filePath !== '' && filePath === inspected?.filePath)

/**
 * ScreenView has worked these two out already. Passing them on keeps the row marked in the list
 * and the transfer in the inspector the same.
 */
interface CentreProps extends Shown {
  readonly transfers: readonly SwarmTransfer[]
  readonly shown: SwarmTransfer | undefined
}

/**
 * The order of the cases matters: rewards, then nothing to show, then the graph, and the list for
 * what is left.
 */
const Centre = ({ transfers, shown, ...here }: CentreProps) => {
  const { model, props, ref, send } = here
  const status = props.models?.swarmSeeding
  // Rewards come first because they need neither a seeding status nor a transfer. The account is
  // the panel's key, so another account starts with a new panel instead of the state of the one
  // before.
  if (model.view === 'rewards') {
    return (
      <SwarmXpRewardsPanel
        key={props.account}
        account={props.account}
        onWantedSignIn={() => send(Msg.WantedSignIn())}
      />
    )
  }
  // This stands before the graph, so a person who has chosen the graph but has no transfers also
  // gets the empty place.
  if (!status || transfers.length === 0) return <Empty {...here} />
  // The named transfers take the place of the status's own torrents, without the unshared ones.
  // The rest of the status goes through unchanged, and the list below still gets the unshared
  // ones.
  if (model.view === 'graph') {
    return (
      <SwarmStage
        // It shows what comes and goes.
        seeding={{ ...status, torrents: transfers.filter(({ state }) => state !== 'unshared') }}
        busy={model.busy}
        onClosedGraph={() => send(Msg.ChoseView({ view: 'list' }))}
        onOpenedTransfer={({ id }) => send(Msg.SwarmGraphOpenedTransfer({ id }))}
        onSteeredAll={({ action }) => send(Msg.PickedActionOnAll({ action }))}
      />
    )
  }
  // Grouping comes after arranging, so a bundle gathers just the files that arrangeTransfers gives
  // back and stands where the first of them landed. If one file of a model is left, it stands
  // there as a single transfer.
  return (
    <TransferList
      items={groupSwarmBundles(arrangeTransfers(transfers, model))}
      models={props.models}
      selectedId={shown?.id}
      foldedBundles={model.foldedBundles}
      onToggle={(key) => send(Msg.SwarmToggledBundle({ key }))}
      onSelect={(transfer) => send(Msg.SwarmSelectedTorrent({ transfer }))}
      onPick={(transfer, action) => send(Msg.SwarmClickedAction({ transfer, action }))}
      onRow={(id, row) => {
        // The ref holds the button within the row, not the row, since the button can take the
        // focus. Without a row or a button it is set to null, so no old element stays behind.
        ref(rowOf(id)).current = row?.querySelector('button') ?? null
      }}
    />
  )
}

/**
 * The constant type keeps each value a literal, which lets the lookup in Tools yield a view that
 * ChoseView accepts.
 */
const views = [
  { value: 'list', word: 'List' },
  { value: 'graph', word: 'Graph' },
  { value: 'rewards', word: 'Rewards' },
] as const

/**
 * The values are checked against TransferFilter, so a filter that arrangeTransfers doesn't know
 * fails to compile here.
 */
const filters: ReadonlyArray<{ value: TransferFilter; label: string }> = [
  { value: 'all', label: 'All' },
  { value: 'downloading', label: 'Downloading' },
  { value: 'seeding', label: 'Seeding' },
  { value: 'paused', label: 'Paused' },
  { value: 'completed', label: 'Completed' },
]

/**
 * Search and filter appear with the list alone, because Centre arranges transfers for no other
 * view. Add is left out among the rewards.
 */
const Tools = ({ model, send }: Shown) => {
  const { busy, filter, query, view } = model
  return (
    <div class="vx-swarm-tools">
      <WordSwitcher
        label="View"
        words={views}
        value={view}
        testId="swarm-view"
        onSelect={(chosen) => {
          // Finding the word again gives it the exact type that the message needs, and a value
          // that is not in views sends nothing.
          const known = views.find(({ value }) => value === chosen)
          if (known) send(Msg.ChoseView({ view: known.value }))
        }}
      />
      <span class="vx-swarm-space" />
      {view === 'list' && (
        <>
          <Input
            type="search"
            size="sm"
            value={query}
            placeholder="Filter"
            ariaLabel="Filter transfers"
            clearable
            testId="swarm-table-filter-input"
            startAdornment={<Icon name="search" size={14} />}
            onInput={(value) => send(Msg.Arranged({ arrangement: { query: value } }))}
            onClear={() => send(Msg.Arranged({ arrangement: { query: '' } }))}
          />
          <SelectControl
            value={filter}
            items={filters}
            ariaLabel="Show"
            testId="swarm-filter-select"
            onPicked={({ value }) => {
              // As with the views, the lookup narrows the type and drops an unknown value.
              const picked = filters.find((known) => known.value === value)
              if (picked) send(Msg.Arranged({ arrangement: { filter: picked.value } }))
            }}
          />
        </>
      )}
      {view !== 'rewards' && (
        <Button size="sm" testId="swarm-open-add-btn" onClick={() => send(Msg.SwarmOpenedModal({ sheet: 'add' }))}>
          <Icon name="plus" size={14} />
          Add
        </Button>
      )}
      <MoreMenu
        items={[
          { value: 'find', label: 'Find models' },
          { value: 'publish', label: 'Publish model' },
          { value: 'pauseAll', label: 'Pause all', disabled: busy, separatorBefore: true },
          { value: 'resumeAll', label: 'Resume all', disabled: busy },
        ]}
        onPicked={({ value }) => {
          // The values that are also sheet names are taken first. All others end up in the second
          // branch, where whatever isn't pauseAll resumes everything, so a new menu item needs a
          // branch of its own before it.
          if (value === 'find' || value === 'publish') send(Msg.SwarmOpenedModal({ sheet: value }))
          else send(Msg.PickedActionOnAll({ action: value === 'pauseAll' ? value : 'resumeAll' }))
        }}
      />
    </div>
  )
}

/**
 * The shared look of the menu in Tools and in Empty. Each of them brings its own items and has to
 * handle every value it lists.
 */
const MoreMenu = (menu: { items: readonly MenuItemSpec[]; onPicked: (picked: { value: string }) => void }) => (
  <DropdownMenu
    triggerLabel="More swarm actions"
    triggerVariant="ghost"
    iconOnly
    align="end"
    testId="swarm-pane-more"
    {...menu}
  />
)

/**
 * Works from the host's status as it came, not from the named transfers. The text and the ring
 * come from one call of summarise, so they agree with each other.
 */
const Summary = ({ status }: { status: SwarmSeedingStatus }) => {
  const { text, ring } = summarise(status)
  return (
    // It changes every second, and is there for whoever looks for it.
    <p class="vx-swarm-summary" role="status" aria-live="off" data-testid="swarm-status-strip">
      <span>
        <StatusRing {...ring} decorative />
        {text}
      </span>
      <span data-testid="swarm-hud-rate">{speedText(status)}</span>
      <span>{peersText(status)}</span>
    </p>
  )
}

/**
 * Without transfers ScreenView leaves Tools out of the list and graph views, so this menu has to
 * offer the ways to the rewards and the advanced settings.
 */
const Empty = ({ model: { advancedOpen }, send }: Shown) => (
  <div class="vx-swarm-empty" data-testid="swarm-empty">
    <h2>No transfers</h2>
    <p>Get models from other people's computers, and share your own.</p>
    <div>
      <Button size="sm" testId="swarm-open-add-btn" onClick={() => send(Msg.SwarmOpenedModal({ sheet: 'add' }))}>
        <Icon name="plus" size={14} />
        Add
      </Button>
      <Button
        color="secondary"
        variant="outline"
        size="sm"
        testId="swarm-open-find-btn"
        onClick={() => send(Msg.SwarmOpenedModal({ sheet: 'find' }))}
      >
        <Icon name="search" size={14} />
        Find models
      </Button>
      <MoreMenu
        items={[
          { value: 'publish', label: 'Publish model' },
          { value: 'rewards', label: 'Rewards' },
          { value: 'advanced', label: 'Advanced' },
        ]}
        onPicked={({ value }) => {
          // What is left is the advanced item, which opens and closes in turn. With no transfers,
          // advancedOpen decides whether ScreenView shows the settings at all, provided there is a
          // status.
          if (value === 'publish') send(Msg.SwarmOpenedModal({ sheet: value }))
          else if (value === 'rewards') send(Msg.ChoseView({ view: value }))
          else send(Msg.Unfolded({ advancedOpen: !advancedOpen }))
        }}
      />
    </div>
  </div>
)

/**
 * The model holds one sheet name or null, so two sheets can't be open at once. The closed ones are
 * still rendered, with open set to false.
 */
const Sheets = ({ model: { sheet }, props, send }: Shown) => {
  const sheetProps = (name: SheetName): SheetEvents & { open: boolean } => ({
    open: sheet === name,
    // The sheet reports under its own name, not under whichever is open by now. If publish ends
    // while find is open, the message still says publish.
    onClosed: ({ notice }) => send(Msg.SwarmClosedModal({ sheet: name, notice })),
    onChanged: ({ snapshot }) => send(Msg.GotSnapshot({ snapshot })),
  })
  // PublishSheet alone needs the transfers, and gets an empty list until the models are there.
  return (
    <>
      <FindSheet {...sheetProps('find')} />
      <AddSheet {...sheetProps('add')} />
      <PublishSheet {...sheetProps('publish')} transfers={props.models ? namedTransfers(props.models) : []} />
    </>
  )
}
