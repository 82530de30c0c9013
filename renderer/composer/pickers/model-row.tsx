/*
 * Draws one model as a row with two neighbouring buttons: the option itself and a bookmark that
 * makes it a favorite. The row holds no state; highlight, selection and favorite come in as props,
 * and actions go out through the handlers. A disabled model shows one 'Disabled' badge in place of
 * its others, and has no bookmark.
 */
import { formatTokenLimit, type ModelPickerOption, verifiedModelLine } from '../../base/model-labels.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { Badge } from '../../ui/primitives/badge.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { modelName, modelProviderInfo, statusToneColor } from './model-provider.ts'

interface ModelRowProps {
  /**
   * The id of the option's element, which the search field points to. The model's own id is
   * `row.id`.
   */
  readonly id: string
  readonly row: ModelPickerOption
  /** Keys act on it. */
  readonly active: boolean
  /** It answers at present. */
  readonly selected: boolean
  /**
   * Changes the bookmark's tooltip and its `data-favorite` mark.
   */
  readonly favorite: boolean
  /** How the key is written that makes it one. */
  readonly favoriteKey: string
  /**
   * Set in sections that mix providers, such as favorites; under a provider's title the name would
   * only repeat it.
   */
  readonly namesProvider: boolean
  /**
   * Not called for a row that is disabled or highlighted already, so moving within one row sends
   * nothing more.
   */
  readonly onHover: () => void
  readonly onSelect: () => void
  readonly onToggleFavorite: () => void
}

/** One model of the list. */
export const ModelRow = ({ row, active, selected, favorite, favoriteKey, ...props }: ModelRowProps) => {
  // This `id` is the model's and goes into `data-model-row-id`, by which the picker finds the row
  // to scroll to. The element's id remains in `props`.
  const { id, disabled = false } = row
  const name = modelName(row)
  // The two buttons are siblings because a button can't contain another. Both have tabIndex -1,
  // which keeps Tab from walking through the whole list. The disabled option takes no clicks and
  // gives its reason as a tooltip.
  return (
    <div
      class="vx-model-row"
      data-model-row-id={id}
      data-active={active ? 'true' : undefined}
      data-selected={selected ? 'true' : undefined}
      data-disabled={disabled ? 'true' : undefined}
      // Only a pointer that moves highlights, not one under which the list scrolls.
      onPointerMove={() => active || disabled || props.onHover()}
    >
      <button
        id={props.id}
        type="button"
        role="option"
        tabIndex={-1}
        aria-selected={selected ? 'true' : 'false'}
        disabled={disabled}
        title={disabled ? row.disabledReason : undefined}
        data-testid={`model-picker-row-${id}`}
        onClick={props.onSelect}
      >
        <span class="vx-model-check">{selected && <Icon name="check" size={14} />}</span>
        <span class="vx-model-name">{name}</span>
        {props.namesProvider && <small>{modelProviderInfo(row).shortName}</small>}
        <span class="vx-model-badges">
          {disabled ? <Badge testId={`model-picker-disabled-${id}`}>Disabled</Badge> : <Badges row={row} />}
        </span>
        <span class="vx-model-limit">{formatTokenLimit(row.contextLimit)}</span>
      </button>
      {!disabled && (
        <Button
          color="secondary"
          variant="ghost"
          size="2xs"
          uniform
          testId={`model-picker-fav-${id}`}
          attrs={{
            tabIndex: -1,
            title: `${favorite ? 'Remove from favorites' : 'Add to favorites'} (${favoriteKey})`,
            // A list of options holds no buttons; the key does the same.
            'aria-hidden': 'true',
            'data-favorite': favorite ? 'true' : undefined,
          }}
          onClick={props.onToggleFavorite}
        >
          <Icon name="bookmark" />
        </Button>
      )}
    </div>
  )
}

/**
 * Short signs for the row; the details below the list carry the longer text. A contention warning
 * shows here as a fixed phrase, whatever its own words are.
 */
const Badges = ({ row }: { row: ModelPickerOption }) => {
  const { id, costBadge, statusBadge } = row
  const verified = verifiedModelLine(row)
  // Text of spaces alone becomes empty and draws no badge.
  const bootstrap = row.bootstrapStatusText?.trim()
  // If status and cost say the same, only the cost badge is drawn: 'Free' and 'Free' give one
  // badge, without the status color.
  return (
    <>
      {statusBadge && statusBadge !== costBadge && <Badge color={statusToneColor(row)}>{statusBadge}</Badge>}
      {costBadge && <Badge>{costBadge}</Badge>}
      {row.contentionWarningText?.trim() && (
        <Badge color="warning" testId={`model-picker-contention-badge-${id}`}>
          VRAM contention
        </Badge>
      )}
      {bootstrap && (
        <Badge color="info" testId={`model-picker-bootstrap-${id}`}>
          {bootstrap}
        </Badge>
      )}
      {verified && (
        <Badge color="success" testId={`model-picker-verified-${id}`}>
          {verified}
        </Badge>
      )}
    </>
  )
}
