import type { ComposerModel, ComposerProps } from '../model.ts'

export interface GhostSuggestion {
  readonly text: string
  readonly index: number
  readonly count: number
  /** Tells one list of suggestions from another. */
  readonly list: string
}

/** What an empty prompt suggests to ask, faintly, until something is typed. */
export function ghostSuggestion(
  model: ComposerModel,
  { promptSuggestions = [] }: ComposerProps,
): GhostSuggestion | null {
  if (model.prompt !== '' || model.editing) return null
  const texts = promptSuggestions.map((text) => text.trim()).filter(Boolean)
  const list = texts.join('\0')
  const index = model.suggestionIndex % texts.length
  const text = texts[index]
  return text && list !== model.dismissedSuggestionsKey ? { text, index, count: texts.length, list } : null
}
