/**
 * The words of a text as a search knows them: in lower case, without plural endings. Names of several words count as these
 * and as a whole.
 */
export const searchWords = (text: string): readonly string[] => [...plainWords(text), ...joinedNames(text)].map(stem)

/** A name's own words. */
export const plainWords = (text: string): readonly string[] =>
  text
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .split(/[^a-z\d]+/)
    .filter(Boolean)

const joinedNames = (text: string) =>
  (text.match(/[a-z\d]+/gi) ?? []).filter((name) => /[a-z\d][A-Z]/.test(name)).map((name) => name.toLowerCase())

function stem(word: string): string {
  if (word.length > 4 && word.endsWith('ies')) return `${word.slice(0, -3)}y`
  if (word.length > 4 && /(?:ss|sh|ch|x|z|us)es$/.test(word)) return word.slice(0, -2)
  if (word.length > 2 && /[^sui]s$/.test(word)) return word.slice(0, -1)
  return word
}
