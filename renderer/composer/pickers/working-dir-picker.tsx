/*
 * Shows the working folder on a button and offers it, the recent folders and an item for browsing
 * in a menu. The component's own state is only whether the menu is open; the folder itself comes
 * in as a prop. Menu callbacks send messages, `update` answers them, and a pick closes the menu
 * and tells the owner through an event. The button names another folder only once the owner passes
 * a new `cwd`.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import { Menu } from '../../ui/headless/menu/menu.tsx'
import { isStrayClose } from '../../ui/headless/window-focus.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { buttonAttrs } from '../../ui/primitives/button.tsx'
import { workingDirDisplayPath, workingDirLabel } from './working-dir-label.ts'
import './working-dir-picker.css'

interface WorkingDirPickerShape {
  props: {
    /** The folder in which the agent works; empty when there is none yet. */
    cwd: string
    /**
     * Entries may have spaces around them, be empty, or repeat each other or `cwd`; the view
     * cleans them up.
     */
    recentCwds: readonly string[]
    disabled?: boolean
    testId?: string
  }
  model: { open: boolean }
  messages: { RequestedOpen: {}; RequestedClose: {}; PickedItem: { value: string } }
  events: { RequestedBrowse: {}; SelectedDirectory: { path: string } }
}
const Msg = tagged<WorkingDirPickerShape['messages']>()
/**
 * In this module `Event` means these outgoing events and hides the DOM's own class of that name.
 */
const Event = tagged<WorkingDirPickerShape['events']>()

/** Stands for the item that asks for another folder. */
const BROWSE = '__vx_pick_working_dir__'

/** Names the folder in which the agent works and lets the person choose another one. */
export const WorkingDirPicker = component<WorkingDirPickerShape>('WorkingDirPicker', {
  init: () => ({ open: false }),
  update: {
    RequestedOpen: (model) => set(model, { open: true }),
    RequestedClose: (model) => set(model, { open: false }),
    // Folders and the browse item arrive through the same `value`, so BROWSE must never equal a
    // folder's path. The pair returned is the next model and the event for the owner.
    PickedItem: (model, { value }) => [
      set(model, { open: false }),
      value === BROWSE ? Event.RequestedBrowse() : Event.SelectedDirectory({ path: value }),
    ],
  },
  view: ({ model, props, send }) => {
    const { recentCwds, disabled = false, testId = 'working-dir-trigger' } = props
    const cwd = props.cwd.trim()
    // Trimming comes before the Set, so that '/b ' and '/b' count as one. A Set keeps first
    // places, which puts the current folder on top, and the filter drops an empty one: '/a' with
    // ['/b ', '/a', ''] gives ['/a', '/b'].
    const folders = [...new Set([cwd, ...recentCwds.map((folder) => folder.trim())])].filter(Boolean)
    // An empty `cwd` has an empty display path, so the tooltip and the spoken label fall back to
    // the invitation.
    const title = workingDirDisplayPath(cwd) || 'Choose working directory'
    // The choices appear twice, as `items` with their labels and as the elements drawn through
    // `menu.item`, tied by the same values; a change to one needs the other. `disabled` hides an
    // open menu without changing the model. A close request whose reason `isStrayClose` accepts
    // sends no message, so the menu stays open.
    return (
      <Menu
        open={model.open && !disabled}
        items={[
          ...folders.map((folder) => ({ value: folder, label: workingDirLabel(folder) })),
          { value: BROWSE, label: 'Choose folder…' },
        ]}
        side="top"
        align="start"
        sideOffset={6}
        disabled={disabled}
        onRequestedOpen={() => send(Msg.RequestedOpen())}
        onRequestedClose={({ reason }) => isStrayClose(reason) || send(Msg.RequestedClose())}
        onPicked={({ value }) => send(Msg.PickedItem({ value }))}
      >
        {(menu) => (
          <div class="inline-block">
            {menu.trigger(
              <button
                {...buttonAttrs({ color: 'secondary', variant: 'ghost', size: 'xs', className: 'vx-cwd-trigger' })}
                title={title}
                aria-label={`Working directory: ${title}`}
                data-testid={testId}
              >
                <span class="vx-btn-inner">
                  <Icon name="folder" size={14} />
                  <span class="vx-cwd-name">{workingDirLabel(cwd)}</span>
                  <Icon name="chevron-down" size={14} />
                </span>
              </button>,
            )}
            {menu.mounted &&
              menu.positioner(
                <div class="vx-positioner">
                  {menu.popup(
                    <div class="vx-menu-popup" data-testid="working-dir-popup">
                      {menu.group(
                        <div>
                          {menu.groupLabel(<div class="vx-cwd-heading">Working directory</div>, 'folders')}
                          {folders.map((folder) => menu.item(folderItem(folder, folder === cwd), folder))}
                        </div>,
                        'folders',
                      )}
                      {folders.length > 0 && menu.separator(<div class="vx-menu-separator" />)}
                      {menu.item(
                        <div class="vx-menu-item" data-testid="working-dir-browse">
                          <span class="vx-menu-item-main">
                            <Icon name="folder-plus" size={14} />
                            Choose folder…
                          </span>
                        </div>,
                        BROWSE,
                      )}
                    </div>,
                  )}
                </div>,
              )}
          </div>
        )}
      </Menu>
    )
  },
})

/**
 * Draws one folder of the menu; the check and the active mark go to the one equal to the trimmed
 * `cwd`.
 */
const folderItem = (folder: string, isCurrent: boolean) => {
  // The path is left out of the row where it says no more than the label, as with '~' or '/'.
  const [label, path] = [workingDirLabel(folder), workingDirDisplayPath(folder)]
  // The key is the full folder, which occurs once in the list; labels can repeat, as for '/a/app'
  // and '/b/app'.
  return (
    <div key={folder} class="vx-menu-item" title={path} data-active={isCurrent ? 'true' : undefined}>
      <span class="vx-menu-item-main">
        <Icon name="folder" size={14} />
        <span class="vx-cwd-item">
          {label}
          {path !== label && <small>{path}</small>}
        </span>
      </span>
      {isCurrent && <Icon name="check" size={14} label="Current" />}
    </div>
  )
}
