import { imageAnalysisPrompt } from '#shared/text/attachment-prompts.ts'
import { webSources } from '#shared/text/prompt-context.ts'

/** A prompt as it is shown: what was typed, and what the program has written below it for the agent. */
export interface ShownPrompt {
  readonly typed: string
  readonly attached: readonly AttachedText[]
}

export interface AttachedText {
  readonly kind: 'file' | 'reference' | 'page'
  readonly name: string
  readonly text: string
}

/** The agent reads documents and references as part of the prompt; a person has seen them already. */
export function readPrompt(text: string, pictures = 0): ShownPrompt {
  const pages: AttachedText[] = []
  const others = text.replace(webSources, (_, name: string, text: string) => {
    pages.push({ kind: 'page', name, text })
    return ''
  })
  const [typed = '', ...pieces] = others.split(/(?:^|\n\n)\[(Attached file|Context): ([^\n]+)\](?=\n|$)/)
  const attached: AttachedText[] = []
  for (let index = 0; index < pieces.length; index += 3) {
    const [kind, name = '', text = ''] = pieces.slice(index)
    const isFile = kind === 'Attached file'
    attached.push({ kind: isFile ? 'file' : 'reference', name: name.replace(mediaType, ''), text: text.trim() })
  }
  // The program has written it in place of the person.
  const isOwnText = pictures > 0 && typed.trim() === imageAnalysisPrompt(pictures)
  return { typed: isOwnText ? '' : typed.trim(), attached: [...attached, ...pages] }
}

/** Told of documents that have no text. */
const mediaType = / \([\w.+-]+\/[\w.+-]+\)$/
