/*
 * Reads each text block into coloured tokens, in one of two ways that the text of the whole
 * document decides: as shell commands or as prose. Blocks of code are read by their language in
 * both. The same two readers serve the decorations and `colourLongBlocks`, so a block gets the
 * same tokens by either path.
 */
import type { Node } from 'prosemirror-model'
import { Plugin, PluginKey } from 'prosemirror-state'
import { tokenizeCodeLine } from '../../../ui/code/tokenize.ts'
import { isBashModePrompt } from '../paste/pasted-html.ts'
import { colourLongBlocks } from './colour-long-blocks.ts'
import { decorateBlocks, type SyntaxToken } from './decorate-blocks.ts'
import { tokenizeBashLine } from './tokenize-bash-line.ts'

/** Colours code, commands for the shell, and words that ask for more thought. */
export const codeAndBashPlugin = new Plugin({
  key: new PluginKey('vx/codeAndBash'),
  props: {
    attributes: ({ doc }) => ({ ...(isCommand(doc) && { 'data-bash-mode': 'true' }) }),
    decorations: ({ doc }) => (isCommand(doc) ? decorateCommand(doc) : decorateProse(doc)),
  },
  view: colourLongBlocks((block, doc) => (isCommand(doc) ? readCommand(block) : readProse(block))),
})

const isCommand = (doc: Node) => isBashModePrompt(doc.textContent)

/**
 * Chips and line breaks take one place each and become one `\0` each, so that offsets in this text
 * are offsets in the block.
 */
const readCommand = (block: Node) =>
  isCode(block) ? tokenizeCodeBlockText(block) : tokenizeBashLine(block.textBetween(0, block.content.size, '', '\0'))

const readProse = (block: Node) => (isCode(block) ? tokenizeCodeBlockText(block) : findThoughtWords(block))

const decorateCommand = decorateBlocks(readCommand)
const decorateProse = decorateBlocks(readProse)

const isCode = ({ type }: Node) => type.spec.code === true

function tokenizeCodeBlockText({ textContent, attrs }: Node): readonly SyntaxToken[] {
  const tokens: SyntaxToken[] = []
  let from = 0
  for (const line of textContent.split('\n')) {
    // The offsets are sums of token lengths, so the tokens of a line must add up to the line.
    // Plain ones get no colour but still count.
    for (const { kind, text } of tokenizeCodeLine(line, attrs.language ?? '')) {
      if (kind !== 'plain') tokens.push({ from, to: from + text.length, class: `vx-syn-${kind}` })
      from += text.length
    }
    // Steps over the line break that the split took away: after `let a`, the next line starts at
    // 6, not 5.
    from++
  }
  return tokens
}

function findThoughtWords(block: Node): readonly SyntaxToken[] {
  const text = block.textBetween(0, block.content.size, '', '\0')
  // Only whole words count, in capitals or not: `Ultrathink` is found, `ultrathinking` isn't.
  return [...text.matchAll(/\bultra(?:code|plan|review|think)\b/gi)].map(({ 0: word, index }) => ({
    from: index,
    to: index + word.length,
    class: 'vx-rich-ultrathink',
    title: 'Extended reasoning keyword',
    spellcheck: 'false',
  }))
}
