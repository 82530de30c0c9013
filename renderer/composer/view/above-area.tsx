/*
 * Draws the rows above the prompt from the model and the props, and keeps no state of its own.
 * Most rows vanish by themselves once their part of the model is empty. A click changes nothing
 * directly: it goes out through `send` as a message, and the row changes when the updated model
 * comes back. The offer to read a web page is worked out from the prompt at each drawing, so it
 * follows the typing.
 */
import { readsPdfs } from '#shared/models/model-selection.ts'
import { previewDataUrl } from '../../base/images.ts'
import { mentionedModel } from '../../session/drafts.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'
import { findPartsRead } from '../intake/parts-read.ts'
import { firstHttpsUrl } from '../intake/web-reader.ts'
import { Msg } from '../model.ts'
import { ContextChipView, FileAttachmentChipView, RemoveButton } from './chips.tsx'
import type { ComposerParts } from './parts.ts'
import { showsVoiceBar, VoiceBar } from './voice.tsx'

/** What stands above the text: what is edited, heard, attached or wrong. */
export const ComposerAboveArea = ({ model, props, send }: ComposerParts) => (
  <div class="vx-composer-above">
    {model.editing && <EditingBanner send={send} />}
    {showsVoiceBar(props) && <VoiceBar props={props} send={send} />}
    <Chips model={model} props={props} send={send} />
    {model.pasteNotice && (
      <div class="vx-composer-row" role="status" data-testid="composer-paste-notice">
        <span>{model.pasteNotice}</span>
        <DismissButton label="Dismiss paste notice" onClick={() => send(Msg.DismissedPasteNotice())} />
      </div>
    )}
    <Images model={model} props={props} send={send} />
    {props.canReadPages && <PageReader model={model} send={send} />}
  </div>
)

/**
 * For the rows that can do without the props.
 */
type Parts = Pick<ComposerParts, 'model' | 'send'>

/**
 * Save sends the ordinary submit message. Its handler turns to the edit as long as `editing` is
 * set, and since `otherWay` is missing, it doesn't ask for the follow-up to be sent at once.
 */
const EditingBanner = ({ send }: Pick<Parts, 'send'>) => (
  <div class="vx-composer-row" data-testid="composer-editing-queued-banner">
    <span>Editing queued follow-up · Enter to save, Esc to cancel</span>
    <Button
      color="secondary"
      variant="ghost"
      size="2xs"
      testId="composer-cancel-queued-edit-btn"
      onClick={() => send(Msg.CancelledEditingQueued())}
    >
      Cancel
    </Button>
    <Button size="2xs" testId="composer-save-queued-edit-btn" onClick={() => send(Msg.RequestedSubmit())}>
      Save
    </Button>
  </div>
)

const Chips = ({ model, props, send }: ComposerParts) => {
  const { chips, fileAttachments, documentsInWork } = model
  // Documents still being extracted count too, or their progress chip would be missing until the
  // first other chip arrived.
  if (chips.length + fileAttachments.length + documentsInWork.length === 0) return null
  const mentioned = mentionedModel(chips)
  // A model mentioned in the prompt takes the place of the chosen one. If the list doesn't have
  // it, the token limit is unknown; that of the chosen model isn't used instead, as it would
  // belong to another model.
  const { contextTokens } = mentioned ? (props.models?.find(({ id }) => id === mentioned) ?? {}) : props
  // The result is read by index below, so it needs one entry for each file, in the order of
  // `fileAttachments`. The PDF ability and the token limit must come from the same model, or the
  // hints on the chips would describe neither.
  const partsRead = findPartsRead(fileAttachments, mentioned ? readsPdfs(mentioned) : props.readsPdfs, contextTokens)
  return (
    <div class="vx-composer-chips" data-testid="vx-composer-context-chips">
      {chips.map((chip) => (
        <ContextChipView key={chip.id} chip={chip} onRemove={() => send(Msg.RemovedChip({ id: chip.id }))} />
      ))}
      {fileAttachments.map((file, index) => (
        <FileAttachmentChipView
          key={file.id}
          file={file}
          partRead={partsRead[index]!}
          onRemove={() => send(Msg.RemovedFileAttachment({ id: file.id }))}
        />
      ))}
      {documentsInWork.length > 0 && (
        <span class="vx-chip" role="status">
          <LoadingRing size={12} />
          Extracting file…
        </span>
      )}
    </div>
  )
}

