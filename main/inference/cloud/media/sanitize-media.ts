/*
 * Goes through the content parts of chat messages and replaces, corrects or keeps each medium in
 * them. Before a request is sent, every known kind of part is led to its own handler, which has
 * the data checked and returns the same part, a corrected copy or a text part. After a provider
 * has refused a request, the rejection test and the stripping serve to send it again without
 * media. Nothing is changed in place: identity tells whether something is new, so handlers must
 * return the very part they were given when they leave it alone.
 */
import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { isDataUrl, repairMediaDataUrl, validateInlineMedia, withoutSpace } from './inline-media.ts'

export interface MediaOptions {
  /** Google's own interface takes PDF files only in the place of images. */
  readonly normalizePdfFilePartsForVertex?: boolean
  /** Most servers on people's own computers read no WebP. */
  readonly omitWebp?: boolean
}

/**
 * Puts a text in the place of every medium that a model could not read, and names the right type of the others. What
 * stays as it was is the same object.
 */
export const sanitizeInlineMediaInMessages = (messages: readonly unknown[], options: MediaOptions = {}) =>
  mapParts(messages, (part) => sanitizeMediaPart(part, options))

/** Puts a text in the place of every medium. */
export const stripInlineMedia = (messages: readonly unknown[], reason: string) =>
  mapParts(messages, (part) =>
    isInlineMediaPart(part) ? buildOmittedAttachmentPart(textOf(part.type) ?? 'inline media', reason) : part,
  )

/**
 * Messages whose content isn't a list, such as plain text, pass through. A message is copied only
 * when one of its parts has changed.
 */
function mapParts(messages: readonly unknown[], change: (part: JsonRecord) => JsonRecord): readonly unknown[] {
  return mapChanged(messages, (entry) => {
    const message = recordOf(entry)
    if (!message || !Array.isArray(message.content)) return entry
    const content = mapChanged(message.content, (part) => {
      const record = recordOf(part)
      return record ? change(record) : part
    })
    return content === message.content ? message : { ...message, content }
  })
}

/** The list itself when nothing in it has changed. */
function mapChanged(list: readonly unknown[], change: (entry: unknown) => unknown): readonly unknown[] {
  // Entries are compared by identity, so a change function that always returned copies would make
  // every list count as changed.
  const changed = list.map(change)
  return changed.some((entry, index) => entry !== list[index]) ? changed : list
}

/**
 * Goes by the kind of part and not by its data, so an image given by a web address counts, too.
 */
function isInlineMediaPart(part: JsonRecord): boolean {
  return (
    ['image_url', 'file', 'input_audio', 'media'].includes(textOf(part.type) ?? '') ||
    inlineDataKey(part) !== undefined ||
    (part.type === 'image' && recordOf(part.source)?.type === 'base64')
  )
}

/** Google writes it one way, and some clients the other. */
const inlineDataKey = (part: JsonRecord) => ['inline_data', 'inlineData'].find((key) => recordOf(part[key]))

const buildOmittedAttachmentPart = (what: string, reason: string): JsonRecord => ({
  type: 'text',
  text: `[Attachment omitted: ${what} could not be decoded (${reason}).]`,
})

/**
 * The type decides first, and inline data is looked for only in parts that are neither images nor
 * files. Parts of other kinds, text among them, come back as they are.
 */
function sanitizeMediaPart(part: JsonRecord, options: MediaOptions): JsonRecord {
  if (part.type === 'image_url') return sanitizeImage(part, options)
  if (part.type === 'file') return sanitizeFile(part, options)
  const key = inlineDataKey(part)
  if (key) return sanitizeInlineData(part, key)
  const audio = part.type === 'input_audio' ? recordOf(part.input_audio) : undefined
  // Without a format the sound counts as audio/wav. Missing data becomes an empty text, which
  // fails the check and so gets the part replaced.
  return audio ? checked(part, `audio/${textOf(audio.format) ?? 'wav'}`, textOf(audio.data) ?? '') : part
}

