/**
 * Puts `newString` in the place of every `oldString` and counts them. Line ends count as equal whichever the model wrote,
 * and the file keeps its own.
 */
export function applyEdit(text: string, oldString: string, newString: string): { text: string; count: number } {
  const old = new RegExp(oldString.split(anyLineEnd).map(RegExp.escape).join(anyLineEnd.source), 'g')
  const lines = newString.split(anyLineEnd)
  let count = 0
  const edited = text.replace(old, (found) => {
    count++
    return lines.join(lineEndOf(found) ?? lineEndOf(text) ?? '\n')
  })
  return { text: edited, count }
}

const anyLineEnd = /\r?\n/

/** The first one of a text. */
export const lineEndOf = (text: string) => anyLineEnd.exec(text)?.[0]
