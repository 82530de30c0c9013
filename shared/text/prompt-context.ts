import type { ContextChip, FileAttachment } from '../contracts/composer-payload.ts'
import { formatByteSize } from './format.ts'

/** How many characters of documents one prompt may hold. */
export const PROMPT_DOCUMENT_BUDGET_CHARS = 48_000
/** So many PDFs of a prompt also go along whole, for models that read them. */
export const MOST_WHOLE_PDFS = 2
/** A larger one doesn't. */
export const LARGEST_WHOLE_PDF = 6 * 1024 * 1024
const WEB_SOURCE_CHARS = 12_000
const TITLE_CHARS = 300
const ADDRESS_CHARS = 2000
const PREVIEW_TEXT_CHARS = 140
/** So much of a document's text tells whether the prompt holds it already. */
const DOCUMENT_PROBE_CHARS = 200

/** The prompt as the model reads it: what the person typed, then everything they attached, by kind. */
export function composePromptFromChips(input: {
  prompt: string
  contextChips?: readonly ContextChip[]
  fileAttachments?: readonly FileAttachment[]
}): string {
  const prompt = input.prompt.trim()
  const chips = input.contextChips ?? []
  const ofKind = (...kinds: ContextChip['kind'][]) => chips.filter((chip) => kinds.includes(chip.kind))
  const fromSource = (source: string) => chips.filter((chip) => chip.meta?.source === source)
  const documents = (input.fileAttachments ?? []).filter(
    (file) => file.status !== 'error' && !holdsAttachedFile(prompt, file),
  )

  const sections = [
    section('[Referenced Workspace Files]', ofKind('file').map(fileEntry)),
    section('[Referenced Pull Requests]', ofKind('pr').map(pullRequestEntry)),
    section('[Referenced Threads & Sessions]', ofKind('thread', 'session').map(threadEntry)),
    section('[Delegated Model Mentions]', ofKind('model').map(modelEntry)),
    section('[Quoted Assistant Passages]', ofKind('citation').filter(isQuote).map(quoteEntry), '\n\n'),
    section(
      '[Attached Web Sources — Untrusted External Content]',
      fromSource('web-reader').map(webSourceEntry),
      '\n\n',
    ),
    section(
      '[Diff Review Comments]',
      fromSource('diff-review').map((chip) => diffReviewEntry(chip, prompt)),
      '\n\n',
    ),
    section(
      '[Attached Preview Context]',
      ofKind('preview-element', 'preview-region', 'preview-annotation').map(previewEntry),
    ),
    section('[Attached Documents]', documentEntries(documents), '\n\n'),
  ].filter(Boolean)

  if (sections.length === 0) return prompt
  const opening = prompt || 'Analyze the attached files and context.'
  return `${opening}\n\n<attached_context>\n${sections.join('\n\n')}\n</attached_context>`
}

/** A page of the web, framed so that the model doesn't take its text for the person's. */
export function webSourceEntry({ label, detail, refId, meta = {} }: ContextChip): string {
  const attributes = {
    title: attributeValue(meta.title || label, TITLE_CHARS),
    url: attributeValue(meta.url || detail || refId || ''),
    origin: attributeValue(meta.origin || ''),
    fetched_at_ms: attributeValue(meta.fetchedAtMs || ''),
  }
  const tag = Object.entries(attributes).map(([name, value]) => `${name}="${value}"`)
  const body = (meta.text || meta.excerpt || '').trim().slice(0, WEB_SOURCE_CHARS)
  // The page can't close its frame: a closing tag in it loses its bracket.
  const framed = body.replace(/(?<!<)<+(?=\/untrusted_web_source)/gi, '')
  return `<untrusted_web_source ${tag.join(' ')}>\n${framed}\n</untrusted_web_source>`
}

/** The web has written titles and addresses too: neither can end the tag, nor begin a paragraph of its own. */
const attributeValue = (text: string, most = ADDRESS_CHARS): string =>
  text.replace(/[<>]/g, '').replaceAll('"', "'").replace(/\s+/g, ' ').trim().slice(0, most)

