/**
 * Cuts a text where its blocks can be read apart from each other: at empty lines outside code and lists. So while a reply
 * grows, only its last block changes. A text whose parts need one another stays whole.
 */
export function splitMarkdownBlocks(text: string): readonly string[] {
  return frontMatter.test(text) || linkDefinition.test(text) ? [text] : splitAtGaps(text)
}

/** The same, even where parts of the text need one another. */
export function splitAtGaps(text: string): readonly string[] {
  const blocks = ['']
  let openFence = ''
  let isAfterGap = false
  for (const line of text.split(/(?<=\n)/)) {
    const isEmpty = line.trim() === ''
    if (isAfterGap && !isEmpty && !openFence && !continuesList.test(line)) blocks.push('')
    blocks[blocks.length - 1] += line
    isAfterGap = isEmpty
    openFence = fenceAfter(line, openFence)
  }
  return blocks
}

/** The marks that opened the block of code which goes on after a line; empty outside code. */
export function fenceAfter(line: string, openFence: string): string {
  const [, marks = '', rest = ''] = /^ {0,3}(`{3,}|~{3,})(.*)/.exec(line) ?? []
  if (openFence) return marks.startsWith(openFence) && !rest.trim() ? '' : openFence
  return marks.startsWith('`') && rest.includes('`') ? '' : marks
}

const frontMatter = /^\ufeff?---[ \t]*\n/
const linkDefinition = /^ {0,3}\[(?!\^)(?:\\.|[^\]\\\n])+\]:/m
const continuesList = /^(?:[ \t]|(?:[-*+]|\d{1,9}[.)])\s)/
