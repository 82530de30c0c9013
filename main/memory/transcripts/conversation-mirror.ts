import { closeSync, ftruncateSync, openSync, readFileSync, writeSync } from 'node:fs'
import path from 'node:path'
import { Schema } from 'effect'
import type { EngineSessionMessage } from '#platform/engine/index.ts'
import { writeFileAtomicSync } from '../../base/files/atomic-file.ts'
import { safePathSegment } from '../../base/files/path-segment.ts'
import type { ArchivedConversation } from '../host-stores.ts'
import { openLocalEnvelope, sealLocalEnvelope } from '../keys/local-envelope.ts'
import { ConversationMirrorRow, mirrorBodyText, toMirrorRows } from './mirror-rows.ts'
import { resolveProjectsRoot, workspaceProjectKey } from './project-folder.ts'

/**
 * A copy of each conversation on disk, one JSON row a line, in which agents look up what was said and done earlier. With
 * a key the texts in it are sealed, and only `readConversationMirror` opens them.
 */
export interface MirroredConversation {
  /** As `mirrorPath` gives it. */
  readonly transcriptPath: string
  readonly transcript: readonly EngineSessionMessage[]
  readonly localEncryptionKey?: Uint8Array
}

/**
 * How far a mirror holds what no longer changes: everything up to the end of a turn. What follows is written anew with the
 * next turn.
 */
export interface MirrorBeginning {
  /** The message that it ends with. */
  readonly lastId: string
  readonly rows: number
  readonly bytes: number
}

export interface WrittenMirror {
  /** The written rows, as a text for the search. */
  readonly bodyText: string
  /** Absent before the first turn has ended. */
  readonly beginning?: MirrorBeginning
  /** Of the file. */
  readonly size: number
}

/** Replaces the mirror as a whole, or what follows its beginning; then the transcript holds only that. */
export function writeConversationMirror(
  { localEncryptionKey: key, transcript, transcriptPath }: MirroredConversation,
  beginning?: MirrorBeginning,
): WrittenMirror {
  const linesOf = (rows: readonly ConversationMirrorRow[]) =>
    rows
      .map((row) =>
        key ? changeTexts(row, (text) => sealLocalEnvelope(key, placeOf(transcriptPath, row), text)) : row,
      )
      .map((row) => `${JSON.stringify(row)}\n`)
      .join('')

  const end = transcript.findLastIndex(({ type }) => type === 'idle') + 1
  const { rows: before, bytes } = beginning ?? { rows: 0, bytes: 0 }
  const lasting = toMirrorRows(transcript.slice(0, end), before)
  const open = toMirrorRows(transcript.slice(end), before + lasting.length)
  const lastingLines = linesOf(lasting)
  const lines = lastingLines + linesOf(open)
  if (beginning) replaceEnd(transcriptPath, bytes, lines)
  else writeFileAtomicSync(transcriptPath, lines)

  const lastId = transcript[end - 1]?.id
  return {
    bodyText: mirrorBodyText([...lasting, ...open]),
    size: bytes + Buffer.byteLength(lines),
    beginning:
      lastId === undefined
        ? beginning
        : { lastId, rows: before + lasting.length, bytes: bytes + Buffer.byteLength(lastingLines) },
  }
}

function replaceEnd(file: string, start: number, text: string): void {
  const opened = openSync(file, 'r+')
  try {
    ftruncateSync(opened, start)
    writeSync(opened, text, start)
  } finally {
    closeSync(opened)
  }
}

/** Follows the conversation's working folder, on whose drive it looks. */
export function mirrorPath({
  projectsRoot,
  workspaceRoot,
  conversationId,
  subagentId,
}: Omit<ArchivedConversation, 'read'>): string {
  const folder = path.join(resolveProjectsRoot(projectsRoot), workspaceProjectKey(workspaceRoot), 'transcripts')
  return subagentId === undefined
    ? path.join(folder, mirrorName(conversationId))
    : path.join(folder, 'subagents', mirrorName(subagentId, 'subagent'))
}

/** The file of a conversation or a subagent is named for its id. */
export const mirrorName = (id: string, fallback = 'conversation'): string => `${safePathSegment(id, fallback)}.jsonl`

const decodeRow = Schema.decodeUnknownSync(Schema.fromJsonString(ConversationMirrorRow))

/** Fails when the file is missing or damaged, and when its texts are sealed with another key. */
export function readConversationMirror(transcriptPath: string, key?: Uint8Array): ConversationMirrorRow[] {
  // Behind the last line break stands at most a line that was cut off with the program.
  const lines = readFileSync(transcriptPath, 'utf8').split('\n').slice(0, -1)
  return lines.map((line) => {
    const row = decodeRow(line)
    return changeTexts(row, (text) => openLocalEnvelope(key, placeOf(transcriptPath, row), text))
  })
}

/** A sealed text opens only in its own row of its own file. */
const placeOf = (transcriptPath: string, { seq }: ConversationMirrorRow) =>
  ['transcripts.jsonl', path.basename(transcriptPath), seq].join('\0')

/** The row with other texts; everything else stays, also the order of its fields. */
function changeTexts(row: ConversationMirrorRow, change: (text: string) => string): ConversationMirrorRow {
  const { text, toolCalls, toolName } = row
  return {
    ...row,
    text: change(text),
    ...(toolCalls && {
      toolCalls: toolCalls.map(({ name, argsSummary }) => ({ name: change(name), argsSummary: change(argsSummary) })),
    }),
    ...(toolName !== undefined && { toolName: change(toolName) }),
  }
}
