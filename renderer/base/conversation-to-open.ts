/**
 * The conversation that a page begins with, out of those that there are, newest first. It goes on with the first of `places` that is
 * still there; empty stands for a new one.
 */
export function conversationToOpen(
  conversations: readonly { readonly id: string }[],
  places: readonly string[] = [],
): string {
  const isThere = (place: string) => place === '' || conversations.some(({ id }) => id === place)
  return places.find(isThere) ?? conversations[0]?.id ?? ''
}
