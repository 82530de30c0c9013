import type { ContextChip, FileAttachment, ImageAttachment } from '#shared/contracts/composer-payload.ts'
import {
  attachedFileBlock,
  chatReference,
  diffReviewEntry,
  OMITTED_DOCUMENT,
  PROMPT_DOCUMENT_BUDGET_CHARS,
  previewEntry,
  TRUNCATED_DOCUMENT,
  webSourceEntry,
} from '#shared/text/prompt-context.ts'
import type { Draft } from '../../session/drafts.ts'
import { type AttachedText, readPrompt } from '../../session/prompt-parts.ts'
import type { AppMessage } from '../model/transcript.ts'

/** What a prompt is made of, as the person gave it. */
export interface PromptParts {
  readonly text: string
  readonly fileAttachments?: readonly FileAttachment[]
  readonly chips?: readonly ContextChip[]
}

/**
 * The text that the agent reads: what was typed, then documents and references. A document that the text holds already,
 * because an old prompt is sent again, isn't written twice.
 */
export function composePromptText({ text, fileAttachments = [], chips = [] }: PromptParts): string {
  const prompt = text.trim()
  const documents = fileAttachments.filter(({ status }) => status !== 'error')
  return [prompt, ...fileBlocks(prompt, documents), ...chips.map((chip) => chipBlock(prompt, chip))]
    .filter(Boolean)
    .join('\n\n')
    .trim()
}

/** So much of a document's block tells whether the prompt has it. */
const PROBE_CHARS = 200

/** All documents share one budget, first come, first served. */
function fileBlocks(prompt: string, files: readonly FileAttachment[]): readonly string[] {
  let budget = PROMPT_DOCUMENT_BUDGET_CHARS
  return files.map((file) => {
    const text = file.extractedText?.trim() ?? ''
    const shown = text.slice(0, budget)
    const block = attachedFileBlock({ ...file, extractedText: shown })
    budget -= shown.length
    if (prompt.includes(block.slice(0, PROBE_CHARS))) return ''
    if (text && !shown) return `${block}\n${OMITTED_DOCUMENT}`
    return text && (shown !== text || file.truncated) ? `${block}\n${TRUNCATED_DOCUMENT}` : block
  })
}

function chipBlock(prompt: string, chip: ContextChip): string {
  if (chip.meta?.source === 'web-reader') return webSourceEntry(chip)
  if (chip.meta?.source === 'diff-review') return diffReviewEntry(chip, prompt)
  if (chip.kind.startsWith('preview-')) return previewEntry(chip)
  const label = chip.label.trim()
  if (chip.kind === 'thread') return chatReference(label, chip.refId)
  const detail = chip.detail?.trim()
  if (detail) return `[Context: ${label}]\n${detail}`
  return label && `[Context: ${label}]`
}

/** A prompt of the transcript as it was written, to change it and send it once more. */
export function readSentPrompt({ id, text, attachments = [], fileAttachments = [] }: AppMessage): Draft {
  const { typed, attached } = readPrompt(text, attachments.length)
  const known = new Set(fileAttachments.map(({ name }) => name))
  const texts = attached.map((entry, index) => ({ ...entry, id: `${id}-${index}` }))
  return {
    prompt: typed,
    chips: texts.filter(({ kind }) => kind !== 'file').map(chipOf),
    attachments,
    // Of those that came as text the host keeps nothing else.
    fileAttachments: [
      ...fileAttachments,
      ...texts.filter(({ kind, name }) => kind === 'file' && !known.has(name)).map(documentOf),
    ],
  }
}

/**
 * Tells whether a draft is still the prompt that it came from: once they were sent, files and mentions have other ids, and the
 * host has added pictures.
 */
export function wordsAndNames({ prompt, chips, attachments, fileAttachments }: Draft): string {
  const names = [...withoutPages(attachments, fileAttachments), ...fileAttachments].map(({ name }) => name)
  return JSON.stringify([prompt.trim(), ...[...chips.map(({ label }) => label), ...names].sort()])
}

/** Pictures of the pages of a scan were made by the host, which still has them. */
export function withoutPages(
  pictures: readonly ImageAttachment[] = [],
  documents: readonly { readonly name: string }[],
): readonly ImageAttachment[] {
  const pages = documents.map(({ name }) => `${name.replace(/\.pdf$/i, '')}-page-`)
  return pictures.filter(({ name }) => !pages.some((page) => name.startsWith(page)))
}

type IdentifiedText = AttachedText & { readonly id: string }

const chipOf = ({ id, kind, name, text }: IdentifiedText): ContextChip =>
  kind === 'page'
    ? { id, kind: 'citation', label: name, meta: { source: 'web-reader', title: name, text } }
    : { id, kind: 'file', label: name, detail: text }

const documentOf = ({ id, name, text }: IdentifiedText): FileAttachment => ({
  id,
  name,
  mimeType: 'text/plain',
  category: 'text',
  status: 'ready',
  sizeBytes: new Blob([text]).size,
  extractedText: text,
  extractedChars: text.length,
})
