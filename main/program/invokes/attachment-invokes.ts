import type { AttachmentCalls } from '#shared/ipc/calls/attachments.ts'
import { textOf } from '#shared/json/fields.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

/** What a person is about to send with a prompt. */
export const attachmentInvokes = invokeFamily<AttachmentCalls, DesktopRuntime>({
  async ideMeasurePdf({ prompts }, { dataBase64 }) {
    const { pageCount, text, truncated } = await prompts.pdfs.read(Buffer.from(textOf(dataBase64) ?? '', 'base64'))
    return { pageCount, extractedChars: text.trim().length, truncated }
  },
})
