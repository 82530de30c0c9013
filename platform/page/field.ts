import { afterEvent } from './loop.ts'
import { port } from './port.tsx'

/** Puts back an edit that the update refused or altered; for fields whose handler changes what was typed. */
export const HoldValue = port(
  'page/HoldValue',
  (field: HTMLInputElement | HTMLTextAreaElement, args: { value: string }) => {
    let { value } = args
    const hold = (event: Event) => {
      // A text that is still being composed, for example of accents or syllables, would be cut off.
      if (event instanceof InputEvent && event.isComposing) return
      const typed = field.value
      const behindCaret = typed.length - (field.selectionEnd ?? typed.length)
      afterEvent(() => {
        if (field.value !== value) field.value = value
        if (value === typed || document.activeElement !== field || field.selectionEnd === null) return
        const caret = Math.max(0, value.length - behindCaret)
        field.setSelectionRange(caret, caret)
      })
    }
    field.addEventListener('input', hold)
    field.addEventListener('compositionend', hold)
    return {
      change: (args) => {
        value = args.value
      },
      detach: () => {
        field.removeEventListener('input', hold)
        field.removeEventListener('compositionend', hold)
      },
    }
  },
)
