/** Signs that shortcuts use, by the place of their key. */
const signs: Readonly<Record<string, string>> = { Comma: ',', Period: '.', Quote: "'" }

/**
 * What a key stands for, also on keyboards with other letters: there it counts by its place, as the letters of games and
 * shortcuts are known by theirs. So does a key that types nothing yet, since an accent waits for its letter. What types a
 * sign of ASCII, or has a name such as `Enter`, stays as it is.
 */
export function typedKey({ key, code }: { readonly key: string; readonly code: string }): string {
  if ((key.length > 1 && key !== 'Dead') || /^[ -~]$/.test(key)) return key
  return /^Key([A-Z])$/.exec(code)?.[1]?.toLowerCase() ?? signs[code] ?? key
}
