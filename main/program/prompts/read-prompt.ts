import { Schema } from 'effect'
import { type FileAttachment, FileAttachmentCategory, ImageMimeType } from '#shared/contracts/composer-payload.ts'
import type { PageMessage, RecallEntry } from '#shared/ipc/events.ts'
import { listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { isTextOnlyModelSelection } from '#shared/models/model-selection.ts'
import { redactCloudTunnelInvites } from '#shared/net/cloud-invite.ts'
import { FILE_ANALYSIS_PROMPT, imageAnalysisPrompt } from '#shared/text/attachment-prompts.ts'
import type { PromptAttachment } from '../../engine/turns/prompt.ts'

/** A prompt as a person sent it, ready to wait for its turn. */
export interface Prompt {
  /** Goes into the running turn. */
  readonly steers: boolean
  /** Empty for the conversation that the window shows. */
  readonly conversationId: string
  readonly text: string
  readonly model: string
  readonly images: readonly PromptAttachment[]
  readonly files: readonly FileAttachment[]
  readonly bypassFastPath: boolean
  /** After a failure. */
  readonly isRetry: boolean
  /** Its answer to this prompt wasn't enough. */
  readonly escalateFastPathRuleId: string | undefined
  readonly recall: readonly RecallEntry[]
  /** As its window calls the turn that begins with it. */
  readonly turnId: string | undefined
  /** The person has another chat before them. */
  readonly isBehind: boolean
}

const mostImages = 4
/** Of its base64 text. */
const longestImage = 512 * 1024
const longestName = 128

/** Null when the message says nothing. */
export function readPrompt(message: PageMessage, model: string): Prompt | null {
  const images = isTextOnlyModelSelection(model) ? [] : listOf(message.attachments, readImage).slice(0, mostImages)
  const files = listOf(message.fileAttachments, readFile)
  const text =
    trimmedTextOf(message.text) ??
    (images.length > 0 ? imageAnalysisPrompt(images.length) : files.length > 0 ? FILE_ANALYSIS_PROMPT : null)
  if (!text) return null
  return {
    steers: message.method === 'steer',
    conversationId: trimmedTextOf(message.conversationId) ?? '',
    // Whoever holds an invite can take its session, and no model needs one.
    text: redactCloudTunnelInvites(text),
    model,
    images,
    files,
    bypassFastPath: message.bypassFastPath === true,
    isRetry: message.isRetry === true,
    escalateFastPathRuleId: trimmedTextOf(message.escalateFastPathRuleId),
    recall: listOf(message.recall, readRecall),
    turnId: trimmedTextOf(message.turnId),
    isBehind: message.isBehind === true,
  }
}

const isImageType = Schema.is(ImageMimeType)

function readImage(entry: unknown): PromptAttachment | null {
  const image = recordOf(entry)
  const givenType = trimmedTextOf(image?.mimeType ?? image?.mime_type)?.toLowerCase()
  const mimeType = givenType === 'image/jpg' ? 'image/jpeg' : givenType
  const data = base64Of(image?.data)
  const name = trimmedTextOf(image?.name)?.slice(0, longestName)
  if (!isImageType(mimeType) || !data || data.length > longestImage) return null
  return { mimeType, data, ...(name && { name }) }
}

const isCategory = Schema.is(FileAttachmentCategory)

function readFile(entry: unknown): FileAttachment | null {
  const file = recordOf(entry)
  if (!file || textOf(file.name) === undefined || file.status === 'error') return null
  const name = trimmedTextOf(file.name) ?? 'attachment'
  const mimeType = trimmedTextOf(file.mimeType) ?? 'application/octet-stream'
  const isPdf = file.category === 'pdf' || mimeType.toLowerCase() === 'application/pdf' || /\.pdf$/i.test(name)
  const extractedText = textOf(file.extractedText)
  return {
    id: textOf(file.id) ?? name,
    name,
    mimeType: isPdf ? 'application/pdf' : mimeType,
    sizeBytes: numberOf(file.sizeBytes) ?? 0,
    category: isPdf ? 'pdf' : isCategory(file.category) ? file.category : 'text',
    dataBase64: base64Of(file.dataBase64),
    // As in the prompt's text, which holds it already.
    ...(extractedText !== undefined && { extractedText: redactCloudTunnelInvites(extractedText) }),
    status: 'ready',
  }
}

function readRecall(entry: unknown): RecallEntry | null {
  const said = recordOf(entry)
  const [task, reply] = [textOf(said?.task) ?? '', textOf(said?.reply) ?? '']
  const pictures = listOf(said?.pictures, trimmedTextOf)
  return task || reply || pictures.length > 0 ? { task, reply, pictures } : null
}

/** Without the beginning of a data URL. */
const base64Of = (data: unknown) => (textOf(data) ?? '').trim().replace(/^data:[^,]*,/i, '')