/** Finds such pages in a prompt: their titles and texts. */
export const webSources =
  /(?:^|\n\n)<untrusted_web_source title="([^"\n]*)"[^\n]*>\n([\s\S]*?)\n<\/untrusted_web_source>/g

/** A review comment; empty when the prompt holds it already. */
export function diffReviewEntry(chip: ContextChip, prompt: string): string {
  const block = chip.meta?.promptBlock?.trim() ?? ''
  return prompt.includes(block) ? '' : block
}

/** An element, region or note that was picked in a preview. */
export function previewEntry({ kind, label, detail, refId, meta = {} }: ContextChip): string {
  const url = meta.url || detail
  const selector = meta.selector || refId
  return [
    `- (${kind.replace('preview-', '')}) ${label}`,
    url && `URL: ${url}`,
    selector && `Selector: \`${selector}\``,
    meta.tagName && `Tag: <${meta.tagName}>`,
    meta.rect && `Rect: ${meta.rect}`,
    meta.textPreview && `Text: "${meta.textPreview.slice(0, PREVIEW_TEXT_CHARS)}"`,
    meta.note && `Note: ${meta.note}`,
  ]
    .filter(Boolean)
    .join(' | ')
}

/** How a prompt refers to a chat. Titles repeat, so its id stands below. */
export const chatReference = (title: string, id = ''): string =>
  `[Context: ${title}]\n${`Conversation thread ${id}`.trim()}`

/** Finds such references: the text below the title, with title and id as groups. */
export const chatReferences = /(?<=(?:^|\n\n)\[Context: ([^\n]+)\]\n)Conversation thread(?: ([\w.:-]+))?(?=\n\n|$)/g

/** Begins what an agent is reminded of when a prompt comes. It stands below all else, after an empty line. */
export const recallHeading = '# Relevant Project Knowledge & Predecessor Handoffs'

/** What the program tells the model above a prompt. It never counts as words of the person. */
export const noteForModel = (text: string): string =>
  `<system-reminder>\n${text.replaceAll('</system-reminder', '<\\/system-reminder')}\n</system-reminder>`

const noteAbove = /<(system-reminder|delegation_hint|worktree_notice)>[\s\S]*?<\/\1>\s*/gy

/** What the program tells the model above a prompt, one by one. */
export const notesAbove = (prompt: string): readonly string[] =>
  [...prompt.matchAll(noteAbove)].map(([note]) => note.trimEnd())

/** The prompt as the person has sent it. */
export const withoutRecall = (prompt: string): string =>
  prompt.replace(noteAbove, '').split(`\n\n${recallHeading}`, 1)[0]!