const Images = ({ model, props, send }: ComposerParts) => {
  const { attachments, imagesInWork, attachmentError } = model
  // The Settings button appears only when the error begins with this reason, so an error about
  // something else, such as a single image, doesn't lead there. The reason is tested for being
  // there first, because any text starts with an empty one.
  const { attachDisabledReason } = props
  // An error is enough to show the block, even with no image in it: a first image that fails would
  // otherwise leave no message.
  if (attachments.length + imagesInWork.length === 0 && !attachmentError) return null
  return (
    <div class="vx-composer-images" data-testid="vx-composer-attachments">
      {attachments.map((image) => (
        <span key={image.id} class="vx-composer-image" data-testid="vx-attachment-preview">
          <img src={previewDataUrl(image)} alt={image.name} />
          <RemoveButton
            name={image.name}
            testId="vx-remove-attachment-btn"
            onClick={() => send(Msg.RemovedAttachment({ id: image.id }))}
          />
        </span>
      ))}
      {imagesInWork.length > 0 && (
        <span role="status">
          <LoadingRing size={14} label="Reading images" />
        </span>
      )}
      {attachmentError && (
        <div class="vx-composer-row vx-composer-error" role="alert" data-testid="vx-attachment-error">
          <span>{attachmentError}</span>
          {props.canEnableAttach && attachDisabledReason && attachmentError.startsWith(attachDisabledReason) && (
            <Button color="secondary" variant="ghost" size="2xs" onClick={() => send(Msg.ClickedEnableAttach())}>
              Settings
            </Button>
          )}
          <DismissButton label="Dismiss image error" onClick={() => send(Msg.DismissedAttachmentError())} />
        </div>
      )}
    </div>
  )
}

/** Offers to attach what the first address in the prompt leads to. */
const PageReader = ({ model, send }: Parts) => {
  // Only one address is offered at a time. Once it is attached or taken out of the prompt, the
  // offer changes or goes.
  const link = firstHttpsUrl(model.prompt)
  // The address is looked for in both places where a chip may hold it. A pick from the preview has
  // it in `meta.url`, so such a chip also hides the offer for that page.
  if (!link || model.chips.some(({ meta, refId }) => meta?.url === link.url || refId === link.url)) return null
  // Compared with this very address: while another page is being read, the button for this one
  // stays enabled and shows no progress.
  const isReading = model.ingestingUrl === link.url
  return (
    <div>
      <Button
        color="secondary"
        variant="soft"
        size="sm"
        disabled={isReading}
        testId="vx-url-ingest-chip"
        attrs={{
          title: `Fetch clean text and attach ${link.url}`,
          'data-url': link.url,
          'data-loading': isReading ? 'true' : undefined,
        }}
        onClick={() => send(Msg.ClickedIngestUrl({ url: link.url }))}
      >
        {isReading ? <LoadingRing size={12} /> : <Icon name="globe" />}
        {isReading ? `Reading ${link.displayPath}…` : `Read & attach: ${link.displayPath}`}
      </Button>
    </div>
  )
}

/**
 * The button shows just a cross, so `label` gives it a name for screen readers and says which
 * message it dismisses.
 */
const DismissButton = ({ label, onClick }: { label: string; onClick: () => void }) => (
  <Button color="secondary" variant="ghost" size="3xs" uniform attrs={{ 'aria-label': label }} onClick={onClick}>
    <Icon name="x" />
  </Button>
)
