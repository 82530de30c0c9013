/*
 * Renders a titled dialog from the parts that the headless `Dialog` hands to its child function:
 * portal, backdrop, viewport, popup, title, description and close. Each part wraps the markup
 * given to it, so this code decides on structure and classes while `Dialog` gets the open state.
 * Whether the dialog is open is up to the caller, who is told through `onClose` when closing is
 * requested.
 */
import type { ComponentChildren } from 'preact'
import { Dialog } from '../headless/dialog/dialog.tsx'
import { isStrayClose } from '../headless/window-focus.ts'
import { Icon } from '../icons/icon.tsx'
import { buttonAttrs } from '../primitives/button.tsx'

export interface ModalDialogProps {
  readonly open: boolean
  readonly title: string
  /**
   * Belongs to the header: with `hideHeader` neither this nor the close button is rendered, while
   * the title stays for screen readers.
   */
  readonly description?: string
  /** Leaves the title to screen readers. */
  readonly hideHeader?: boolean
  readonly size?: 'sm' | 'md' | 'lg'
  readonly placement?: 'center' | 'top'
  readonly className?: string
  readonly testId?: string
  /**
   * Reports a request and closes nothing by itself: the dialog follows `open`, which the caller
   * has to change. Requests whose reason `isStrayClose` accepts don't get here.
   */
  readonly onClose: () => void
  readonly children?: ComponentChildren
}

/** A dialog that has to be dealt with before the page can be used again. */
export const ModalDialog = ({ open, title, description, onClose, children, ...look }: ModalDialogProps) => (
  <Dialog open={open} onRequestedClose={({ reason }) => isStrayClose(reason) || onClose()}>
    {(dialog) => (
      <span class="contents">
        {dialog.portal(
          <div class="vx-dialog-portal">
            {dialog.backdrop(<div class="vx-dialog-backdrop" />)}
            {dialog.viewport(
              <div class="vx-dialog-viewport" data-placement={look.placement ?? 'center'}>
                {dialog.popup(
                  <div
                    class={look.className ? `vx-dialog-popup ${look.className}` : 'vx-dialog-popup'}
                    data-size={look.size ?? 'md'}
                    data-testid={look.testId}
                  >
                    {look.hideHeader ? (
                      dialog.title(<h2 class="sr-only">{title}</h2>)
                    ) : (
                      <div class="vx-dialog-header">
                        <div class="vx-dialog-heading">
                          {dialog.title(<h2 class="vx-dialog-title">{title}</h2>)}
                          {description && dialog.description(<p class="vx-dialog-description">{description}</p>)}
                        </div>
                        {dialog.close(
                          <button {...closeButton}>
                            <Icon name="x" size={16} />
                          </button>,
                        )}
                      </div>
                    )}
                    <div class="vx-dialog-body">{children}</div>
                  </div>,
                )}
              </div>,
            )}
          </div>,
        )}
      </span>
    )}
  </Dialog>
)

/**
 * Doesn't depend on props, so one object serves all dialogs. It stands below its use, which works
 * because `ModalDialog` reads it only when it renders, after the module has loaded.
 */
const closeButton = {
  ...buttonAttrs({ color: 'secondary', variant: 'ghost', size: 'xs', uniform: true, className: 'vx-dialog-close' }),
  'aria-label': 'Close dialog',
  'data-testid': 'vx-dialog-close-btn',
}
