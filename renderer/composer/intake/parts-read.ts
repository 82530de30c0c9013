import type { FileAttachment } from '#shared/contracts/composer-payload.ts'
import { documentRoom, documentTokens, shareRoom } from '#shared/text/document-room.ts'
import { LARGEST_WHOLE_PDF, MOST_WHOLE_PDFS, PROMPT_DOCUMENT_BUDGET_CHARS } from '#shared/text/prompt-context.ts'

/** Of a document, by the model. */
export type PartRead = 'all' | 'beginning' | 'nothing'

/**
 * What a model will read of each document: what goes with the prompt, as far as there is room in the `contextTokens` that the
 * model holds.
 */
export function findPartsRead(
  files: readonly FileAttachment[],
  readsPdfs = false,
  contextTokens?: number,
): readonly PartRead[] {
  const sent = findPartsSent(files, readsPdfs)
  const sizes = sent.map(({ tokens }) => tokens)
  const read = shareRoom(sizes, documentRoom(contextTokens))
  return sent.map(({ part, tokens }, index) => (part === 'all' && read[index]! < tokens ? 'beginning' : part))
}

/**
 * The documents that the page has read share one budget, and the PDFs, which the host reads, another: first come, first
 * served. Whoever reads PDFs itself gets the first ones whole, beside their texts.
 */
function findPartsSent(
  files: readonly FileAttachment[],
  readsPdfs: boolean,
): readonly { part: PartRead; tokens: number }[] {
  const left = { page: PROMPT_DOCUMENT_BUDGET_CHARS, host: PROMPT_DOCUMENT_BUDGET_CHARS }
  let whole = readsPdfs ? MOST_WHOLE_PDFS : 0
  return files.map(({ error, extractedText, extractedChars = 0, extractedTokens = 0, sizeBytes, truncated }) => {
    const text = extractedText?.trim()
    const reader = text === undefined ? 'host' : 'page'
    const length = text?.length ?? extractedChars
    const sent = Math.min(left[reader], length)
    left[reader] -= sent
    const tokens =
      text === undefined ? Math.ceil((extractedTokens * sent) / (length || 1)) : documentTokens(text.slice(0, sent))
    if (reader === 'host' && sizeBytes <= LARGEST_WHOLE_PDF && whole > 0) {
      whole--
      return { part: error ? 'nothing' : 'all', tokens }
    }
    if (error || (sent === 0 && length > 0)) return { part: 'nothing', tokens }
    return { part: sent < length || truncated ? 'beginning' : 'all', tokens }
  })
}
