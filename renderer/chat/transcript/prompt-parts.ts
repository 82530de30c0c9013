/** A prompt as it is shown: what was typed, and what the program has written below it for the agent. */
export interface PromptParts {
  readonly typed: string
  readonly attached: readonly AttachedText[]
}

export interface AttachedText {
  readonly name: string
  readonly text: string
}

/** The agent reads documents and references as part of the prompt; a person has seen them already. */
export function readPrompt(text: string): PromptParts {
  const [typed = '', ...pieces] = text.split(/(?:^|\n\n)\[(?:Attached file|Context): ([^\]\n]+)\](?:\n|$)/)
  const attached: AttachedText[] = []
  for (let index = 0; index < pieces.length; index += 2) {
    const name = (pieces[index] ?? '').replace(mediaType, '')
    attached.push({ name, text: (pieces[index + 1] ?? '').trim() })
  }
  return { typed: typed.trim(), attached }
}

/** Told of documents that have no text. */
const mediaType = / \([\w.+-]+\/[\w.+-]+\)$/
