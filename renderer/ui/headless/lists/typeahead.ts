import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'

/** What a person has typed to get to an entry of a list. */
export interface TypeaheadState {
  readonly typed: string
  /** The search began behind this entry. */
  readonly typedFrom: number
  /** The last entry found. */
  readonly matched: number
}

export const initialTypeahead: TypeaheadState = { typed: '', typedFrom: -1, matched: -1 }

export interface TypeaheadItem {
  readonly label: string
  readonly disabled?: boolean
}

/** Adds a character and finds the next entry that begins with what is typed; -1 for none. */
export function advanceTypeahead(
  state: TypeaheadState,
  character: string,
  items: ReadonlyArray<TypeaheadItem>,
  active = -1,
): { readonly state: TypeaheadState; readonly index: number } {
  const begins = ({ label, disabled }: TypeaheadItem, text: string) =>
    !disabled && label.toLowerCase().startsWith(text.toLowerCase())
  // The same letter again and again goes through the entries that begin with it.
  const isRepeated =
    state.typed.toLowerCase() === character.toLowerCase() && !items.some((item) => begins(item, character.repeat(2)))
  const typed = isRepeated ? character : state.typed + character
  const from = isRepeated ? state.matched : state.typed === '' ? active : state.typedFrom

  const order = items.map((_, step) => (from + 1 + step) % items.length)
  const index = order.find((at) => begins(items[at]!, typed)) ?? -1
  if (index >= 0) return { state: { typed, typedFrom: from, matched: index }, index }
  return { state: { typed: character === ' ' ? typed : '', typedFrom: from, matched: state.matched }, index }
}

type Key = Pick<KeyboardEvent, 'key' | 'isComposing' | 'altKey' | 'ctrlKey' | 'metaKey'>

export const isTypeaheadKey = ({ key, isComposing, altKey, ctrlKey, metaKey }: Key): boolean =>
  key.length === 1 && !isComposing && !altKey && !ctrlKey && !metaKey

/** Waits until a pause ends what was typed; its answer clears `typed`. Each key starts it anew. */
export const waitTypeaheadReset = command(
  'ui/Typeahead/WaitReset',
  ({ delay = 750 }: { delay?: number }) => Effect.sleep(Math.max(0, delay)),
  { mode: 'switch' },
)