function sanitizeImage(part: JsonRecord, { omitWebp }: MediaOptions): JsonRecord {
  // The address may stand in a record or directly as text, and a corrected part keeps the form it
  // came in.
  const holder = recordOf(part.image_url)
  const given = textOf(holder ? holder.url : part.image_url)
  if (given === undefined) return buildOmittedAttachmentPart('image_url', 'missing image_url.url')
  const repaired = repairMediaDataUrl(given)
  if (!repaired.ok) return buildOmittedAttachmentPart(repaired.declaredMime, repaired.reason)
  const { url } = repaired
  // Has to come after the repair: a WebP image that was declared as PNG carries its right type
  // only by now.
  if (omitWebp && /^\s*data:image\/webp;/i.test(url)) {
    return { type: 'text', text: '[Attachment omitted: this model reads no WebP. Convert it to PNG and read that.]' }
  }
  return url === given ? part : { ...part, image_url: holder ? { ...holder, url } : url }
}

function sanitizeFile(part: JsonRecord, { normalizePdfFilePartsForVertex: pdfAsImage }: MediaOptions): JsonRecord {
  const file = recordOf(part.file)
  const fileData = textOf(file?.file_data)
  // The first of these that is a text wins. Web and storage addresses are then left alone, since
  // there is nothing in them to check.
  const data = fileData ?? textOf(part.data) ?? textOf(part.url)
  if (data === undefined || /^\s*(https?|gs):\/\//i.test(data)) return part
  if (isDataUrl(data)) {
    const repaired = repairMediaDataUrl(data)
    if (!repaired.ok) return buildOmittedAttachmentPart(repaired.declaredMime, repaired.reason)
    const { url } = repaired
    // The new part has nothing but the address, so other fields of the file part, such as a name,
    // don't go along.
    if (pdfAsImage && /^data:application\/pdf;/i.test(url)) return { type: 'image_url', image_url: { url } }
    return url === data || fileData === undefined ? part : { ...part, file: { ...file, file_data: url } }
  }
  // From here on the data is bare base64. The first type that isn't empty is taken, and PDF if
  // none is given.
  const declared = [file?.mime_type, part.mime_type, part.media_type].map(textOf).find(Boolean) ?? 'application/pdf'
  const check = validateInlineMedia(declared, data)
  if (!check.ok) return buildOmittedAttachmentPart(check.declaredMime, check.reason)
  // White space is allowed when the data is checked, but is taken out for the data URL.
  return pdfAsImage && check.mime === 'application/pdf'
    ? { type: 'image_url', image_url: { url: `data:application/pdf;base64,${withoutSpace(data)}` } }
    : part
}

function sanitizeInlineData(part: JsonRecord, key: string): JsonRecord {
  // Can't be undefined, because inlineDataKey gives only a key that holds a record.
  const holder = recordOf(part[key])!
  // The corrected type must go back under the spelling that the sender used, else the record would
  // hold two types.
  const mimeKey = 'mime_type' in holder ? 'mime_type' : 'mimeType'
  const declared = textOf(holder[mimeKey]) ?? 'application/octet-stream'
  const check = validateInlineMedia(declared, textOf(holder.data) ?? '')
  if (!check.ok) return buildOmittedAttachmentPart(check.declaredMime, check.reason)
  return check.repairedMime ? { ...part, [key]: { ...holder, [mimeKey]: check.mime } } : part
}

/**
 * For media whose declared type isn't rewritten: the part either stays or gives way to the text.
 */
function checked(part: JsonRecord, declared: string, data: string): JsonRecord {
  const check = validateInlineMedia(declared, data)
  return check.ok ? part : buildOmittedAttachmentPart(check.declaredMime, check.reason)
}

/**
 * These are searched for in a lower-cased answer, so an entry with a capital letter would never
 * match.
 */
const rejections = [
  'provided file is malformed',
  'malformed or corrupted',
  'could not be decoded',
  'unable to process input image',
  'invalid image',
  'corrupted image',
  'unsupported mime type',
  'unsupported content type',
]

/** Whether a provider has refused a request for a medium that it could not read. */
export function isMalformedMediaRejection(status: number, body: string): boolean {
  const text = body.toLowerCase()
  if (status !== 400) return false
  const isAboutMedia = /image|pdf|file_data|decode|corrupted|mime/.test(text)
  // INVALID_ARGUMENT alone isn't enough, as it is also the answer to other bad fields.
  // "INVALID_ARGUMENT: temperature" gives false, and with the word image in it the result is true.
  return rejections.some((words) => text.includes(words)) || (text.includes('invalid_argument') && isAboutMedia)
}
