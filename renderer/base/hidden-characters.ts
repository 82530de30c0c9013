/** Without the characters that turn the order of others round, so that `exe.png` could stand for a program. */
export const withoutReversal = (text: string): string => text.replace(/[\u202d\u202e]/g, '')

/** Characters that nobody sees are named. For texts that a person has to agree to. */
export const showHidden = (text: string): string =>
  text.replace(invisible, (character) => `⟨U+${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}⟩`)

/** All that format text, but for the two that join letters, which words and emoji need. */
const invisible = /[^\P{Cf}\u200c\u200d]/gu
