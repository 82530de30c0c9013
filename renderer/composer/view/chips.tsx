/*
 * Draws the chips for what goes with a prompt: references in one view, documents in the other.
 * Both shorten the visible text and keep the full name in the tooltip, and both end in the same
 * remove button, which calls back to the owner. Icons and hints come from tables and a switch by
 * kind, so the views themselves hold no state.
 */
import type {
  ContextChip,
  ContextChipKind,
  FileAttachment,
  FileAttachmentCategory,
} from '#shared/contracts/composer-payload.ts'
import { formatByteSize } from '#shared/text/format.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'
import type { PartRead } from '../intake/parts-read.ts'
import { truncateMiddle } from './truncate-middle.ts'

/**
 * Lengths in characters. Labels and file names are handed to `truncateMiddle`; a review comment is
 * cut at its end.
 */
const LONGEST_QUOTE = 44
const LONGEST_LABEL = 34
const LONGEST_FILE_NAME = 30
const LONGEST_COMMENT = 48

/**
 * Goes into the tooltip of a document that is read in part or not at all, unless an error takes
 * its place.
 */
const LONG_DOCUMENTS = 'A prompt has room for a few pages. Of files in its folder, an agent reads what it needs.'

/** Something that the prompt refers to. */
export const ContextChipView = ({ chip, onRemove }: { chip: ContextChip; onRemove: () => void }) => {
  const { kind, label, detail, meta = {} } = chip
  // Review chips have the kind `citation`, so only `meta.source` tells them from quotes. It is
  // asked before the kind when the icon is chosen.
  const isReview = meta.source === 'diff-review'
  const isWebPage = meta.source === 'web-reader'
  // A thumbnail is drawn only from an address that holds the image data itself; any other address
  // is left out and not loaded.
  return (
    <span
      class="vx-chip"
      title={detail ? `${label} — ${detail}` : label}
      data-testid="composer-context-chip"
      data-chip-id={chip.id}
      data-chip-kind={isWebPage ? 'web-source' : kind}
      data-chip-path={isReview ? meta.path : undefined}
      data-chip-url={isWebPage ? meta.url : undefined}
    >
      <Icon name={isReview ? 'message-square' : isWebPage ? 'globe' : chipKindIcon[kind]} size={14} />
      {meta.thumbDataUrl?.startsWith('data:image/') && <img src={meta.thumbDataUrl} alt={label} />}
      <span>{chipLabel(chip)}</span>
      {isReview && detail && (
        <small>{detail.length > LONGEST_COMMENT ? `${detail.slice(0, LONGEST_COMMENT)}…` : detail}</small>
      )}
      <RemoveButton name={label} testId="composer-context-chip-remove" onClick={onRemove} />
    </span>
  )
}

export function chipLabel({ kind, label }: Pick<ContextChip, 'kind' | 'label'>): string {
  // A quote from `chipFromCitation` can have 67 characters with its marks and ellipsis, so it is
  // shortened once more here.
  if (kind === 'citation') return truncateMiddle(label, LONGEST_QUOTE)
  const isMention = ['file', 'thread', 'model'].includes(kind)
  return truncateMiddle(isMention && !label.startsWith('@') ? `@${label}` : label, LONGEST_LABEL)
}

/**
 * The type asks for an entry for each kind, so a new kind doesn't compile without an icon.
 */
const chipKindIcon: Readonly<Record<ContextChipKind, IconName>> = {
  file: 'file-text',
  pr: 'git-pull-request',
  thread: 'message-square',
  session: 'terminal',
  model: 'sparkles',
  citation: 'quote',
  image: 'image',
  slash: 'command',
  attachment: 'paperclip',
  'preview-element': 'crosshair',
  'preview-region': 'square',
  'preview-annotation': 'pencil',
}

/**
 * The text for `all` is empty so that it drops out of the joined line and gives no reason in the
 * tooltip.
 */
const readInPart: Readonly<Record<PartRead, string>> = {
  all: '',
  beginning: 'only its beginning is read',
  nothing: "won't be read",
}

interface FileAttachmentChipProps {
  readonly file: FileAttachment
  readonly partRead: PartRead
  readonly onRemove: () => void
}

/** A document that goes with the prompt. */
export const FileAttachmentChipView = ({ file, partRead, onRemove }: FileAttachmentChipProps) => {
  const { name, mimeType, sizeBytes, category, status, pageCount = 0 } = file
  const size = formatByteSize(sizeBytes)
  // False when no page count is known, which the filter below removes. A count of 1 gives `1
  // page`, 3 gives `3 pages`.
  const pages = pageCount > 0 && `${pageCount} ${pageCount === 1 ? 'page' : 'pages'}`
  const cut = readInPart[partRead]
  const ready = [pages, size, cut].filter(Boolean).join(' · ')
  // An error comes before the hint about long documents. With neither, this is empty and the
  // tooltip keeps to one line.
  const reason = file.error || (cut && LONG_DOCUMENTS)
  // The keys are the values of `status`, which picks the text below. Size and pages appear only
  // under `ready`; the tooltip has them in each state.
  const state = { uploading: 'Extracting…', error: file.error || 'Failed', ready }
  return (
    <span
      class="vx-chip"
      title={`${name} (${mimeType}, ${size}${pages ? `, ${pages}` : ''})${reason ? `\n${reason}` : ''}`}
      data-testid="composer-file-attachment"
      data-chip-kind="attachment"
      data-file-category={category}
      data-file-status={status}
    >
      {status === 'uploading' ? <LoadingRing size={12} /> : <Icon name={fileCategoryIcon(category)} size={14} />}
      <span>{truncateMiddle(name, LONGEST_FILE_NAME)}</span>
      <small>{state[status]}</small>
      <RemoveButton name={name} testId="composer-file-attachment-remove" onClick={onRemove} />
    </span>
  )
}

function fileCategoryIcon(category: FileAttachmentCategory): IconName {
  switch (category) {
    case 'code':
      return 'file-code'
    case 'xlsx':
    case 'ods':
    case 'csv':
      return 'file-spreadsheet'
    case 'image':
      return 'image'
    case 'binary':
      return 'paperclip'
    // Categories without a case of their own, new ones included, get the text icon.
    default:
      return 'file-text'
  }
}

interface RemoveButtonProps {
  readonly name: string
  readonly testId: string
  readonly onClick: () => void
}

/**
 * Also used for the images above the prompt. The name is in the label because several such crosses
 * can stand side by side, and `type="button"` keeps a click from submitting a surrounding form.
 */
export const RemoveButton = ({ name, testId, onClick }: RemoveButtonProps) => (
  <button
    type="button"
    class="vx-chip-remove"
    aria-label={`Remove ${name}`}
    title={`Remove ${name}`}
    data-testid={testId}
    onClick={onClick}
  >
    <Icon name="x" size={14} />
  </button>
)
