const LONGEST_TITLE = 72

/** What a new conversation is called: the beginning of its first prompt. */
export function conversationTitleFromText(text: string): string {
  const title = text.replace(/\s+/g, ' ').trim()
  return title.length <= LONGEST_TITLE ? title : `${title.slice(0, LONGEST_TITLE - 3)}...`
}
