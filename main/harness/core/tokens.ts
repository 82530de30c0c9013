/** A rough count, good enough to size prompts, from the length of a text in UTF-8: English has a byte for each character. */
export const estimateTokensFromChars = (bytes: number): number => Math.ceil(Math.max(0, bytes) / 4)

/** Other scripts than Latin take more tokens for each character. */
export const estimateTokens = (text: string): number => estimateTokensFromChars(Buffer.byteLength(text))

/** The way back: how many characters of a text have room in so many bytes. */
export const charactersIn = (text: string, bytes: number): number =>
  Math.floor((bytes * text.length) / Math.max(1, Buffer.byteLength(text)))