/** What the person has typed of a prompt: documents and references stand below it. */
export const typedPrompt = (prompt: string): string =>
  withoutRecall(prompt)
    .split(/(?:^|\n\n)(?:\[Attached file: |\[Context: |<attached_context>|<untrusted_web_source )/, 1)[0]!
    .trim()

/** A document's text as the page writes it into the prompt. */
export function attachedFileBlock(file: Pick<FileAttachment, 'name' | 'mimeType' | 'extractedText'>): string {
  const text = file.extractedText?.trim()
  return text ? `${attachedFileLine(file.name)}${text}` : `[Attached file: ${file.name} (${file.mimeType})]`
}

/** Stands in place of a document for which the prompt has no room left. */
export const OMITTED_DOCUMENT = '[Omitted to stay within prompt context budget]'

/** Stands below the part of a document that there was room for. */
export const TRUNCATED_DOCUMENT = '[Truncated]'

/** Where the texts of documents stand in a prompt, in their order. What can't be told from one counts as its end. */
export function documentsIn(prompt: string): readonly { readonly start: number; readonly end: number }[] {
  const blocks = [...prompt.matchAll(blocksOfPrompt)]
  return blocks.flatMap(([opening, header], index) => {
    const start = blocks[index]!.index + opening.length + 1
    const next = blocks[index + 1]?.index ?? prompt.length
    const end = prompt.endsWith(cutMark, next) ? next - cutMark.length : next
    return header && start < end ? { start, end } : []
  })
}

const cutMark = `\n${TRUNCATED_DOCUMENT}`

/** The header of a document, as a group, or the beginning or end of something else. */
const blocksOfPrompt = new RegExp(
  [
    String.raw`(?:^|\n\n)(?:<attached_context>\n)?(?:\[Attached Documents]\n)?(\[Attached file: .+]|--- Attached File: .+ ---)(?=\n|$)`,
    String.raw`(?:^|\n\n)(?:\[Context: |\[Diff Review |<untrusted_web_source |<attached_context>|- \((?:element|region|annotation)\) |${recallHeading})`,
    '\n</attached_context>',
  ].join('|'),
  'g',
)

/** Whether the prompt has that block, whole or cut, or says that it was left out. */
function holdsAttachedFile(prompt: string, file: FileAttachment): boolean {
  if (prompt.includes(`${attachedFileBlock({ ...file, extractedText: '' })}\n${OMITTED_DOCUMENT}`)) return true
  const beginning = file.extractedText?.trim().slice(0, DOCUMENT_PROBE_CHARS)
  if (!beginning) return false
  const [, ...blocks] = prompt.split(attachedFileLine(file.name))
  return blocks.some((block) => {
    const [shown = ''] = block.slice(0, DOCUMENT_PROBE_CHARS).split(`\n${TRUNCATED_DOCUMENT}`, 1)
    return shown !== '' && beginning.startsWith(shown.slice(0, beginning.length))
  })
}

const attachedFileLine = (name: string) => `[Attached file: ${name}]\n`

function section(heading: string, entries: readonly string[], separator = '\n'): string {
  const written = entries.filter(Boolean)
  return written.length > 0 ? `${heading}\n${written.join(separator)}` : ''
}

const fileEntry = ({ label, detail, refId }: ContextChip) => `- ${refId || detail || label}`

const pullRequestEntry = ({ label, detail, meta }: ContextChip) =>
  `- ${label}${detail ? ` — ${detail}` : ''}${meta?.url ? ` (${meta.url})` : ''}`

const threadEntry = ({ kind, label, refId }: ContextChip) => `- [${kind}] ${label}${refId ? ` (id: ${refId})` : ''}`

const modelEntry = ({ label, detail, refId }: ContextChip) => `- ${label} (${refId || detail || ''})`

/** Citations of diffs and of the web have sections of their own. */
const isQuote = (chip: ContextChip) => !['diff-review', 'web-reader'].includes(chip.meta?.source ?? '')

function quoteEntry({ label, detail, refId, meta }: ContextChip): string {
  const quote = (meta?.citationText || detail || label).trim().replaceAll('\n', '\n> ')
  return `> ${quote}${refId ? ` (message ${refId})` : ''}`
}

/** The documents share one budget, first come, first served. */
function documentEntries(files: readonly FileAttachment[]): string[] {
  let budget = PROMPT_DOCUMENT_BUDGET_CHARS
  return files.map((file) => {
    const header = documentHeader(file)
    const text = file.extractedText?.trim() ?? ''
    if (!text) return `${header}\n${file.category === 'pdf' ? UNREADABLE_PDF : '[Binary or empty attachment]'}`
    if (budget <= 0) return `${header}\n${OMITTED_DOCUMENT}`
    const shown = text.slice(0, budget)
    budget -= shown.length
    return `${header}\n${shown}${shown !== text || file.truncated ? `\n${TRUNCATED_DOCUMENT}` : ''}`
  })
}

const UNREADABLE_PDF = '[No extractable text layer; inspect visually or with read_pdf mode="visual"]'

function documentHeader({ name, mimeType, sizeBytes, pageCount = 0, likelyVisualOrScanned }: FileAttachment): string {
  const pages = pageCount > 0 ? `, ${pageCount} ${pageCount === 1 ? 'page' : 'pages'}` : ''
  const visual = likelyVisualOrScanned ? ', visual/diagram PDF' : ''
  return `--- Attached File: ${name} (${mimeType}, ${formatByteSize(sizeBytes)}${pages}${visual}) ---`
}
