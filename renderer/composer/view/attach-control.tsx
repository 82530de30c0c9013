/*
 * Shows the attach button and gives the chosen files to its parent. With `allowFolder` the button
 * opens a menu of two entries; otherwise it opens the file picker directly. Both ways to files end
 * in the same hidden input, whose change becomes a message and then an event. The component
 * remembers only whether the menu is open; files and folder are the parent's business.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import { ATTACHMENT_ACCEPT } from '#shared/contracts/composer-payload.ts'
import { Menu } from '../../ui/headless/menu/menu.tsx'
import { amend } from '../../ui/headless/parts.ts'
import { isStrayClose } from '../../ui/headless/window-focus.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { buttonAttrs } from '../../ui/primitives/button.tsx'

/**
 * `ChoseFiles` stands here twice on purpose: the message goes from the view to this component's
 * own update, the event from there to the parent.
 */
interface AttachControlShape {
  props: {
    disabled?: boolean
    /** Why no files, or no images, can be attached. */
    title?: string
    /** The working folder can be chosen here too. */
    allowFolder?: boolean
  }
  /**
   * Matters only with `allowFolder`, since the plain button has no menu.
   */
  model: { open: boolean }
  messages: { ChangedOpen: { open: boolean }; ChoseFiles: { files: readonly File[] }; PickedFolder: {} }
  events: { ChoseFiles: { files: readonly File[] }; RequestedFolder: {} }
}
const Msg = tagged<AttachControlShape['messages']>()
const Event = tagged<AttachControlShape['events']>()

/** The button with which files get into the prompt. */
export const ComposerAttachControl = component<AttachControlShape>('ComposerAttachControl', {
  init: () => ({ open: false }),
  update: {
    ChangedOpen: (model, { open }) => set(model, { open }),
    // The files are passed on and not kept, so the model stays the same object.
    ChoseFiles: (model, { files }) => [model, Event.ChoseFiles({ files })],
    // Carries no path: it only tells the parent that a folder is wanted.
    PickedFolder: (model) => [model, Event.RequestedFolder()],
  },
  view: ({ model, props, send, ref }) => {
    const { disabled = false, title, allowFolder } = props
    // In the menu this only marks the trigger, which must still open because the folder can be
    // chosen while files can't. The plain button gets a real `disabled` as well.
    const filesDisabled = { 'data-disabled': disabled ? 'true' : undefined }
    // A hidden input can't be clicked by hand, so its picker is opened from code. Browsers allow
    // that only in answer to an act of the person, so call it straight from the click or pick, not
    // after a wait.
    const chooseFiles = () => ref('input').current?.click()
    // Shared by both buttons. The plain one spreads it first and sets `title` afterwards, so that
    // the reason for being disabled can replace `Attach`.
    const button = {
      ...buttonAttrs({
        color: 'secondary',
        variant: 'ghost',
        uniform: true,
        pill: true,
        className: 'vx-composer-attach',
      }),
      'aria-label': 'Attach',
      title: 'Attach',
      'data-testid': 'vx-attach-image-btn',
    }
    // The input stands outside the choice between menu and button, so it is there for both. The
    // menu is open exactly as the model says: a close that `isStrayClose` filters out sends no
    // message and so leaves it open.
    return (
      <>
        <input
          ref={ref('input')}
          type="file"
          hidden
          multiple
          accept={ATTACHMENT_ACCEPT}
          aria-label="Attach image"
          data-testid="vx-attach-image-input"
          disabled={disabled}
          onChange={({ currentTarget: input }) => {
            // Copied into an array before the value is cleared, as clearing also empties the
            // input's selection. A missing list becomes an empty array.
            const files = [...(input.files ?? [])]
            input.value = '' // so that the same file can be chosen again
            send(Msg.ChoseFiles({ files }))
          }}
        />
        {allowFolder ? (
          <Menu
            open={model.open}
            items={[
              { value: 'files', label: 'Attach file or image', disabled },
              { value: 'folder', label: 'Choose working folder' },
            ]}
            side="top"
            align="start"
            sideOffset={8}
            onRequestedOpen={() => send(Msg.ChangedOpen({ open: true }))}
            onRequestedClose={({ reason }) => isStrayClose(reason) || send(Msg.ChangedOpen({ open: false }))}
            onPicked={({ value }) => (value === 'files' ? chooseFiles() : send(Msg.PickedFolder()))}
          >
            {(menu) => (
              <>
                {amend(
                  menu.trigger(
                    <button {...button}>
                      <Icon name="plus" />
                    </button>,
                  ),
                  () => filesDisabled,
                )}
                {menu.positioner(
                  <div class="vx-positioner">
                    {menu.popup(
                      <div class="vx-menu-popup" data-testid="vx-attach-menu">
                        {menu.item(
                          <div class="vx-menu-item" data-testid="vx-attach-file-item" title={title}>
                            <span class="vx-menu-item-main">
                              <Icon name="paperclip" size={14} />
                              Attach file or image
                            </span>
                          </div>,
                          'files',
                        )}
                        {menu.item(
                          <div class="vx-menu-item" data-testid="vx-attach-folder-btn">
                            <span class="vx-menu-item-main">
                              <Icon name="folder" size={14} />
                              Choose working folder
                            </span>
                          </div>,
                          'folder',
                        )}
                      </div>,
                    )}
                  </div>,
                )}
              </>
            )}
          </Menu>
        ) : (
          <button
            type="button"
            {...button}
            {...filesDisabled}
            title={(disabled && title) || 'Attach'}
            disabled={disabled}
            onClick={chooseFiles}
          >
            <Icon name="plus" />
          </button>
        )}
      </>
    )
  },
})
