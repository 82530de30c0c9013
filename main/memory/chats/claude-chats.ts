/*
 * Finds session logs in a tree of project folders and turns them into the common chat form.
 * `listLogs` walks the tree and collects ids, paths and times without opening a log, and both
 * `newest` and `find` build on it. A log is read by `loadChat` once a caller asks for it, from its
 * end, so a long session shows its latest messages.
 */
import { realpathSync } from 'node:fs'
import path from 'node:path'
import { type JsonRecord, listOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { namesIn, newestOf, readPart, resolveInside, statsOf } from './chat-files.ts'
import {
  type ChatSource,
  firstOf,
  type LocalChat,
  type LocalChatMessage,
  messageOf,
  previewOf,
  recordsIn,
  titleOf,
} from './local-chat.ts'

const extension = '.jsonl'
/**
 * The root has depth 0, so "project/session/x.jsonl" is found, and a log one folder deeper isn't.
 */
const deepestFolder = 2

const isId = (id: string) => /^[\w.-]{3,160}$/.test(id)

interface Log {
  readonly chatId: string
  readonly file: string
  readonly updatedAtMs: number
}

/** A folder for each project, with a log for each session. A single one is looked for among the newest `scanned`. */
export const claudeChats = (root: string, scanned: number): ChatSource => {
  const fileOf = ({ chatId, file }: Log) => ({ load: (cap: number) => loadChat(file, chatId, cap) })
  return {
    name: 'claude',
    isId,
    newest: (count) => listLogs(root, count).map(fileOf),
    find(id) {
      const log = listLogs(root, scanned).find(({ chatId }) => chatId === id)
      return log && fileOf(log)
    },
  }
}

function listLogs(root: string, count: number): readonly Log[] {
  const logs: Log[] = []
  const walk = (folder: string, depth: number) => {
    // Checked on entering a folder: for a count of 10, no further folder is listed once 30 logs
    // are there, but one already begun is finished.
    if (logs.length >= 3 * count) return
    // Names are resolved from the root, not from `folder`, because the boundary for links is the
    // root. `folder` is a real path, so the relative path has to start from the real root as well.
    for (const name of namesIn(folder)) {
      // Links may lead elsewhere in the root, but not out of it.
      const file = name.startsWith('.')
        ? undefined
        : resolveInside(root, path.relative(realpathSync(root), folder), name)
      const stats = file && statsOf(file)
      if (!file || !stats) continue
      // Taken from the resolved path, so a link gets the id of the log it points to.
      const chatId = path.basename(file, extension)
      if (stats.isDirectory() && depth < deepestFolder) walk(file, depth + 1)
      else if (stats.isFile() && file.endsWith(extension) && isId(chatId)) {
        logs.push({ chatId, file, updatedAtMs: Math.round(stats.mtimeMs) })
      }
    }
  }
  const start = root && resolveInside(root)
  if (start) walk(start, 0)
  return newestOf(logs, count)
}

/** Of a long log the end. */
function loadChat(file: string, chatId: string, cap: number): LocalChat | undefined {
  const read = readPart(file, cap, { fromEnd: true })
  const lines = read ? recordsIn(read.bytes.toString()) : []
  const messages = lines.flatMap((line) => messageIn(line) ?? [])
  const last = messages.at(-1)
  if (!read || !last) return
  // The first line in the part read that names a folder. Without one, the chat has no `cwd` field
  // at all.
  const cwd = lines.map((line) => trimmedTextOf(line.cwd)).find(Boolean)
  return {
    chatId,
    source: 'claude',
    messages,
    artifacts: [],
    ...(cwd && { cwd }),
    title: titleOf(firstOf('user', messages) ?? last.text) || chatId,
    preview: previewOf(last.text),
    updatedAtMs: read.updatedAtMs,
  }
}

function messageIn(line: JsonRecord): LocalChatMessage | undefined {
  const message = recordOf(line.message)
  // The role may stand on the line or in the message inside it. Lines with neither, such as
  // summaries, are dropped.
  const role = (['user', 'assistant'] as const).find((each) => line.type === each || message?.role === each)
  const content = message?.content ?? line.content
  // Content is either plain text or a list of pieces, whose texts are joined with a line break.
  const text = trimmedTextOf(content) ?? listOf(content, pieceOf).join('\n')
  return role && messageOf(role, text, line.timestamp)
}

/** Calls of tools and their results aren't said by anybody. */
function pieceOf(piece: unknown): string | undefined {
  const record = recordOf(piece)
  return trimmedTextOf(piece) ?? (record?.type === 'text' ? trimmedTextOf(record.text) : undefined)
}
