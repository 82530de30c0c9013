import { typedKey } from '#shared/text/typed-key.ts'

/** A key pressed in a field. */
export interface KeyPress {
  readonly key: string
  readonly shift: boolean
  readonly alt: boolean
  readonly ctrl: boolean
  readonly meta: boolean
  /** Belongs to the composition of a text, for example of accents or syllables. */
  readonly composing: boolean
}

/** Acts on a key and says so by `true`, or leaves it to the field. */
export type KeyHandler = (press: KeyPress) => boolean | undefined

export const passKey = (handle: KeyHandler | undefined) => (event: KeyboardEvent) => {
  const { shiftKey: shift, altKey: alt, ctrlKey: ctrl, metaKey: meta, isComposing: composing } = event
  const key = ctrl || meta ? typedKey(event) : event.key
  if (!event.defaultPrevented && handle?.({ key, shift, alt, ctrl, meta, composing })) event.preventDefault()
}
