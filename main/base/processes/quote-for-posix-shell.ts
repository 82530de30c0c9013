/** Makes one word for a shell of any text. */
export const quoteForPosixShell = (text: string): string => `'${text.replaceAll("'", `'\\''`)}'`
