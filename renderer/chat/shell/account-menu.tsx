/*
 * Draws the account button of the sidebar and the menu above it: the person or team, the
 * workspaces, the entries and the way in or out. Workspaces and actions go through one menu whose
 * values are plain strings, so workspace ids carry a prefix on the way in and lose it in
 * `PickedItem`. That message closes the menu and tells the parent either `Picked` or
 * `PickedWorkspace`. Whether the menu is open is the single thing remembered here; who is signed
 * in and which team is active come from the props.
 */
import type { VNode } from 'preact'
import { component, set, tagged } from '#platform/page/index.ts'
import { Menu } from '../../ui/headless/menu/menu.tsx'
import type { MenuParts } from '../../ui/headless/menu/shape.ts'
import { presentAttr } from '../../ui/headless/parts.ts'
import { isStrayClose } from '../../ui/headless/window-focus.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { type AccountEntry, type AccountFigures, accountMenu } from './account-entries.ts'

/** The `value` of an entry, or the way into or out of the account. */
export type AccountAction = string

/**
 * The id becomes part of a menu value and of a test id, and must differ from `PERSONAL`.
 */
export interface Workspace {
  readonly id: string
  readonly label: string
}

interface AccountMenuShape {
  props: AccountFigures & {
    userLabel: string
    userEmail?: string
    creditsTestId?: string
    appVersion?: string
    /** When left out, those that are always there. */
    entries?: readonly AccountEntry[]
    /**
     * Decides which single entry closes the menu. The parent has to react to the same word when it
     * comes back as the action.
     */
    authAction: 'sign-in' | 'sign-out'
    /** Teams in whose name the person can work. */
    workspaces?: readonly Workspace[]
    /** Null for the person's own. */
    activeWorkspaceId?: string | null
    testId?: string
  }
  model: { open: boolean }
  messages: { RequestedOpen: {}; RequestedClose: {}; PickedItem: { value: string } }
  /**
   * A null `id` means that the person works in their own name again.
   */
  events: { Picked: { action: AccountAction }; PickedWorkspace: { id: string | null } }
}
const Msg = tagged<AccountMenuShape['messages']>()
const Event = tagged<AccountMenuShape['events']>()

/**
 * Without `message`, because the menu reports a value and leaves it to the parent to act. This
 * lets the ways in and out stand beside the real entries.
 */
type Item = Pick<AccountEntry, 'value' | 'label' | 'icon' | 'detail'>

/**
 * No entry may have a value that begins with this, or picking it would be reported as a change of
 * workspace.
 */
const TEAM_PREFIX = '__ws__:'
/**
 * Stands in for null, which a menu value cannot express.
 */
const PERSONAL = '__personal__'

