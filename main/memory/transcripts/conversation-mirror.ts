import { readFileSync } from 'node:fs'
import path from 'node:path'
import { Schema } from 'effect'
import type { EngineSessionMessage } from '#platform/engine/index.ts'
import { writeFileAtomicSync } from '../../support/atomic-file.ts'
import { safePathSegment } from '../../support/path-segment.ts'
import { openLocalEnvelope, sealLocalEnvelope } from '../keys/local-envelope.ts'
import { ConversationMirrorRow, mirrorBodyText, toMirrorRows } from './mirror-rows.ts'
import { resolveProjectsRoot, workspaceProjectKey } from './project-folder.ts'

/**
 * A copy of each conversation on disk, one JSON row a line, in which agents look up what was said and done earlier. With
 * a key the texts in it are sealed, and only `readConversationMirror` opens them.
 */
export interface MirroredConversation {
  readonly conversationId: string
  /** Whose transcript this is, if not the conversation's own. */
  readonly subagentId?: string
  readonly workspaceRoot: string
  readonly transcript: readonly EngineSessionMessage[]
  readonly projectsRoot?: string
  readonly localEncryptionKey?: Uint8Array
}

/** Replaces the mirror as a whole and gives its place, and its text for the search. */
export function writeConversationMirror(conversation: MirroredConversation): {
  transcriptPath: string
  bodyText: string
} {
  const transcriptPath = mirrorPath(conversation)
  const rows = toMirrorRows(conversation.transcript)
  const key = conversation.localEncryptionKey
  const written = key
    ? rows.map((row) => changeTexts(row, (text) => sealLocalEnvelope(key, placeOf(transcriptPath, row), text)))
    : rows
  writeFileAtomicSync(transcriptPath, written.map((row) => `${JSON.stringify(row)}\n`).join(''))
  return { transcriptPath, bodyText: mirrorBodyText(rows) }
}

function mirrorPath({ projectsRoot, workspaceRoot, conversationId, subagentId }: MirroredConversation): string {
  const folder = path.join(resolveProjectsRoot(projectsRoot), workspaceProjectKey(workspaceRoot), 'transcripts')
  return subagentId === undefined
    ? path.join(folder, `${safePathSegment(conversationId, 'conversation')}.jsonl`)
    : path.join(folder, 'subagents', `${safePathSegment(subagentId, 'subagent')}.jsonl`)
}

const decodeRow = Schema.decodeUnknownSync(Schema.fromJsonString(ConversationMirrorRow))

/** Fails when the file is missing or damaged, and when its texts are sealed with another key. */
export function readConversationMirror(transcriptPath: string, key?: Uint8Array): ConversationMirrorRow[] {
  const lines = readFileSync(transcriptPath, 'utf8').split('\n').filter(Boolean)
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
