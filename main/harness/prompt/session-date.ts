/** Today, as prompts write it: "Wed Dec 23 2026". */
export function dateIn(timeZone: string, now = new Date()): string {
  try {
    const parts = { weekday: 'short', month: 'short', day: '2-digit', year: 'numeric' } as const
    return now.toLocaleDateString('en-US', { ...parts, timeZone }).replaceAll(',', '')
  } catch {
    return now.toDateString() // no name of a time zone
  }
}

const dateLines = /^Today's date:[^\S\n]*\S.*$/gm

/**
 * Keeps a prompt at the date on which it began: a new one at midnight would void all that a provider remembers of it. The new
 * day is told below the newest message.
 */
export const pinTodayDateLines = (text: string, date: string): string =>
  text.replace(dateLines, () => `Today's date: ${date}`)
