/*
 * Lists and loads the session files of the coder from one flat folder. An id is the file's name
 * without its extension, and `find` takes it with or without. `loadChat` looks at the bytes to
 * tell a binary journal from JSON lines, and both readers give the same `CoderSession`, from which
 * the chat is built. A file without a single message gives no chat.
 */
import { textOf } from '#shared/json/fields.ts'
import { namesIn, newestOf, readPart, resolveInside, statsOf } from './chat-files.ts'
import { type CoderSession, isJournal, readJournal } from './coder-journal.ts'
import {
  type ChatSource,
  firstOf,
  type LocalChat,
  latest,
  messageOf,
  previewOf,
  recordsIn,
  summaryOf,
  textIn,
  titleOf,
} from './local-chat.ts'

const extension = '.ajr'
const longestName = 100
const longestFolder = 200

/**
 * No leading dot and no ".." anywhere, so an id can't name a hidden file or a parent folder.
 */
const isId = (id: string) => /^(?!\.)(?!.*\.\.)[\w.-]{3,120}$/.test(id) && id !== extension
/**
 * "fix-login.ajr" and "fix-login" both give "fix-login". `newest` hands over whole file names and
 * relies on this.
 */
const idOf = (file: string) => (file.endsWith(extension) ? file.slice(0, -extension.length) : file)

/** Sessions of our own coder, a program outside this one, in a file each. */
export const coderChats = (root: string): ChatSource => {
  const find = (id: string) => ({ load: (cap: number) => loadChat(root, idOf(id), cap) })
  return {
    name: 'vantrel',
    isId,
    find,
    newest(count) {
      const chats = namesIn(root).flatMap((name) => {
        const file = name.endsWith(extension) && isId(name) ? resolveInside(root, name) : undefined
        const stats = statsOf(file)
        // An empty file would load as nothing, so it is left out before it can take a place among
        // the newest.
        return stats?.isFile() && stats.size > 0 ? [{ name, updatedAtMs: stats.mtimeMs }] : []
      })
      return newestOf(chats, count).map(({ name }) => find(name))
    },
  }
}

function loadChat(root: string, chatId: string, cap: number): LocalChat | undefined {
  const read = readPart(resolveInside(root, `${chatId}${extension}`), cap)
  const session = read && (isJournal(read.bytes) ? readJournal(read.bytes) : readLines(read.bytes))
  const last = session?.messages.at(-1)
  if (!session || !last) return
  const { messages } = session
  const sessionName = summaryOf(session.sessionName, longestName)
  const cwd = summaryOf(session.cwd, longestFolder)
  // The title is chosen with `||`, so empty strings are passed over too: the session's title, the
  // first user message, its name, then the id. A journal brings no title and starts at the second.
  return {
    chatId,
    source: 'vantrel',
    messages,
    artifacts: [],
    ...(sessionName && { sessionName }),
    ...(cwd && { cwd }),
    title: titleOf(session.title || firstOf('user', messages) || sessionName || chatId),
    preview: previewOf(last.text),
    updatedAtMs: latest(read.updatedAtMs, ...messages.map(({ timestampMs }) => timestampMs)),
  }
}

const userKinds = ['user', 'user_message', 'user_input', 'prompt']
const assistantKinds = ['assistant', 'assistant_message', 'planner_response', 'completed', 'reply']

function readLines(bytes: Buffer): CoderSession | undefined {
  // A zero byte near the beginning means binary data, which has no lines to read.
  if (bytes.subarray(0, 512).includes(0)) return
  const lines = recordsIn(bytes.toString())
  // Each field is looked for by itself, so name, folder and title may come from different lines.
  // Blank values are passed over.
  const first = (field: string) => lines.map((line) => textOf(line[field])?.trim()).find(Boolean) ?? ''
  const messages = lines.flatMap((line) => {
    const kind = (textOf(line.kind) ?? textOf(line.type) ?? '').toLowerCase()
    const role = textOf(line.role)?.toLowerCase() ?? ''
    const isUser = role === 'user' || userKinds.includes(kind)
    // The user is tested for first: a line of the kind "prompt" counts as the user's even if its
    // role says "assistant". Lines that fit neither side are left out.
    if (!isUser && !['assistant', 'model'].includes(role) && !assistantKinds.includes(kind)) return []
    const text = textIn(line, 'text', 'content', 'reply', 'prompt', 'message')
    // The first of these fields that is neither null nor missing gives the time.
    const time = line.timestampMs ?? line.createdAtMs ?? line.createdMs ?? line.created_at ?? line.timestamp
    return messageOf(isUser ? 'user' : 'assistant', text, time) ?? []
  })
  return { sessionName: first('session'), cwd: first('cwd'), title: first('title'), messages }
}
