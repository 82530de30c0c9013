/*
 * Draws a button that opens a list of values to pick from. The component itself remembers just
 * whether the list is open; what is chosen stays with the owner, who passes it in as `value` or
 * `values`. Callbacks of the headless `Select` become messages in `view`, `update` answers them
 * with the next model and, for a pick, an event to the owner, and the new `open` then goes back
 * into `Select`.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import { presentAttr } from '../headless/parts.ts'
import { Select } from '../headless/select/select.tsx'
import type { SelectItem } from '../headless/select/shape.ts'
import { Icon } from '../icons/icon.tsx'

interface SelectControlShape {
  props: {
    value?: string | null
    /** In place of `value`, where any number can be chosen. */
    values?: readonly string[]
    /**
     * Each `value` is also the key of its option and tells which one a tick belongs to, so no two
     * may be the same.
     */
    items: ReadonlyArray<SelectItem>
    placeholder?: string
    variant?: 'outline' | 'soft' | 'ghost'
    size?: '2xs' | 'xs' | 'sm' | 'md' | 'lg'
    pill?: boolean
    /** As wide as its surroundings. */
    block?: boolean
    disabled?: boolean
    invalid?: boolean
    ariaLabel?: string
    caret?: 'chevrons-up-down' | 'chevron-down'
    className?: string
    testId?: string
  }
  /**
   * The choice is not copied here, so it can't drift away from what the owner holds.
   */
  model: { open: boolean }
  messages: {
    RequestedOpen: {}
    RequestedClose: {}
    PickedItem: { value: string }
    PickedItems: { values: readonly string[] }
  }
  /**
   * `Picked` follows the choice of a single value, `PickedValues` that of several. The owner has
   * to answer by passing the new `value` or `values`.
   */
  events: { Picked: { value: string }; PickedValues: { values: readonly string[] } }
}
const Msg = tagged<SelectControlShape['messages']>()
const Event = tagged<SelectControlShape['events']>()

/** Chooses one of several values, or some of them. */
export const SelectControl = component<SelectControlShape>('SelectControl', {
  init: () => ({ open: false }),
  update: {
    // Sets the state and doesn't flip it, so a second request to open leaves an open list open.
    RequestedOpen: (model) => set(model, { open: true }),
    RequestedClose: (model) => set(model, { open: false }),
    // The pair holds the next model and the event that goes with it: one pick is all there is to
    // do, so the list closes in the same step.
    PickedItem: (model, { value }) => [set(model, { open: false }), Event.Picked({ value })],
    // The model stays as it is, and with it the open list, so that several values can be picked in
    // a row. It closes when `RequestedClose` comes.
    PickedItems: (model, { values }) => [model, Event.PickedValues({ values })],
  },
  view: ({ model, props, send }) => {
    // `block` is needed twice below: the wrapper must be as wide as its surroundings before the
    // button inside can be.
    const { items, variant = 'outline', size = 'sm', caret = 'chevrons-up-down', block, className } = props
    return (
      <Select
        open={model.open}
        value={props.value}
        values={props.values}
        items={items}
        alignItemWithTrigger={false}
        align="start"
        sideOffset={4}
        placeholder={props.placeholder}
        disabled={props.disabled}
        onRequestedOpen={() => send(Msg.RequestedOpen())}
        onRequestedClose={() => send(Msg.RequestedClose())}
        onPicked={({ value }) => send(Msg.PickedItem({ value }))}
        onPickedValues={({ values }) => send(Msg.PickedItems({ values }))}
      >
        {(select) => (
          <div class={block ? 'w-full' : 'inline-block'}>
            {select.trigger(
              <button
                type="button"
                class={className ? `vx-select-control ${className}` : 'vx-select-control'}
                aria-label={props.ariaLabel}
                data-variant={variant}
                data-size={size}
                data-pill={presentAttr(props.pill)}
                data-block={presentAttr(block)}
                data-invalid={presentAttr(props.invalid)}
                data-testid={props.testId}
              >
                {select.value(<span class="vx-select-value" />)}
                {select.icon(
                  <span class="vx-select-icon">
                    <Icon name={caret} size={caret === 'chevron-down' ? 12 : 14} />
                  </span>,
                )}
              </button>,
            )}
            {select.mounted &&
              select.positioner(
                <div class="vx-positioner">
                  {select.popup(
                    <div class="vx-select-popup">
                      {items.map(({ value, label }) =>
                        select.item(
                          <div key={value} class="vx-select-option">
                            <div>{label}</div>
                            {select.itemIndicator(
                              <span class="vx-select-icon">
                                <Icon name="check" size={14} />
                              </span>,
                              value,
                            )}
                          </div>,
                          value,
                        ),
                      )}
                    </div>,
                  )}
                </div>,
              )}
          </div>
        )}
      </Select>
    )
  },
})
