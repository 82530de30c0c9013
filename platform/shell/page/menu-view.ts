import type { MenuEntry } from './functions.js'
import type { IsolatedWorld } from './isolated.ts'

export interface MenuView {
  /** Opens a menu at a point of the page. */
  popUp(entries: MenuEntry[], x: number, y: number): void
  /** What the bar offers; it appears over the top of the page while Alt is held. */
  setBar(menus: MenuEntry[]): void
  /** Moves into the bar, and into one of its menus if that is named. */
  enterBar(index?: number): void
}

/** The world of a page that has its menus. */
export interface MenuWorld extends IsolatedWorld {
  menuView: MenuView
}

/**
 * Draws menus above everything else in the page, in a closed shadow tree: the page's scripts can neither read nor press
 * them. A choice is reported as `menu` with the entry's id. It is sent as text, so it uses nothing from outside itself.
 */
export function createMenuView(): void {
  const world = globalThis as unknown as MenuWorld
  const barDelay = 150 // ms; other keys that are pressed with Alt should not make the bar flash
  const submenuDelay = 150 // ms; on its way to a submenu the pointer may cross other entries
  const margin = 4

  const style = new CSSStyleSheet()
  style.replaceSync(`
    :host { all: initial !important }
    * { box-sizing: border-box; margin: 0; padding: 0 }
    dialog, [role=menubar] {
      position: fixed; inset: 0; width: 100%; height: 100%; max-width: none; max-height: none; overflow: hidden;
      border: 0; background: none; color: #f5f5f7; color-scheme: dark; cursor: default; user-select: none;
      font: 13px/20px 'Inter Variable', Inter, system-ui, sans-serif; outline: 0;
    }
    dialog::backdrop { background: none }
    [role=menu] {
      position: fixed; outline: 0; background: #0e0e11; min-width: 180px; max-width: 420px; max-height: calc(100% - ${2 * margin}px); padding: 4px;
      overflow: auto; border: 1px solid rgb(255 255 255 / .08); border-radius: 12px;
      box-shadow: 0 12px 32px rgb(0 0 0 / .5), 0 2px 8px rgb(0 0 0 / .4);
    }
    [role=menubar] {
      display: flex; gap: 2px; height: auto; bottom: auto; padding: 4px; background: #0e0e11; border-bottom: 1px solid rgb(255 255 255 / .08);
      box-shadow: 0 4px 16px rgb(0 0 0 / .4);
    }
    [role=menuitem] { display: flex; padding: 4px 10px; border-radius: 8px; outline: 0 }
    [role=menuitem] > span { flex: 1; overflow: hidden; text-overflow: ellipsis; white-space: nowrap }
    [role=menuitem]:focus, [aria-expanded=true], [role=menubar] > :hover { background: #1c1c21 }
    [role=menu] > [aria-haspopup]::after { content: '›'; margin-left: 32px; color: #a1a1a6 }
    kbd { margin-left: 32px; color: #a1a1a6; font: inherit }
    [aria-disabled=true] > * { color: #a1a1a6; opacity: .6 }
    [role=menubar] span::first-letter { text-decoration: underline; text-underline-offset: 3px }
    hr { height: 1px; margin: 4px 10px; border: 0; background: rgb(255 255 255 / .08) }
    @media (forced-colors: active) { [role=menuitem]:focus { outline: 2px solid Highlight } }
  `)

  const host = document.createElement('div')
  const root = host.attachShadow({ mode: 'closed' })
  root.adoptedStyleSheets = [style]
  const dialog = root.appendChild(document.createElement('dialog'))
  dialog.ariaLabel = 'Menu'

  const entryOf = new WeakMap<Element, MenuEntry>()
  let barEntries: MenuEntry[] = []
  let bar: HTMLElement | null = null
  let menus: HTMLElement[] = [] // the open ones, from the outermost inwards
  let timer: ReturnType<typeof setTimeout> | undefined

  // Opening and closing

  function showBar(): void {
    if (bar || dialog.open || barEntries.length === 0) return
    bar = createContainer('menubar', barEntries)
    bar.popover = 'manual' // unlike a dialog it leaves the focus in the page
    root.append(bar)
    document.documentElement.append(host)
    bar.showPopover()
  }

  /** The focus moves in here, and back to where it was when all is closed. */
  function takeFocus(): void {
    if (dialog.open) return
    if (bar) {
      bar.popover = null
      dialog.append(bar)
    }
    document.documentElement.append(host)
    dialog.showModal()
  }

  function close(): void {
    clearTimeout(timer)
    if (dialog.open) dialog.close()
    dialog.replaceChildren()
    bar?.remove()
    host.remove()
    menus = []
    bar = null
  }

  /** Opens a menu below or beside a place, or on the other side of it when there is no room. */
  function openMenu(
    entries: MenuEntry[],
    place: { x: number; y: number; width: number; height: number },
    beside = false,
  ) {
    const menu = createContainer('menu', entries)
    menu.tabIndex = -1
    dialog.append(menu)
    menus.push(menu)
    const { width, height } = menu.getBoundingClientRect()
    const [lastLeft, lastTop] = [innerWidth - margin - width, innerHeight - margin - height]
    let left = beside ? place.x + place.width : place.x
    let top = beside ? place.y : place.y + place.height
    if (beside && left > lastLeft) left = place.x - width
    if (!beside && top > lastTop) top = place.y - height
    menu.style.left = `${Math.max(margin, Math.min(left, lastLeft))}px`
    menu.style.top = `${Math.max(margin, Math.min(top, lastTop))}px`
    return menu
  }

  function openSubmenu(item: HTMLElement): HTMLElement | null {
    const { label, entries, disabled } = entryOf.get(item)!
    const container = item.parentElement!
    if (item.ariaExpanded === 'true') return menus[menus.indexOf(container) + 1]!
    closeWithin(container)
    if (!entries || disabled) return null
    item.ariaExpanded = 'true'
    const menu = openMenu(entries, item.getBoundingClientRect(), container !== bar)
    menu.ariaLabel = label!
    return menu
  }

  /** Closes the menus that lie further in than this one. */
  function closeWithin(container: HTMLElement): void {
    for (const menu of menus.splice(menus.indexOf(container) + 1)) menu.remove()
    for (const item of container.children) item.ariaExpanded = null
  }

  function choose(item: HTMLElement): void {
    const { id, disabled } = entryOf.get(item)!
    if (disabled) return
    takeFocus()
    const menu = openSubmenu(item)
    if (menu) {
      itemsOf(menu)[0]?.focus()
    } else {
      close()
      world.tellShell('menu', id)
    }
  }

  // Drawing

  function createContainer(role: 'menu' | 'menubar', entries: MenuEntry[]): HTMLElement {
    const container = document.createElement('div')
    container.role = role
    container.append(
      ...entries.map((entry) => (entry.label === undefined ? document.createElement('hr') : createItem(entry))),
    )
    return container
  }

  function createItem(entry: MenuEntry): HTMLElement {
    const item = document.createElement('div')
    item.role = 'menuitem'
    item.tabIndex = -1
    if (entry.disabled) item.ariaDisabled = 'true'
    if (entry.entries) item.ariaHasPopup = 'menu'
    const label = item.appendChild(document.createElement('span'))
    label.textContent = entry.label!
    if (entry.keys) item.appendChild(document.createElement('kbd')).textContent = entry.keys
    entryOf.set(item, entry)
    return item
  }

  // The pointer

  function itemAt(event: Event): HTMLElement | undefined {
    return event.composedPath().find((node) => entryOf.has(node as Element)) as HTMLElement | undefined
  }

  root.addEventListener('mousedown', (event) => {
    event.preventDefault() // the page keeps its selection
    if (event.target === dialog) close()
  })
  dialog.addEventListener('contextmenu', keepFromPage)
  root.addEventListener('click', (event) => {
    const item = itemAt(event)
    if (item) choose(item)
  })
  dialog.addEventListener('pointermove', (event) => {
    const item = itemAt(event)
    const hasMoved = event.movementX !== 0 || event.movementY !== 0 // and not the menu below it
    if (!item || !hasMoved || item === focusedItem()) return
    clearTimeout(timer)
    item.focus({ preventScroll: true })
    if (item.parentElement === bar) return void (menus.length > 0 && openSubmenu(item))
    timer = setTimeout(() => openSubmenu(item), submenuDelay)
  })

  // The keyboard

  const itemsOf = (container: HTMLElement) =>
    [...container.children].filter((child) => entryOf.has(child)) as HTMLElement[]
  const focusedItem = () => (root.activeElement?.role === 'menuitem' ? (root.activeElement as HTMLElement) : null)

  /** Moves on by so many entries, round the ends; from nowhere to the first or the last one. */
  function step(container: HTMLElement, by: 1 | -1): HTMLElement | undefined {
    const items = itemsOf(container)
    const from = items.indexOf(focusedItem()!)
    const next = items[((from < 0 && by < 0 ? 0 : from) + by + items.length) % items.length]
    next?.focus()
    return next
  }

  function stepOut(): void {
    const outer = menus.at(-2) ?? bar
    const parent = outer && itemsOf(outer).find((item) => item.ariaExpanded === 'true')
    if (parent) {
      closeWithin(outer)
      parent.focus()
    } else {
      close()
    }
  }

  /** To the next menu of the bar, which opens if this one was open. */
  function stepAside(by: 1 | -1): void {
    if (!bar) return
    const wasOpen = menus.length > 0
    while (menus.length > 0) stepOut()
    const title = step(bar, by)
    if (wasOpen && title) choose(title)
  }

  function stepToLetter(container: HTMLElement, letter: string): void {
    const items = itemsOf(container)
    const after = items.indexOf(focusedItem()!) + 1
    const inOrder = [...items.slice(after), ...items.slice(0, after)]
    inOrder.find((item) => entryOf.get(item)!.label!.toLowerCase().startsWith(letter))?.focus()
  }

  const keys: Record<string, (container: HTMLElement, item: HTMLElement | null) => unknown> = {
    Escape: stepOut,
    Tab: close,
    F10: close,
    Home: (container) => itemsOf(container)[0]?.focus(),
    End: (container) => itemsOf(container).at(-1)?.focus(),
    Enter: (_, item) => item && choose(item),
    ' ': (_, item) => item && choose(item),
    ArrowUp: (container) => step(container, -1),
    ArrowDown: (container, item) => (container === bar && item ? choose(item) : step(container, 1)),
    ArrowLeft: () => (menus.length > 1 ? stepOut() : stepAside(-1)),
    ArrowRight(container, item) {
      const opens = item && container !== bar && entryOf.get(item)!.entries
      return opens ? choose(item) : stepAside(1)
    },
  }

  function onKey(event: KeyboardEvent): void {
    keepFromPage(event)
    const container = menus.at(-1) ?? bar!
    const action = keys[event.key]
    if (action) action(container, focusedItem())
    else if (event.key.length === 1) stepToLetter(container, event.key.toLowerCase())
  }

  function keepFromPage(event: Event): void {
    event.preventDefault()
    event.stopImmediatePropagation()
  }

  function awaitBar(event: KeyboardEvent): void {
    if (event.repeat) return
    clearTimeout(timer)
    const isAlone = event.key === 'Alt' && !event.ctrlKey && !event.shiftKey && !event.metaKey
    if (isAlone) timer = setTimeout(showBar, barDelay)
  }

  // Listening from the start, this comes before the page's own listeners. Keys that the page makes up don't count.
  addEventListener(
    'keydown',
    (event) => {
      if (event.isTrusted) dialog.open ? onKey(event) : awaitBar(event)
    },
    true,
  )
  addEventListener('keyup', (event) => (dialog.open ? keepFromPage(event) : event.key === 'Alt' && close()), true)
  addEventListener('resize', close)
  addEventListener('blur', (event) => {
    if (event.target === window) close()
  })

  world.menuView = {
    popUp(entries, x, y) {
      close()
      takeFocus()
      openMenu(entries, { x, y, width: 0, height: 0 }).focus()
    },
    setBar(entries) {
      barEntries = entries
    },
    enterBar(index) {
      if (!bar) close()
      showBar()
      if (!bar) return
      takeFocus()
      const title = itemsOf(bar)[index ?? 0]
      if (index === undefined) title?.focus()
      else if (title) choose(title)
    },
  }
}
