/**
 * The conversation that a page begins with, out of those that there are, newest first. A page that is loaded again goes on
 * with the one that it showed; empty stands for a new one.
 */
export function conversationToOpen(conversations: readonly { readonly id: string }[], shownBefore?: string): string {
  const isStillThere = shownBefore === '' || conversations.some(({ id }) => id === shownBefore)
  return (isStillThere ? shownBefore : conversations[0]?.id) ?? ''
}
