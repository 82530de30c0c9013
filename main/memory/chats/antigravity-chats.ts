/*
 * Reads conversations from a root that has one folder for each, and turns them into the common
 * chat form. Listing looks at names and times alone; a log is read when `load` is called on a
 * found chat. Loading joins two sources, the messages of the transcript and the Markdown documents
 * beside it, and either is enough for a chat. Paths go through `resolveInside`, so a link that
 * leads out of the folder counts as missing.
 */
import path from 'node:path'
import { type JsonRecord, textOf } from '#shared/json/fields.ts'
import { namesIn, newestOf, readPart, resolveInside, statsOf } from './chat-files.ts'
import {
  type ChatSource,
  firstOf,
  type LocalChat,
  type LocalChatArtifact,
  type LocalChatMessage,
  latest,
  messageOf,
  previewOf,
  recordsIn,
  summaryOf,
  textIn,
  titleOf,
} from './local-chat.ts'

const logs = ['.system_generated', 'logs']
const mostArtifacts = 16
const readOfArtifact = 16_384
const longestExcerpt = 500

/**
 * Neither dots nor slashes pass, so an id is always a single folder name and can't climb out of
 * the root.
 */
const isId = (id: string) => /^[\w-]{4,80}$/.test(id)

/** A folder for each conversation, with its log and the documents that came of it. */
export const antigravityChats = (root: string): ChatSource => {
  const find = (chatId: string) => ({ load: (cap: number) => loadChat(root, chatId, cap) })
  return {
    name: 'antigravity',
    isId,
    find,
    newest(count) {
      const chats = namesIn(root).flatMap((chatId) => {
        const folder = isId(chatId) ? resolveInside(root, chatId) : undefined
        const stats = statsOf(folder)
        if (!folder || !stats?.isDirectory()) return []
        const log = resolveInside(folder, ...logs, 'transcript.jsonl')
        // Writing on in a log doesn't change the time of the conversation's folder, so the later
        // of the two counts.
        return [{ chatId, updatedAtMs: latest(stats.mtimeMs, statsOf(log)?.mtimeMs) }]
      })
      return newestOf(chats, count).map(({ chatId }) => find(chatId))
    },
  }
}

function loadChat(root: string, chatId: string, cap: number): LocalChat | undefined {
  const folder = resolveInside(root, chatId)
  const stats = statsOf(folder)
  if (!folder || !stats?.isDirectory()) return
  // The full transcript is preferred, and the shorter one is read when that is missing.
  const log =
    resolveInside(folder, ...logs, 'transcript_full.jsonl') ?? resolveInside(folder, ...logs, 'transcript.jsonl')
  const read = readPart(log, cap)
  const messages = read ? recordsIn(read.bytes.toString()).flatMap((line) => messageIn(line) ?? []) : []
  const artifacts = readArtifacts(folder)
  const [newest] = artifacts
  const last = messages.at(-1)
  if (!last && !newest) return
  const times = [...artifacts.map(({ updatedAtMs }) => updatedAtMs), ...messages.map(({ timestampMs }) => timestampMs)]
  return {
    chatId,
    source: 'antigravity',
    messages,
    artifacts,
    title: titleOf(firstOf('user', messages) ?? newest?.title ?? `Antigravity ${chatId.slice(0, 8)}`),
    preview: previewOf(last?.text ?? newest?.excerpt ?? ''),
    updatedAtMs: latest(Math.floor(stats.mtimeMs), read?.updatedAtMs, ...times),
  }
}

const assistantTypes = ['PLANNER_RESPONSE', 'ASSISTANT_RESPONSE', 'ASSISTANT']

/**
 * Type and role are compared without regard to case, and either is enough. A line that is neither
 * the user's nor the assistant's, such as a tool step, gives undefined and is dropped by the
 * caller.
 */
function messageIn(line: JsonRecord): LocalChatMessage | undefined {
  const type = textOf(line.type)?.toUpperCase() ?? ''
  const role = textOf(line.role)?.toLowerCase() ?? ''
  const text = textIn(line, 'content', 'text', 'message')
  const time = line.created_at ?? line.timestamp ?? line.createdAtMs
  if (type === 'USER_INPUT' || role === 'user') return messageOf('user', typedText(text), time)
  if (!assistantTypes.includes(type) && !['assistant', 'model'].includes(role)) return
  return messageOf('assistant', text.replace(/(?<!`)\[([^\]]+)\]\(file:\/\/\/[^)]*\)(?!`)/g, '`$1`'), time)
}

/** What the person has typed, without what the program has put around it. */
function typedText(text: string): string {
  const requests = [...text.matchAll(/<USER_REQUEST>([\s\S]*?)<\/USER_REQUEST>/gi)]
  const bodies = requests.map(([, body = '']) => body.trim()).filter(Boolean)
  // Decided by the tags found, not by their contents: if the tags are there but empty, the result
  // is empty too, and not the whole raw text. Untagged text is kept and only loses the added
  // blocks.
  return (requests.length > 0 ? bodies.join('\n\n') : text)
    .replace(/<(ADDITIONAL_METADATA|USER_SETTINGS_CHANGE|SYSTEM_MESSAGE)>[\s\S]*?<\/\1>/gi, '')
    .replace(/<\/?USER_REQUEST>/gi, '')
    .replace(/\[file\s+"[^"]*"[^\]]*was omitted because its type[^\]]*\]/gi, '')
    .replace(/\n{3,}/g, '\n\n')
}

/** The newest first. */
function readArtifacts(folder: string): readonly LocalChatArtifact[] {
  const artifacts: LocalChatArtifact[] = []
  for (const filename of namesIn(folder)) {
    if (artifacts.length >= mostArtifacts) break
    const isDocument = filename.endsWith('.md') && !filename.startsWith('.')
    // Other files, hidden ones and empty ones give no artifact. Title and excerpt come from the
    // first 16,384 bytes.
    const read = isDocument ? readPart(resolveInside(folder, filename), readOfArtifact) : undefined
    if (!read) continue
    const text = read.bytes.toString()
    const lines = text.split('\n').map((line) => line.trim())
    // Headings are left out of the excerpt. A document of nothing but headings falls back to its
    // whole text.
    const body = lines.filter((line) => line && !line.startsWith('#')).join(' ')
    const name = path.parse(filename).name
    // "# Plan" gives the title "Plan". A line with "##" doesn't count, and without a first-level
    // heading the file's name is used.
    artifacts.push({
      filename,
      title: titleOf(/^\s*#\s+(.*)$/m.exec(text)?.[1] ?? name) || name,
      excerpt: summaryOf(body || text, longestExcerpt),
      updatedAtMs: read.updatedAtMs,
    })
  }
  return newestOf(artifacts, mostArtifacts)
}
