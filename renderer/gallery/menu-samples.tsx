/*
 * Shows three menus whose whole state lives in one model: a filtered one with checkboxes, radio
 * items and a submenu, one popup shared by several buttons, and one opened by the right mouse
 * button. The menus only ask to open, close or pick. Each request becomes a message, `update`
 * changes the model, and the view hands the result back as props. Open menus are told apart by
 * name, so a submenu can be open along with the menu it belongs to.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import { Menu } from '../ui/headless/menu/menu.tsx'
import type { MenuItem, MenuParts } from '../ui/headless/menu/shape.ts'
import { isStrayClose } from '../ui/headless/window-focus.ts'
import { Icon } from '../ui/icons/icon.tsx'
import { buttonAttrs } from '../ui/primitives/button.tsx'
import './menu-samples.css'

/** What else a menu can do than list a few actions. */

interface MenuSamplesShape {
  props: {}
  model: {
    /** The names of the menus that are open. */
    open: ReadonlyArray<string>
    /**
     * Empty when nothing is filtered, and then the separator is drawn too.
     */
    query: string
    /** Of the items that are checked. */
    shown: ReadonlyArray<string>
    /**
     * One value out of `orders`, so exactly one radio item is checked.
     */
    order: string
    /**
     * Empty until an action is picked; the area for the right mouse button then shows a hint.
     */
    last: string
    /** The button that the menu of the steps stands at. */
    step: string
  }
  messages: {
    Opened: { name: string }
    OpenedStep: { step: string }
    Closed: { name: string }
    Typed: { query: string }
    /**
     * `checked` is missing for plain actions, and `update` relies on that to tell them from
     * checkboxes.
     */
    Picked: { value: string; checked?: boolean }
  }
  events: {}
}
const Msg = tagged<MenuSamplesShape['messages']>()

const shows = [
  { value: 'hidden', label: 'Hidden files' },
  { value: 'sizes', label: 'Sizes' },
  { value: 'ignored', label: 'Files that git ignores', disabled: true },
]
/**
 * These values must not occur in the other lists, because `Picked` recognises an order by its
 * value alone.
 */
const orders = [
  { value: 'name', label: 'By name' },
  { value: 'newest', label: 'Newest first' },
  { value: 'largest', label: 'Largest first' },
]
const programs = [
  { value: 'editor', label: 'Editor' },
  { value: 'terminal', label: 'Terminal' },
  { value: 'browser', label: 'Browser' },
]
const fileActions = [
  { value: 'copy', label: 'Copy' },
  { value: 'rename', label: 'Rename' },
  { value: 'open', label: 'Open with' },
  { value: 'delete', label: 'Delete' },
]
/**
 * Each key is a button's label, its id and the value of `step` at once. Item values must differ
 * between steps too, since the menu gets them all in one list.
 */
const steps: Readonly<Record<string, ReadonlyArray<MenuItem>>> = {
  Draft: [
    { value: 'outline', label: 'Outline' },
    { value: 'write', label: 'Write' },
  ],
  Review: [
    { value: 'comments', label: 'Comments of the whole team' },
    { value: 'changes', label: 'Changes since yesterday' },
    { value: 'approve', label: 'Approve' },
    { value: 'reject', label: 'Ask for another draft' },
  ],
}

