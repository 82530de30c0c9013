/** Reads JSON as people write it: with comments, and with commas after the last entry. Fails for what is neither. */
export function parseJsonc(text: string): unknown {
  const bare = text.replace(/^\uFEFF/, '').replace(tokens, (found) => {
    if (found.startsWith('"')) return found
    if (found === '/*') throw new Error('Unterminated block comment in JSONC')
    return ''
  })
  return JSON.parse(bare.replace(lastCommas, (found) => (found.startsWith('"') ? found : '')))
}

/** Strings come first: in them nothing else counts. */
const string = '"(?:[^"\\\\]|\\\\[^])*"?'
const tokens = new RegExp(`${string}|//[^\\n]*|/\\*[^]*?\\*/|/\\*`, 'g')
const lastCommas = new RegExp(`${string}|,(?=[ \\t\\r\\n]*[}\\]])`, 'g')
