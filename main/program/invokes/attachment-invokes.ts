/*
 * Measures a PDF before it is sent, so that a page can tell how many pages, characters and tokens
 * it would add.
 */
import type { AttachmentCalls } from '#shared/ipc/calls/attachments.ts'
import { textOf } from '#shared/json/fields.ts'
import { documentTokens } from '#shared/text/document-room.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

/** What a person is about to send with a prompt. */
export const attachmentInvokes = invokeFamily<AttachmentCalls, DesktopRuntime>({
  async ideMeasurePdf({ prompts }, { dataBase64 }) {
    // Missing data becomes an empty buffer, and the reader decides what that means.
    const { pageCount, truncated, ...pdf } = await prompts.pdfs.read(Buffer.from(textOf(dataBase64) ?? '', 'base64'))
    // Both counts are taken after trimming, so '  abc ' counts as 3 characters.
    const text = pdf.text.trim()
    return { pageCount, extractedChars: text.length, extractedTokens: documentTokens(text), truncated }
  },
})
