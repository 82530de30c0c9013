import type { FileAttachment } from '#shared/contracts/composer-payload.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { composePromptFromChips } from '#shared/text/prompt-context.ts'
import type { PromptAttachment } from '../../engine/turns/prompt.ts'
import type { Prompt } from './read-prompt.ts'

/** What can be read of a PDF without looking at it. */
export interface PdfText {
  readonly text: string
  /** There was more. */
  readonly truncated: boolean
  readonly pageCount: number
  readonly likelyVisualOrScanned: boolean
}

/** Fails for what is no PDF, and for an encrypted one. */
export type ReadPdf = (pdf: Uint8Array, limits: { maxPages: number; maxChars: number }) => Promise<PdfText>

const mostWholePdfs = 2
const largestWholePdf = 6 * 1024 * 1024
const readPart = { maxPages: 50, maxChars: 60_000 }

/** The prompt with the texts of its documents, and what goes along as it is: images and small PDFs. */
export async function readDocuments(
  { files, images, text }: Prompt,
  readPdf: ReadPdf,
): Promise<{ text: string; attachments: readonly PromptAttachment[] }> {
  const wholePdfs = files
    .filter(isSmallPdf)
    .slice(0, mostWholePdfs)
    .map(({ name, mimeType, dataBase64 = '' }) => ({ name, mimeType, data: dataBase64, inText: true }))
  const documents: FileAttachment[] = []
  for (const file of files) {
    if (file.extractedText !== undefined) documents.push(file)
    else if (file.category === 'pdf' && file.dataBase64) documents.push(await readText(file, file.dataBase64, readPdf))
  }
  return {
    text: documents.length > 0 ? composePromptFromChips({ prompt: text, fileAttachments: documents }) : text,
    attachments: [...images, ...wholePdfs],
  }
}

const isSmallPdf = ({ category, dataBase64 }: FileAttachment) =>
  category === 'pdf' && Boolean(dataBase64) && bytesOf(dataBase64!) <= largestWholePdf

const bytesOf = (base64: string) => Buffer.byteLength(base64, 'base64')

/** In place of a text that can't be read stands the reason, so that the person hears it from the agent. */
async function readText(file: FileAttachment, base64: string, readPdf: ReadPdf): Promise<FileAttachment> {
  const bytes = Buffer.from(base64, 'base64')
  const document = { ...file, sizeBytes: file.sizeBytes || bytes.length }
  try {
    const { text, ...facts } = await readPdf(bytes, readPart)
    return { ...document, ...facts, extractedText: text }
  } catch (error) {
    logNonFatalError('desktop/ipc-router', error, 'inspect-pdf-attachment')
    const reason = messageOf(error)
    return { ...document, extractedText: `[The text could not be read: ${reason}]` }
  }
}
