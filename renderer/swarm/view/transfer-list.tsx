/*
 * Draws transfers as rows in the order in which they come, and a bundle of shards as a heading
 * with its files below. Folding and selection are props, so a press only calls back, with the key
 * of the bundle or with the transfer. Single files and shards both go through `TransferRow`; they
 * differ in title and class, while menu and selection work alike.
 */
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { SwarmTransfer } from '#shared/contracts/swarm.ts'
import { DropdownMenu } from '../../ui/controls/dropdown-menu.tsx'
import { Row, RowList } from '../../ui/controls/rows/row.tsx'
import { swarmTransferActions, type TransferAction } from '../transfer-actions.ts'
import { swarmTransferStateLabel } from '../transfer-ring.ts'
import { progressText, swarmDisplayLabel, swarmRowValue, swarmTransferStatusLine } from '../transfer-texts.ts'
import { parseShardName, type ShardBundle } from './shard-bundles.ts'

interface TransferListProps {
  /**
   * The two kinds are told apart by the property `shards`, which a plain transfer must therefore
   * not have.
   */
  readonly items: ReadonlyArray<SwarmTransfer | ShardBundle>
  readonly models: LocalModelSnapshot | null
  /**
   * Undefined when nothing is selected; it then equals no row's id.
   */
  readonly selectedId: string | undefined
  /**
   * Names the closed bundles, not the open ones, so a bundle that has just turned up starts open.
   */
  readonly foldedBundles: readonly string[]
  readonly onToggle: (bundleKey: string) => void
  readonly onSelect: (transfer: SwarmTransfer) => void
  readonly onPick: (transfer: SwarmTransfer, action: TransferAction) => void
  /** Hears of each row where it stands, and that it has gone. */
  readonly onRow: (transferId: string, row: HTMLElement | null) => void
}

/** The files, those of one model under its name. */
export const TransferList = ({ items, foldedBundles, onToggle, ...props }: TransferListProps) => {
  // The role lets a screen reader announce the empty result without a move of the focus.
  if (items.length === 0) {
    return (
      <p class="vx-swarm-none" role="status" data-testid="swarm-empty">
        No matches
      </p>
    )
  }
  // A bundle yields several rows, and `flatMap` puts them beside the others in one list: an open
  // bundle of 3 files gives 4 rows, a closed one gives 1.
  return (
    <RowList label="Transfers" dividers={false} testId="swarm-transfer-table">
      {items.flatMap((item) => {
        if (!('shards' in item)) return [<TransferRow key={item.id} transfer={item} {...props} />]
        const { key, label, progress, shards, state, totalBytes } = item
        const isOpen = !foldedBundles.includes(key)
        // Headings and files are siblings, so the prefix keeps a bundle's key apart from a
        // transfer's id.
        return [
          <Row
            key={`bundle-${key}`}
            size="settings"
            title={label}
            ring={swarmTransferStateLabel(state)}
            subtitle={`${shards.length} files · ${progressText(progress, totalBytes)}`}
            expanded={isOpen}
            testId={`swarm-group-${key}`}
            onSelect={() => onToggle(key)}
          />,
          ...(isOpen ? shards.map((shard) => <TransferRow key={shard.id} transfer={shard} isShard {...props} />) : []),
        ]
      })}
    </RowList>
  )
}

/**
 * These props are handed down unchanged by the list. Folding isn't among them, as a row knows
 * nothing of its bundle.
 */
type TransferRowProps = Pick<TransferListProps, 'models' | 'selectedId' | 'onSelect' | 'onPick' | 'onRow'> & {
  readonly transfer: SwarmTransfer
  readonly isShard?: boolean
}

const TransferRow = ({ transfer, isShard, models, selectedId, onSelect, onPick, onRow }: TransferRowProps) => {
  const { id, state } = transfer
  // Also names the menu of a shard, whose visible title is only its part number.
  const name = swarmDisplayLabel(transfer)
  // The model's name stands above its files, and only the end of theirs would tell them apart.
  const shard = isShard && (parseShardName(transfer.displayName) ?? parseShardName(transfer.filePath))
  // A shard whose display name or, failing that, path can be parsed with index 2 and count 5 reads
  // "Part 2 of 5"; otherwise it keeps its name. The `ref` is a new function at each render, and
  // Preact then calls the old one with null before the new one with the element. `onRow` has to
  // cope with a null for a row that is still there.
  return (
    <Row
      size="settings"
      className={isShard ? 'vx-swarm-shard' : undefined}
      title={shard ? `Part ${shard.index} of ${shard.count}` : name}
      ring={{ ...swarmTransferStateLabel(state), decorative: true }}
      subtitle={swarmTransferStatusLine(transfer)}
      subtitleTone={state === 'error' ? 'alert' : 'muted'}
      selected={id === selectedId}
      testId={`swarm-row-${id}`}
      attrs={{ ref: (row) => onRow(id, row) }}
      control={
        <>
          {swarmRowValue(transfer)}
          <DropdownMenu
            triggerLabel={`More for ${name}`}
            triggerVariant="ghost"
            iconOnly
            align="end"
            items={swarmTransferActions(transfer, models)}
            testId={`swarm-row-more-${id}`}
            onPicked={({ value }) => {
              // Searches the same list that filled the menu, and ignores a value that isn't in it.
              const action = swarmTransferActions(transfer, models).find((item) => item.value === value)
              if (action) onPick(transfer, action.value)
            }}
          />
        </>
      }
      onSelect={() => onSelect(transfer)}
    />
  )
}
