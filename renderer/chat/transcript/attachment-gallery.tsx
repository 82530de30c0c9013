/*
 * Shows images as a row of small buttons and enlarges the one that is clicked in a dialog. A click
 * sends `Expanded` with the image's id, the model keeps that id, and the view looks the image up
 * again in the current props at each drawing. Whatever asks the dialog to close sends `Closed`,
 * which only lowers the flag.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import type { ImageAttachment } from '#shared/contracts/composer-payload.ts'
import { imageDataUrl } from '../../base/images.ts'
import { Dialog } from '../../ui/headless/dialog/dialog.tsx'
import { Icon } from '../../ui/icons/icon.tsx'

interface MessageAttachmentGalleryShape {
  /**
   * Ids have to be unique within one message: they are the keys of the buttons, and the lookup
   * takes the first image that matches.
   */
  props: { attachments: readonly ImageAttachment[] }
  /** The image that was enlarged last stays while its preview fades out. */
  model: { expandedId: string | null; isExpanded: boolean }
  messages: { Expanded: { id: string }; Closed: {} }
  events: {}
}
const Msg = tagged<MessageAttachmentGalleryShape['messages']>()

/** The images of a prompt, and a preview of one of them as large as the window. */
export const MessageAttachmentGallery = component<MessageAttachmentGalleryShape>('MessageAttachmentGallery', {
  init: () => ({ expandedId: null, isExpanded: false }),
  update: {
    // Sets both at once, so the dialog never opens on the image of an earlier click.
    Expanded: (model, { id }) => set(model, { expandedId: id, isExpanded: true }),
    // Leaves `expandedId` alone: with null here, the picture and its title would vanish before the
    // preview has faded.
    Closed: (model) => set(model, { isExpanded: false }),
  },
  view: ({ model, props: { attachments }, send }) => {
    // Undefined before the first click, and also when the enlarged image is no longer among the
    // attachments. The dialog then counts as closed even if `isExpanded` is still true.
    const expanded = attachments.find(({ id }) => id === model.expandedId)
    return (
      <div class="vx-msg-attachments-wrap" data-testid="message-attachments">
        <div class="vx-msg-attachments" data-single={attachments.length === 1 ? 'true' : undefined}>
          {attachments.map((image) => (
            <button
              key={image.id}
              type="button"
              class="vx-msg-attachment"
              aria-label={`View ${image.name}`}
              title={image.name}
              data-testid="message-attachment-thumb"
              onClick={() => send(Msg.Expanded({ id: image.id }))}
            >
              <img
                src={imageDataUrl(image)}
                alt={image.name}
                width={image.width}
                height={image.height}
                loading="lazy"
              />
            </button>
          ))}
        </div>
        <Dialog open={model.isExpanded && expanded !== undefined} onRequestedClose={() => send(Msg.Closed())}>
          {(dialog) => (
            <>
              {dialog.portal(
                <div class="vx-dialog-portal">
                  {dialog.backdrop(<div class="vx-dialog-backdrop" />)}
                  {dialog.popup(
                    <div class="vx-lightbox" data-testid="attachment-lightbox">
                      {dialog.title(<h2 class="sr-only">{expanded?.name}</h2>)}
                      {dialog.close(
                        <button type="button" class="vx-lightbox-close" aria-label="Close preview">
                          <Icon name="x" />
                          {expanded && <img src={imageDataUrl(expanded)} alt={expanded.name} />}
                        </button>,
                      )}
                    </div>,
                  )}
                </div>,
              )}
            </>
          )}
        </Dialog>
      </div>
    )
  },
})
