/*
 * Turns a diff comment, a pick from a page preview or a passage of a reply into a `ContextChip`.
 * The builders keep no state and make no ids: the caller's `id` is passed on. What is shown goes
 * into `label` and `detail`, what the chip points to into `refId`, and the remaining facts into
 * `meta`.
 */
import type { ContextChip, ImageAttachment } from '#shared/contracts/composer-payload.ts'
import { previewDataUrl } from '../../base/images.ts'
import type { DiffReviewComment } from '../../session/diff-comments.ts'

/** Chips that stand for something in another part of the page. */

const LONGEST_QUOTE = 64
const LONGEST_SNIPPET = 600

/**
 * `meta` keeps the whole snippet, while the copy inside `promptBlock` is cut. An empty snippet
 * leaves the `snippet` key out.
 */
export function chipFromDiffReview(review: DiffReviewComment): ContextChip {
  const { id, path, startLine, endLine, side, comment, codeSnippet } = review
  return {
    id,
    kind: 'citation',
    label: `${path}:${linesOf(review)}`,
    detail: comment,
    refId: path,
    meta: {
      source: 'diff-review',
      path,
      startLine: String(startLine),
      endLine: String(endLine),
      side,
      comment,
      ...(codeSnippet && { snippet: codeSnippet }),
      promptBlock: formatDiffReviewComment(review),
    },
  }
}

/** A comment as the agent reads it. */
function formatDiffReviewComment(review: DiffReviewComment): string {
  const { path, side, comment, codeSnippet = '' } = review
  const place = `[Diff Review ${path}:${linesOf(review)}] (${side})`
  // A snippet of nothing but white space counts as none, so the agent gets no empty code fence.
  if (!codeSnippet.trim()) return `${place} ${comment.trim()}`
  return `${place}\n\`\`\`\n${codeSnippet.slice(0, LONGEST_SNIPPET)}\n\`\`\`\nComment: ${comment.trim()}`
}

const linesOf = ({ startLine, endLine }: DiffReviewComment) =>
  startLine === endLine ? `L${startLine}` : `L${startLine}-L${endLine}`

/** Something that was picked in the preview of a page. */
export interface PreviewPick {
  readonly id: string
  readonly kind: 'element' | 'region' | 'annotation'
  readonly label: string
  readonly url: string
  readonly selector?: string
  readonly tagName?: string
  readonly textPreview?: string
  readonly note?: string
  /** In pixels. */
  readonly rect?: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
  readonly image?: ImageAttachment
}

export function chipFromPreviewPick({ id, kind, label, url, rect, image, ...told }: PreviewPick): ContextChip {
  // Without a `rect` all four become 0, but `rect` is tested again below, so these zeros are never
  // written.
  const [x, y, width, height] = [rect?.x, rect?.y, rect?.width, rect?.height].map((length = 0) => Math.round(length))
  return {
    id,
    kind: `preview-${kind}`,
    label,
    detail: url,
    ...(told.selector && { refId: told.selector }),
    meta: {
      url,
      ...told,
      ...(rect && { rect: `x=${x}, y=${y}, w=${width}, h=${height}` }),
      ...(image && { attachmentId: image.id, thumbDataUrl: previewDataUrl(image) }),
    },
  }
}

/** A passage of a reply. */
export function chipFromCitation(id: string, messageId: string, text: string): ContextChip {
  const citationText = text.trim()
  const line = citationText.replace(/\s+/g, ' ')
  // A line of 70 characters is shown as its first 64 and an ellipsis. `detail` has the full line,
  // and `citationText` also keeps the line breaks.
  const quote = line.length > LONGEST_QUOTE ? `${line.slice(0, LONGEST_QUOTE)}…` : line
  return {
    id,
    kind: 'citation',
    label: `“${quote}”`,
    detail: line,
    refId: messageId,
    meta: { citationText, messageId },
  }
}
