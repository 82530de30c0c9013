import { Option, Schema } from 'effect'
import { guessEncoding } from '#platform/engine/tools/guess-encoding.ts'
import { FileAttachment } from '#shared/contracts/composer-payload.ts'
import { recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { base64Encode } from '#shared/text/base64.ts'
import { formatByteSize } from '#shared/text/format.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import { MOST_FILES } from '../../session/drafts.ts'
import { classifyAttachmentFile } from './classify-file.ts'
import { couldNotAttach, type Intake, readFiles } from './read-files.ts'

const MOST_BYTES = 16 * 1024 * 1024

/** Makes documents of a prompt out of files that are no images. */
export const intakeDocuments = (
  files: readonly File[],
  existingCount: number,
  sessionId = '',
): Promise<Intake<FileAttachment>> =>
  readFiles(files, { existingCount, most: MOST_FILES, what: 'files' }, (file) => readDocument(file, sessionId.trim()))

async function readDocument(file: File, sessionId: string): Promise<FileAttachment | string> {
  const { name, size: sizeBytes } = file
  const { category, mimeType } = classifyAttachmentFile(file)
  if (category === 'binary' && !(await canBeRead(file)))
    return `${couldNotAttach(file)} A folder can be chosen as the working folder.`
  if (category === 'binary') {
    const older = /\.(xls|doc|ppt)$/i.exec(name)?.[1]?.toLowerCase()
    return older ? saveItAs(older === 'xls' ? 'CSV' : 'PDF', file) : `Unsupported file format "${name}".`
  }
  if (sizeBytes === 0) return `"${name}" is empty.`
  if (sizeBytes > MOST_BYTES) return `"${name}" exceeds the ${formatByteSize(MOST_BYTES)} upload limit.`
  const uploaded = await upload(file, sessionId)
  if (uploaded) return uploaded

  const id = `doc-${crypto.randomUUID()}`
  const document = { id, name, mimeType, sizeBytes, category, source: 'upload', status: 'ready' } as const
  switch (category) {
    case 'text':
    case 'code':
    case 'csv':
    case 'ipynb': {
      const text = await readText(file)
      const extractedText = category === 'ipynb' ? withoutPictures(text) : text
      return { ...document, extractedText, extractedChars: extractedText.length }
    }
    case 'pdf': // the host reads it
      return { ...document, dataBase64: base64Encode(new Uint8Array(await file.arrayBuffer())) }
    default: // only the cloud can read the others
      return saveItAs(['xlsx', 'ods'].includes(category) ? 'CSV' : 'PDF', file)
  }
}

const saveItAs = (format: 'CSV' | 'PDF', file: File) => `${couldNotAttach(file)} Save it as ${format}, and attach that.`

/** A single plot of a notebook is longer than all that stands around it. */
function withoutPictures(notebook: string): string {
  try {
    const read = (type: string, data: unknown) => (type.startsWith('image/') ? 'left out' : data)
    return JSON.stringify(JSON.parse(notebook, read), null, 1)
  } catch {
    return notebook
  }
}

/** A folder that is dropped looks like a file without an ending, until somebody reads it. */
const canBeRead = (file: File) =>
  file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => true,
      () => false,
    )

async function readText(file: File): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  return new TextDecoder(guessEncoding(bytes)).decode(bytes)
}

/** A page of the web lets the cloud read the file. Null where nobody does; a text says why the cloud refuses it. */
async function upload(file: File, sessionId: string): Promise<FileAttachment | string | null> {
  if (!sessionId || hasDesktopBridge()) return null
  const body = new FormData()
  body.append('file', file)
  const path = `/api/sessions/${encodeURIComponent(sessionId)}/uploads`
  const response = await fetch(path, { method: 'POST', body }).catch(() => null)
  const answer = recordOf(await response?.json().catch(() => null))
  if (response?.ok) return Option.getOrNull(decodeAttachment(answer?.attachment))
  return trimmedTextOf(answer?.error) ?? null
}

const decodeAttachment = Schema.decodeUnknownOption(FileAttachment)
