import { titleWithoutSecrets } from '#shared/text/title-without-secrets.ts'

const LONGEST_TITLE = 72

/** What a new conversation is called: the beginning of its first prompt. */
export function conversationTitleFromText(text: string): string {
  const title = titleWithoutSecrets(text.replace(/\s+/g, ' ').trim())
  if (title.length <= LONGEST_TITLE) return title
  // The cut may go through a sign, such as an emoji.
  return `${title.slice(0, LONGEST_TITLE - 3).replace(/[\uD800-\uDBFF]$/, '')}...`
}