/** Who is signed in, and what concerns them and the program as a whole. */
export const SidebarAccountMenu = component<AccountMenuShape>('SidebarAccountMenu', {
  init: () => ({ open: false }),
  update: {
    RequestedOpen: (model) => set(model, { open: true }),
    RequestedClose: (model) => set(model, { open: false }),
    // `__ws__:t1` is reported as workspace `t1`, `__ws__:__personal__` as workspace null, and
    // `billing` as the action `billing`. In each case the menu is closed in the same step.
    PickedItem: (model, { value }) => {
      const closed = set(model, { open: false })
      if (!value.startsWith(TEAM_PREFIX)) return [closed, Event.Picked({ action: value })]
      const id = value.slice(TEAM_PREFIX.length)
      return [closed, Event.PickedWorkspace({ id: id === PERSONAL ? null : id })]
    },
  },
  view: ({ model, props, send }) => {
    const { workspaces = [], activeWorkspaceId, creditsBadge, appVersion } = props
    // An active id that is not among the workspaces finds nothing; the person's own name is then
    // shown and Personal gets the check mark.
    const team = workspaces.find(({ id }) => id === activeWorkspaceId)
    // Personal is put in front only when there is a team to choose besides it. Otherwise the list
    // is empty and its separator is left out as well.
    const teams = workspaces.length > 0 ? [{ id: PERSONAL, label: 'Personal' }, ...workspaces] : []
    const { entries = alwaysThere } = props
    const way = waysOfAccount[props.authAction]
    const name = team?.label ?? props.userLabel
    // A label that is itself the email is not repeated below.
    const email = props.userEmail === props.userLabel ? undefined : props.userEmail
    // In a team the person moves to the second line, as `label · email`, because the first shows
    // the team. Outside a team the email stands there alone, or nothing.
    const subtitle = team ? [props.userLabel, email].filter(Boolean).join(' · ') : email
    // `items` and the drawn rows are built from the same lists in the same order, with the same
    // values. Whoever adds a row to the popup has to add it to `items` too. A close that
    // `isStrayClose` recognises is ignored and the menu stays open.
    return (
      <Menu
        open={model.open}
        items={[...teams.map(({ id, label }) => ({ value: TEAM_PREFIX + id, label })), ...entries, way]}
        side="top"
        align="start"
        sideOffset={6}
        onRequestedOpen={() => send(Msg.RequestedOpen())}
        onRequestedClose={({ reason }) => isStrayClose(reason) || send(Msg.RequestedClose())}
        onPicked={({ value }) => send(Msg.PickedItem({ value }))}
      >
        {(menu) => (
          <>
            {menu.trigger(
              <button
                type="button"
                class="vx-account-trigger"
                aria-label={creditsBadge ? `${name} (${creditsBadge})` : name}
                title={subtitle ?? name}
                data-testid={props.testId ?? 'sidebar-account-menu-trigger'}
              >
                <StatusRing decorative />
                <span class="vx-account-name">{name}</span>
                {creditsBadge && (
                  <span class="vx-account-credits" data-testid={props.creditsTestId}>
                    {creditsBadge}
                  </span>
                )}
              </button>,
            )}
            {menu.positioner(
              <div class="vx-positioner">
                {menu.popup(
                  <div class="vx-menu-popup vx-account-popup" data-testid="sidebar-account-menu-popup">
                    <div class="vx-account-who">
                      <strong>{name}</strong>
                      {subtitle && <span>{subtitle}</span>}
                    </div>
                    {menu.separator(<div class="vx-menu-separator" />)}
                    {teams.map((workspace) => workspaceItem(menu, workspace, workspace.id === (team?.id ?? PERSONAL)))}
                    {teams.length > 0 && menu.separator(<div class="vx-menu-separator" />)}
                    {entries.map((entry) => actionItem(menu, entry, props))}
                    {menu.separator(<div class="vx-menu-separator" />)}
                    {actionItem(menu, way, props)}
                    {appVersion && (
                      <div class="vx-account-version" title={appVersion} data-testid="sidebar-account-menu-version">
                        {appVersion}
                      </div>
                    )}
                  </div>,
                )}
              </div>,
            )}
          </>
        )}
      </Menu>
    )
  },
})

/**
 * Entries with a condition need the program's model to judge it, which this component does not
 * get, so they are left out unless the parent passes its own list.
 */
const alwaysThere = accountMenu.filter(({ isShown }) => !isShown)

/**
 * Both have the shape of an entry, so `actionItem` draws them too; it gives the danger style to
 * the value `sign-out`.
 */
const waysOfAccount: Readonly<Record<'sign-in' | 'sign-out', Item>> = {
  'sign-in': { value: 'sign-in', label: 'Log in', icon: 'cloud' },
  'sign-out': { value: 'sign-out', label: 'Log out', icon: 'log-out' },
}

/**
 * The value at the end has to be put together just as in `items`. The test id says `personal`
 * instead of the internal marker.
 */
const workspaceItem = (menu: MenuParts, { id, label }: Workspace, isActive: boolean): VNode =>
  menu.item(
    <div
      key={id}
      class="vx-menu-item"
      data-active={presentAttr(isActive)}
      data-testid={`account-menu-workspace-${id === PERSONAL ? 'personal' : id}`}
    >
      <span class="vx-menu-item-main">
        <Icon name={id === PERSONAL ? 'user' : 'users'} size={14} />
        <span class="vx-menu-item-label">{label}</span>
      </span>
      {isActive && <Icon name="check" size={14} />}
    </div>,
    TEAM_PREFIX + id,
  )

const actionItem = (menu: MenuParts, { value, label, icon, detail }: Item, known: AccountFigures): VNode => {
  // The detail is worked out at each drawing from the current figures: an available update gives
  // `Update`, and no credits give no text and no element.
  const detailText = detail?.(known)
  return menu.item(
    <div
      key={value}
      class={value === 'sign-out' ? 'vx-menu-item vx-menu-item-danger' : 'vx-menu-item'}
      data-testid={`account-menu-item-${value}`}
    >
      <span class="vx-menu-item-main">
        <Icon name={icon} size={14} />
        <span class="vx-menu-item-label">{label}</span>
      </span>
      {detailText && <span class="vx-menu-item-detail">{detailText}</span>}
    </div>,
    value,
  )
}
