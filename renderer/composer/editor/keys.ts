import { EditorPortEvent } from './handle.ts'

/** Which keys mean more than typing at the moment. */
export interface ComposerKeys {
  /** The popover of suggestions is open. */
  readonly popover: boolean
  /** Enter picks from the popover instead of sending the prompt. Tab always does. */
  readonly enterPicks: boolean
  /** How many suggestions there are for an empty prompt, while one is shown in it. */
  readonly ghosts: number
  readonly historyBack: boolean
  readonly historyForward: boolean
  readonly hasQueued: boolean
  /** There is something that Escape ends. */
  readonly escape: boolean
}

/** Where in the text the caret is. */
export interface Caret {
  /** At the start or the end of the text, with nothing selected. */
  readonly atEdge: boolean
  /** Enter breaks the line there. */
  readonly inCode: boolean
}

/** What a pressed key means to the composer; null when it belongs to the editor. */
export function readComposerKey(event: KeyboardEvent, keys: ComposerKeys, caret: Caret): EditorPortEvent | null {
  const { key, altKey, shiftKey } = event
  // Such a key belongs to the input method, also Enter.
  if (event.isComposing || event.keyCode === 229) return null
  const mod = event.metaKey || event.ctrlKey
  const plain = !mod && !altKey && !shiftKey

  if (keys.popover) {
    if (plain && key === 'ArrowDown') return EditorPortEvent.MovedMentionHighlight({ delta: 1 })
    if (plain && key === 'ArrowUp') return EditorPortEvent.MovedMentionHighlight({ delta: -1 })
    const picks = (plain && key === 'Tab') || (keys.enterPicks && key === 'Enter' && !shiftKey)
    if (picks) return EditorPortEvent.PickedMentionIndex()
  } else if (keys.ghosts > 0) {
    if (plain && key === 'Tab') return EditorPortEvent.AcceptedPromptSuggestion()
    // The second is what Option and ] write on a Mac.
    if (altKey && !mod && keys.ghosts > 1 && (key === ']' || key === '‘'))
      return EditorPortEvent.CycledPromptSuggestion()
  }

  switch (key) {
    case 'ArrowUp':
      if (altKey && !mod) return keys.hasQueued ? EditorPortEvent.StartedEditingLatestQueued() : null
      return plain && keys.historyBack && caret.atEdge
        ? EditorPortEvent.SteppedHistory({ direction: 'backward' })
        : null
    case 'ArrowDown':
      return plain && keys.historyForward ? EditorPortEvent.SteppedHistory({ direction: 'forward' }) : null
    case 'Enter':
      return shiftKey || altKey || caret.inCode ? null : EditorPortEvent.RequestedSubmit({ otherWay: mod })
    case 'Escape':
      return keys.escape ? EditorPortEvent.PressedEscape() : null
    default:
      return null
  }
}
