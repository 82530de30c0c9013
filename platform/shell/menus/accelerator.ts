/** A key with its modifiers, as a page can compare it with a key press. */
export interface KeyCombination {
  ctrl: boolean
  alt: boolean
  shift: boolean
  meta: boolean
  key: string // as in `KeyboardEvent.key`, in lower case
  code: string // as in `KeyboardEvent.code`: the key's place, for layouts without this character
}

const modifiers: Record<string, (isMac: boolean) => 'ctrl' | 'alt' | 'shift' | 'meta'> = {
  cmdorctrl: (isMac) => (isMac ? 'meta' : 'ctrl'),
  commandorcontrol: (isMac) => (isMac ? 'meta' : 'ctrl'),
  ctrl: () => 'ctrl',
  control: () => 'ctrl',
  cmd: () => 'meta',
  command: () => 'meta',
  super: () => 'meta',
  meta: () => 'meta',
  alt: () => 'alt',
  option: () => 'alt',
  shift: () => 'shift',
}

const namedKeys: Record<string, string> = {
  plus: '+',
  space: ' ',
  return: 'Enter',
  esc: 'Escape',
  up: 'ArrowUp',
  down: 'ArrowDown',
  left: 'ArrowLeft',
  right: 'ArrowRight',
}

const places: Record<string, string> = {
  "'": 'Quote',
  ',': 'Comma',
  '-': 'Minus',
  '.': 'Period',
  '/': 'Slash',
  ';': 'Semicolon',
  '=': 'Equal',
  '+': 'Equal',
  '[': 'BracketLeft',
  ']': 'BracketRight',
  '\\': 'Backslash',
  '`': 'Backquote',
  ' ': 'Space',
}

/** Reads texts such as "CmdOrCtrl+Shift+N"; null when one of the words is unknown. */
export function parseAccelerator(text: string, isMac: boolean): KeyCombination | null {
  const words = text.split('+').map((word) => word.trim())
  const name = words.pop()
  if (!name) return null
  const key = namedKeys[name.toLowerCase()] ?? name
  const combination = { ctrl: false, alt: false, shift: false, meta: false, key: key.toLowerCase(), code: placeOf(key) }
  for (const word of words) {
    const modifier = modifiers[word.toLowerCase()]
    if (!modifier) return null
    combination[modifier(isMac)] = true
  }
  return combination
}

function placeOf(key: string): string {
  if (/^[a-z]$/i.test(key)) return `Key${key.toUpperCase()}`
  if (/^\d$/.test(key)) return `Digit${key}`
  return places[key] ?? key
}

/** The combination as people know it: "Ctrl+Shift+N", or "⇧⌘N" on a Mac. */
export function describeKeys({ ctrl, alt, shift, meta, key, code }: KeyCombination, isMac: boolean): string {
  const name = key === ' ' ? 'Space' : key.length === 1 ? key.toUpperCase() : code.replace('Arrow', '')
  const names = isMac ? ['⌃', '⌥', '⇧', '⌘'] : ['Ctrl', 'Alt', 'Shift', 'Super']
  const pressed = [ctrl, alt, shift, meta]
  return [...names.filter((_, index) => pressed[index]), name].join(isMac ? '' : '+')
}
