import { messageOf } from '#shared/text/message-of.ts'

/** A failure as the error that callers of a part know. One that is so already stays as it is. */
export const asError = <Known extends Error>(
  known: new (failure: { readonly message: string; readonly cause?: unknown }) => Known,
  error: unknown,
): Known => (error instanceof known ? error : new known({ message: messageOf(error), cause: error }))
