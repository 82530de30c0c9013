const dateLine = /^Today's date:[^\S\n]*(\S.*?)[^\S\n]*$/m
const dateLines = new RegExp(dateLine, 'gm')

/** The date that a system text gives. */
export const readTodayDateLine = (texts: readonly string[]): string | undefined =>
  texts.map((text) => dateLine.exec(text)?.[1]).find(Boolean)

/**
 * Keeps a session at the date of its first request: a new one at midnight would void all that a provider remembers of the
 * prompt.
 */
export const pinTodayDateLines = (text: string, date: string): string =>
  text.replace(dateLines, () => `Today's date: ${date}`)
