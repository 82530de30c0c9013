import { extractPdfText } from './extract-pdf-text.ts'

/** What a person has attached, as text. */
export async function inspectPdfBuffer(
  pdf: Uint8Array,
  limits: { readonly maxPages: number; readonly maxChars: number },
) {
  const { engine, likelyVisualOrScanned, pageCount, pages, text, truncated } = await extractPdfText(pdf, limits)
  return { engine, pageCount, text, truncated: truncated || pages.length < pageCount, likelyVisualOrScanned }
}
