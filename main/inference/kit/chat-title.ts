import type { SessionHooks } from '#platform/engine/index.ts'
import { listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { titleWithoutSecrets } from '#shared/text/title-without-secrets.ts'

const noTitle = 'Local Chat'
const longest = 60

/** All text of a message, as it stands in a transcript or in a request. */
export function messageText(message: unknown): string {
  const { text, content } = recordOf(message) ?? {}
  const parts = listOf(content, (part) => textOf(part) ?? textOf(recordOf(part)?.text))
  return textOf(text) ?? textOf(content) ?? parts.join('\n')
}

/** Spares a model on this computer the request for a title. */
export function nameByFirstPrompt(title: SessionHooks['title']): void {
  title.result ??= deriveLocalChatTitle(title.messages)
}

/** Names a chat by the first thing that was said in it, which costs no model a thought. "" keeps the title it has. */
export function deriveLocalChatTitle(messages: readonly unknown[]): string {
  const text = messages.map(messageText).filter(Boolean).join('\n').trim()
  if (/\bCurrent title:\s*\S/i.test(text)) return ''
  const [first = noTitle] = firstPrompt(text)
    .replace(/<system-reminder>[\s\S]*?<\/system-reminder>|<context_delta[\s\S]*?<\/context_delta>/gi, ' ')
    .split('\n')
    .map((line) =>
      line
        .replace(/^[#>*\-`\s]+/, '')
        .replace(/\s+/g, ' ')
        .trim(),
    )
    .filter(Boolean)
  const line = titleWithoutSecrets(first)
  return line.length > longest ? `${line.slice(0, longest - 3).trimEnd()}...` : line
}

/** Requests for a title wrap it in instructions. */
function firstPrompt(text: string): string {
  const message = /<message>([\s\S]*?)<\/message>/i.exec(text)?.[1]
  const request = /Original request:([\s\S]*?)(?:\n\s*\n\s*Recent conversation:|$)/i.exec(text)?.[1]
  return (message ?? request ?? text).trim()
}
