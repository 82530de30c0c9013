import path from 'node:path'
import type { FileAttachment } from '#shared/contracts/composer-payload.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { composePromptFromChips, LARGEST_WHOLE_PDF, MOST_WHOLE_PDFS } from '#shared/text/prompt-context.ts'
import { mostFiles } from '../../engine/turns/attachments.ts'
import type { PromptAttachment } from '../../engine/turns/prompt.ts'
import { picturePdf } from '../../tools/pdf/picture-pdf.ts'
import type { AttachedPdfs } from './attached-pdfs.ts'
import type { Prompt } from './read-prompt.ts'

/** Of a scan that goes along as pictures. */
const mostPages = 4
/** In letters a page. With as many, a model that sees no pictures misses little: browsers print short letters like drawings. */
const tellingText = 120

/** The prompt with the texts of its documents, and what goes along to be looked at: images, scans and small PDFs. */
export async function readDocuments(
  { files, images, text }: Prompt,
  pdfs: AttachedPdfs,
): Promise<{ text: string; attachments: readonly PromptAttachment[] }> {
  const documents: FileAttachment[] = []
  const attachments = [...images]
  let wholePdfs = 0
  for (const file of files) {
    const pdf = file.category === 'pdf' ? file.dataBase64 : undefined
    const document = file.extractedText === undefined && pdf ? await readText(file, pdf, pdfs) : file
    if (document.extractedText !== undefined) documents.push(document)
    if (!pdf) continue
    const pictures = await picturesOf(document, pdf, mostFiles - attachments.length)
    if (pictures.length > 0) attachments.push(...pictures)
    else if (wholePdfs < MOST_WHOLE_PDFS && attachments.length < mostFiles && bytesOf(pdf) <= LARGEST_WHOLE_PDF) {
      wholePdfs++
      const { mimeType, name } = file
      attachments.push({ name, mimeType, data: pdf, inText: isToldByText(document) })
    }
  }
  return {
    text: documents.length > 0 ? composePromptFromChips({ prompt: text, fileAttachments: documents }) : text,
    attachments,
  }
}

const isToldByText = ({ extractedText = '', likelyVisualOrScanned, pageCount = 1 }: FileAttachment) =>
  !likelyVisualOrScanned || extractedText.replace(wholeSyllable, '$&  ').length >= tellingText * pageCount

/** In these scripts a letter says as much as three of others. */
const wholeSyllable = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/gu

/** The pages of a short scan, which most models can look at. None where there is no room for them all. */
async function picturesOf(document: FileAttachment, pdf: string, room: number): Promise<PromptAttachment[]> {
  const { likelyVisualOrScanned, name, pageCount = 0 } = document
  if (!likelyVisualOrScanned || pageCount > Math.min(mostPages, room)) return []
  try {
    const pictures = await picturePdf(Buffer.from(pdf, 'base64'))
    return pictures.map((data, index) => ({
      name: `${path.parse(name).name}-page-${index + 1}.jpg`,
      mimeType: 'image/jpeg',
      data,
      ...(isToldByText(document) && { inText: true }),
    }))
  } catch (error) {
    logNonFatalError('desktop/ipc-router', error, 'picture-pdf-attachment')
    return []
  }
}

const bytesOf = (base64: string) => Buffer.byteLength(base64, 'base64')

/** In place of a text that can't be read stands the reason, so that the person hears it from the agent. */
async function readText(file: FileAttachment, base64: string, pdfs: AttachedPdfs): Promise<FileAttachment> {
  const bytes = Buffer.from(base64, 'base64')
  const document = { ...file, sizeBytes: file.sizeBytes || bytes.length }
  try {
    const { text, ...facts } = await pdfs.read(bytes)
    return { ...document, ...facts, extractedText: text }
  } catch (error) {
    logNonFatalError('desktop/ipc-router', error, 'inspect-pdf-attachment')
    const reason = messageOf(error)
    return { ...document, extractedText: `[The text could not be read: ${reason}]` }
  }
}
