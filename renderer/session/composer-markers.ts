import { Option, Schema } from 'effect'
import { MessageAuthor } from '#shared/contracts/chat-session.ts'
import { ContextChip, FileAttachment, ImageAttachment, QueuedTurn } from '#shared/contracts/composer-payload.ts'
import { listOf, parseRecord, trimmedTextOf } from '#shared/json/fields.ts'

/** What the cloud keeps of a composer. It stands in events as the arguments of tools that don't exist. */

const CONTEXT = '__vx_composer_context__'
export const QUEUED_TURNS = '__vx_queued_turns__'

/** What came with a prompt besides its text. */
export interface ComposerContext {
  attachments: readonly ImageAttachment[]
  fileAttachments: readonly FileAttachment[]
  contextChips: readonly ContextChip[]
  environmentId?: string
  author?: MessageAuthor
}

/** Null for any other tool. Entries that can't be read are left out. */
export function decodeComposerContext(tool: string, args: string): ComposerContext | null {
  const told = tool === CONTEXT ? parseRecord(args) : undefined
  if (!told) return null
  const environmentId = trimmedTextOf(told.environmentId)
  const author = readAuthor(told.author)
  return {
    attachments: listOf(told.attachments, readImage),
    fileAttachments: listOf(told.fileAttachments, readFile),
    contextChips: listOf(told.contextChips, readChip),
    ...(environmentId && { environmentId }),
    ...(author && { author }),
  }
}

/** The prompts that wait for the end of the turn. Null when the marker says nothing about them. */
export function decodeQueuedTurnsMarker(marker: string, args: string): readonly QueuedTurn[] | null {
  const told = marker === QUEUED_TURNS ? parseRecord(args) : undefined
  return told ? listOf(told.queuedTurns, readQueuedTurn) : null
}

function reader<Value>(schema: Schema.Codec<Value, unknown>) {
  const decode = Schema.decodeUnknownOption(schema)
  return (value: unknown): Value | null => Option.getOrNull(decode(value))
}

const readAuthor = reader(MessageAuthor)
const readImage = reader(ImageAttachment)
const readFile = reader(FileAttachment)
const readChip = reader(ContextChip)
const readQueuedTurn = reader(QueuedTurn)
