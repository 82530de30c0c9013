import { type MarkdownNode, perItem } from '#platform/page/index.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import type { ImageAttachment } from '#shared/contracts/composer-payload.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import { fileNameOf } from '../../base/file-names.ts'
import { describeActivityItem } from '../activity/describe-item.ts'
import { readFileDiffs } from '../activity/file-diffs.ts'
import { linkedFile } from '../transcript/markdown/linked-file.ts'
import { readMarkdown } from '../transcript/markdown/read-markdown.ts'
import { type ChatInfoOutputItem, fileKindForPath, nameKey } from './output-item.ts'

/** Older messages aren't searched any more once there are so many. */
export const ENOUGH_OUTPUTS = 20
/** What is longer is no path. */
const LONGEST_PATH = 260

/** The files that a transcript names, the newest first. The items stay the same while their messages do. */
export function collectMessageOutputs(messages: readonly AppMessage[]): readonly ChatInfoOutputItem[] {
  const outputs = new Map<string, ChatInfoOutputItem>()
  for (let index = messages.length - 1; index >= 0 && outputs.size < ENOUGH_OUTPUTS; index--) {
    for (const output of outputsOf(messages[index]!)) if (!outputs.has(output.id)) outputs.set(output.id, output)
  }
  return [...outputs.values()]
}

const outputsOf = perItem(
  ({ attachments = [], activity, role, streaming, text }: AppMessage): readonly ChatInfoOutputItem[] => [
    ...attachments.map(outputOfImage).filter((item) => item !== null),
    ...activity.flatMap(outputsOfItem),
    ...(role === 'assistant' && !streaming ? linkedOutputs(text) : []),
  ],
)

/**
 * What a command has made is known only by the answer that links to it. Most other files, such as source, are only spoken
 * of.
 */
const madeForPeople = /\.(?:csv|docx?|od[pst]|pdf|pptx?|rtf|xlsx?|avif|gif|jpe?g|png|svg|webp)\b/i
/** Tells quickly which answers are worth reading: a long chat has thousands, and many speak of pictures. */
const mayLinkToOne = new RegExp(
  String.raw`\](?:\((?:\([^()\n]*\)|[^()\n])*|:\s(?:<[^<>\n]*|[^\s\]]*))${madeForPeople.source}`,
  'i',
)

const linkedOutputs = (text: string) =>
  mayLinkToOne.test(text)
    ? readMarkdown(text, false)
        .flatMap((part) => (typeof part === 'string' ? [] : part.flatMap(linkedFiles)))
        .filter((path) => madeForPeople.test(fileNameOf(path)))
        .flatMap((path) => outputItem(path, fileKindForPath(path)) ?? [])
    : []

function linkedFiles(node: MarkdownNode): readonly string[] {
  if (node._tag === 'Link' || node._tag === 'Image') {
    const file = linkedFile(node.url)
    return file ? [file] : []
  }
  if (node._tag === 'Table') return [node.header, ...node.rows].flat().flatMap(linkedFiles)
  return 'children' in node ? node.children.flatMap(linkedFiles) : []
}

function outputOfImage(image: ImageAttachment): ChatInfoOutputItem | null {
  const item = outputItem(image.name, 'image')
  return item && { ...item, image }
}

const outputsOfItem = perItem((item: ActivityItem): readonly ChatInfoOutputItem[] => {
  if ((item.kind !== 'command' && item.kind !== 'view') || item.found === false || item.running) return []
  const { diff, path } = describeActivityItem(item)
  const file = item.path || path
  // A patch may change several.
  const files = file ? [file] : readFileDiffs(diff).flatMap(({ path, status }) => (status === 'deleted' ? [] : path))
  return files
    .filter((name) => name.includes('.'))
    .map((name) => outputItem(name, fileKindForPath(name)))
    .filter((output) => output !== null)
})

function outputItem(given: string, kind: ChatInfoOutputItem['kind']): ChatInfoOutputItem | null {
  const path = given.trim()
  const name = fileNameOf(path)
  if (path.length > LONGEST_PATH || !name || name.startsWith('.')) return null
  return { id: `app-msg-out-${nameKey(name)}`, name, path, kind, source: 'message' }
}
