import type { Node } from 'prosemirror-model'
import { Plugin, PluginKey } from 'prosemirror-state'
import { tokenizeCodeLine } from '../../../ui/code/tokenize.ts'
import { isBashModePrompt } from '../paste/pasted-html.ts'
import { readShellSpans } from './shell-spans.ts'
import { decorateBlocks, type TextSpan } from './text-spans.ts'

/** Colours code, commands for the shell, and words that ask for more thought. */
export const codeAndBashPlugin = new Plugin({
  key: new PluginKey('vx/codeAndBash'),
  props: {
    attributes: ({ doc }) => ({ ...(isCommand(doc) && { 'data-bash-mode': 'true' }) }),
    decorations: ({ doc }) => (isCommand(doc) ? decorateCommand(doc) : decorateProse(doc)),
  },
})

const isCommand = (doc: Node) => isBashModePrompt(doc.textContent)

const decorateCommand = decorateBlocks((block) =>
  isCode(block) ? readCode(block) : readShellSpans(block.textBetween(0, block.content.size, '', '\0')),
)

const decorateProse = decorateBlocks((block) => (isCode(block) ? readCode(block) : readThoughtWords(block)))

const isCode = ({ type }: Node) => type.spec.code === true

function readCode({ textContent, attrs }: Node): readonly TextSpan[] {
  const spans: TextSpan[] = []
  let from = 0
  for (const line of textContent.split('\n')) {
    for (const { kind, text } of tokenizeCodeLine(line, attrs.language ?? '')) {
      if (kind !== 'plain') spans.push({ from, to: from + text.length, class: `vx-syn-${kind}` })
      from += text.length
    }
    from++
  }
  return spans
}

function readThoughtWords(block: Node): readonly TextSpan[] {
  const text = block.textBetween(0, block.content.size, '', '\0')
  return [...text.matchAll(/\bultra(?:code|plan|review|think)\b/gi)].map(({ 0: word, index }) => ({
    from: index,
    to: index + word.length,
    class: 'vx-rich-ultrathink',
    title: 'Extended reasoning keyword',
  }))
}
