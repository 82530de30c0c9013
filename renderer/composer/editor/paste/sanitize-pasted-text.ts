export interface SanitizedText {
  readonly text: string
  /** How many characters were taken out. */
  readonly removed: number
  /** Rare kinds of line ends and spaces were replaced by the usual ones. */
  readonly normalized: boolean
}

/**
 * Characters that nobody sees: they break searches and commands, and can hide instructions to the agent. The two that join
 * letters stay where they do so: Persian and Hindi words need them, and emoji that are made of several.
 */
const invisible =
  /\u034f|[\u00ad\u061c\u180e\u200b\u200e\u200f\u202a-\u202e\u2060-\u2069\ufeff\u{e0000}-\u{e007f}]|(?<![\p{Lo}\p{M}\p{Extended_Pictographic}\p{Emoji_Modifier}])[\u200c\u200d]/gu

export function sanitizePastedText(pasted: string): SanitizedText {
  const usual = pasted.replace(/[\u2028\u2029\u0085]/g, '\n').replace(/[\v\f]/g, ' ')
  let removed = 0
  const text = usual.replace(invisible, () => {
    removed++
    return ''
  })
  return { text, removed, normalized: usual !== pasted }
}

/** Without those that an editor has put at the start to hold the caret. */
export const stripLeadingZeroWidthSpaces = (text: string): string => text.replace(/^\u200b+/, '')