export const MenuSamples = component<MenuSamplesShape>('MenuSamples', {
  // `step` has to name a key of `steps` from the start, or the shared popup would be empty.
  init: () => ({ open: [], query: '', shown: ['sizes'], order: 'name', last: '', step: 'Draft' }),
  update: {
    // Taken out before it is added, so a name never stands twice. With "view" open, opening
    // "view-open" gives both, in that order.
    Opened: (model, { name }) => set(model, { open: [...model.open.filter((each) => each !== name), name] }),
    // Replaces the whole list, so other menus close. Moving from Draft to Review leaves "steps"
    // open and changes only what it shows.
    OpenedStep: (model, { step }) => set(model, { open: ['steps'], step }),
    // A name that is not open changes nothing, so a repeated request does no harm.
    Closed: (model, { name }) => set(model, { open: model.open.filter((each) => each !== name) }),
    Typed: (model, { query }) => set(model, { query }),
    Picked: (model, { value, checked }) => {
      // Comes first, because a radio item may bring `checked` as well and would otherwise end up
      // in `shown`.
      if (orders.some((order) => order.value === value)) return set(model, { order: value })
      // Actions, programs and the items of the steps end here: picking Copy sets `last` to "copy".
      if (checked === undefined) return set(model, { last: value })
      // Removed first in either case. Unchecking "sizes" leaves an empty list, and checking it
      // again adds it once, at the end.
      const others = model.shown.filter((each) => each !== value)
      return set(model, { shown: checked ? [...others, value] : others })
    },
  },
  view: ({ model, send }) => {
    const { query, shown, order, last, step } = model
    // The props that tie a menu to its name in the model. They are spread before a menu's own
    // props, so the menu of the steps can put its own `onRequestedOpen` in place of this one.
    const owned = (name: string) => ({
      open: model.open.includes(name),
      onRequestedOpen: () => send(Msg.Opened({ name })),
      // A close that counts as stray sends nothing, so the menu stays open.
      onRequestedClose: ({ reason }: { reason: string }) => isStrayClose(reason) || send(Msg.Closed({ name })),
      onPicked: (picked: { value: string; checked?: boolean }) => send(Msg.Picked(picked)),
    })
    // The submenu of programs, used in two menus. Its row is wrapped twice: as the item "open" of
    // the menu above, and as the trigger of this one. `parentItem` has to be that same value.
    // `name` must differ between the two uses, or both submenus would open together.
    const openWith = (above: MenuParts, name: string) => (
      <Menu key="open" {...owned(name)} parentItem="open" items={programs} sideOffset={6} alignOffset={-5}>
        {(menu) => [
          menu.submenuTrigger(
            above.item(
              <div class="vx-menu-item">
                <span class="vx-menu-item-main">
                  <Mark />
                  Open with
                </span>
                <Icon name="chevron-right" size={14} />
              </div>,
              'open',
            ),
          ),
          menu.positioner(
            <div class="vx-positioner">
              {menu.popup(
                <div class="vx-menu-popup sample-narrow">{programs.map((item) => plainItem(menu, item))}</div>,
              )}
            </div>,
          ),
        ]}
      </Menu>
    )

    // What the menu knows of its items, apart from how they are drawn below. The values must match
    // those given to `menu.item`. Whether an item is checked is worked out from the model each
    // time, so nothing has to be kept in step.
    const viewItems: ReadonlyArray<MenuItem> = [
      ...shows.map((item) => ({ ...item, kind: 'checkbox' as const, checked: shown.includes(item.value) })),
      ...orders.map((item) => ({ ...item, kind: 'radio' as const, checked: item.value === order })),
      { value: 'open', label: 'Open with' },
      { value: 'help', label: 'About menus', kind: 'link' },
    ]
    // In the menu of the steps, several triggers share one popup. The id of the button that asks
    // arrives as `triggerId` and becomes `step`, which picks the items to draw; without one, the
    // current step stays. `items` still lists those of both steps.
    return (
      <>
        <Menu
          {...owned('view')}
          items={viewItems}
          query={query}
          autoHighlight
          align="start"
          sideOffset={4}
          onRequestedQuery={(typed) => send(Msg.Typed(typed))}
        >
          {(menu) => [
            menu.trigger(
              <button {...buttonAttrs({ color: 'secondary', variant: 'outline', size: 'sm' })}>
                <span class="vx-btn-inner">
                  View
                  <Icon name="chevron-down" size={14} />
                </span>
              </button>,
            ),
            menu.positioner(
              <div class="vx-positioner">
                {menu.popup(
                  <div class="vx-menu-popup" style="width:240px;scroll-padding-top:38px">
                    <div class="sample-field">
                      <Icon name="search" size={14} />
                      {menu.input(<input placeholder="Filter" aria-label="Filter" />)}
                      {menu.clear(
                        <button type="button">
                          <Icon name="x" size={14} />
                        </button>,
                      )}
                    </div>
                    {menu.list(
                      <div>
                        {menu.group(
                          <div>
                            {menu.groupLabel(<div class="sample-heading">Show</div>, 'show')}
                            {shows.map((item) => plainItem(menu, item))}
                          </div>,
                          'show',
                        )}
                        {menu.group(
                          menu.radioGroup(
                            <div>
                              {menu.groupLabel(<div class="sample-heading">Order</div>, 'order')}
                              {orders.map((item) => plainItem(menu, item))}
                            </div>,
                          ),
                          'order',
                        )}
                        {query === '' && menu.separator(<div class="vx-menu-separator" />)}
                        {openWith(menu, 'view-open')}
                        {menu.item(
                          <a class="vx-menu-item" href="#menus-and-dialogs">
                            <span class="vx-menu-item-main">
                              <Mark />
                              About menus
                            </span>
                          </a>,
                          'help',
                        )}
                      </div>,
                    )}
                    {menu.empty(<div class="sample-empty">Nothing is called that.</div>)}
                  </div>,
                )}
              </div>,
            ),
          ]}
        </Menu>

        <Menu
          {...owned('steps')}
          items={Object.values(steps).flat()}
          triggerId={step}
          openOnHover
          align="start"
          sideOffset={4}
          onRequestedOpen={({ triggerId }) => send(Msg.OpenedStep({ step: triggerId ?? step }))}
        >
          {(menu) => [
            Object.keys(steps).map((name) =>
              menu.trigger(
                <button key={name} id={name} {...buttonAttrs({ color: 'secondary', variant: 'ghost', size: 'sm' })}>
                  <span class="vx-btn-inner">{name}</span>
                </button>,
              ),
            ),
            menu.positioner(
              <div class="vx-positioner">
                {menu.popup(
                  <div class="vx-menu-popup sample-moving">
                    {menu.viewport(<div>{steps[step]?.map((item) => plainItem(menu, item))}</div>)}
                  </div>,
                )}
              </div>,
            ),
          ]}
        </Menu>

        <Menu {...owned('file')} items={fileActions}>
          {(menu) => [
            menu.contextTrigger(
              <div class="sample-area">{last ? `Last chosen: ${last}` : 'Press here with the right mouse button'}</div>,
            ),
            menu.positioner(
              <div class="vx-positioner">
                {menu.popup(
                  <div class="vx-menu-popup sample-narrow">
                    {fileActions.map((item) =>
                      item.value === 'open' ? openWith(menu, 'file-open') : plainItem(menu, item),
                    )}
                  </div>,
                )}
              </div>,
            ),
          ]}
        </Menu>
      </>
    )
  },
})

/**
 * An empty mark for rows that are never checked, in the place where `plainItem` has its indicator.
 */
const Mark = () => <span class="sample-mark" />

/**
 * Draws a row for any kind of item. It reads no `checked` itself: the indicator gets the value,
 * and the menu knows the state from its `items`. So the plain entries of `shows` and `orders` are
 * enough here.
 */
const plainItem = (menu: MenuParts, { value, label }: MenuItem) =>
  menu.item(
    <div key={value} class="vx-menu-item">
      <span class="vx-menu-item-main">
        <span class="sample-mark">
          {menu.itemIndicator(
            <span>
              <Icon name="check" size={14} />
            </span>,
            value,
          )}
        </span>
        {label}
      </span>
    </div>,
    value,
  )
