/*
 * Turns menu definitions into two things: plain entries that a page can draw, and commands that
 * stay in this process, tied together by a number. A page sends back the number of the chosen
 * entry, which is looked up in the bar's commands and then in those of the last popup. Setting the
 * application menu rebuilds the entries, binds their keys anew and redraws the bar in the live
 * pages; a page that becomes ready later gets the current bar then.
 */
import { hearPages } from '../hear-pages.ts'
import { createMenuView, type MenuEntry } from '../page/functions.js'
import type { PageWorld, PageWorlds } from '../page-world.ts'
import type { MenuItem, Off, ShellApp, ShellDialogs, ShellMenus, ShellWindow } from '../types.ts'
import { describeKeys, type KeyCombination, parseAccelerator } from './accelerator.ts'
import type { Shortcuts } from './shortcuts.ts'
import { createStandardItems } from './standard-items.ts'

export interface MenuOptions {
  worlds: PageWorlds
  shortcuts: Shortcuts
  dialogs: ShellDialogs
  app: Pick<ShellApp, 'name' | 'version' | 'versions' | 'quit'>
  isMac: boolean
}

/** What an item does, whether the application defined it or the shell. */
export interface MenuCommand {
  label: string
  keys?: string
  /** The browser acts on these keys by itself. */
  hasBrowserKeys?: boolean
  /** Without it the item can't be chosen. */
  run?(window: ShellWindow): void
  submenu?: MenuItem[]
}

/** Menus are drawn by the shell's own code in the page; the choice comes back by its number. */
export function createMenus(options: MenuOptions): ShellMenus {
  const { worlds, shortcuts, isMac } = options
  const standardItems = createStandardItems(options)
  // Never starts again, so numbers of a replaced menu aren't reused: if the first bar took 1 to 5,
  // the next begins at 6, and a late choice of 3 finds no command.
  let lastId = 0
  let bar: MenuEntry[] = []
  let barCommands = new Map<number, MenuCommand>()
  let boundKeys: Off[] = []
  let popupCommands = new Map<number, MenuCommand>()

  worlds.on('ready', (world) => draw(world, `(${createMenuView})(); menuView.setBar(${JSON.stringify(bar)})`))
  hearPages(worlds, 'menu', (id, { window }) => {
    const command = barCommands.get(id as number) ?? popupCommands.get(id as number)
    command?.run?.(window)
  })

  function commandOf(item: Exclude<MenuItem, { type: 'separator' }>): MenuCommand | undefined {
    if ('role' in item) return standardItems[item.role]
    const { label, accelerator: keys, enabled = true, click, submenu } = item
    return { label, keys, submenu, run: enabled && click ? () => click() : undefined }
  }

  function toEntries(items: MenuItem[], commands: Map<number, MenuCommand>): MenuEntry[] {
    // From rule, Cut, rule, rule, Copy the filter below leaves Cut, rule, Copy: a rule needs a
    // labelled entry right before it and some entry after it.
    const entries = items.flatMap((item): MenuEntry[] => {
      if ('type' in item) return [{}]
      const command = commandOf(item)
      if (!command) return []
      const id = ++lastId
      commands.set(id, command)
      const keys = readKeys(command)
      const entry: MenuEntry = { id, label: command.label, disabled: !command.run && !command.submenu }
      if (keys) entry.keys = describeKeys(keys, isMac)
      // Submenus fill the same map, so one lookup finds a command at any depth.
      if (command.submenu) entry.entries = toEntries(command.submenu, commands)
      return [entry]
    })
    // Items that this system lacks may leave rules without anything between them.
    return entries.filter((entry, index) => entry.label || (entries[index - 1]?.label && entries[index + 1]))
  }

  function readKeys({ keys }: MenuCommand): KeyCombination | null {
    return keys ? parseAccelerator(keys, isMac) : null
  }

  function bindKeys(): void {
    // Old bindings go first: the first to ask for keys gets them, so they would win over the new
    // menu's.
    for (const release of boundKeys) release()
    const bind = (keys: KeyCombination | null, run: (window: ShellWindow) => void) => {
      if (keys) boundKeys.push(shortcuts.bind(keys, run))
    }
    boundKeys = []
    for (const command of barCommands.values()) {
      if (command.run && !command.hasBrowserKeys) bind(readKeys(command), command.run)
    }
    const enterBar = (index?: number) => (window: ShellWindow) =>
      draw(worlds.of(window), `menuView.enterBar(${index ?? ''})`)
    // Bound after the items, so an item that asks for F10 itself comes first.
    bind(parseAccelerator('F10', isMac), enterBar())
    if (isMac) return // where Alt with a letter types a sign
    for (const [index, { label }] of bar.entries()) bind(parseAccelerator(`Alt+${label![0]}`, isMac), enterBar(index))
  }

  return {
    setApplicationMenu(menu) {
      barCommands = new Map()
      bar = toEntries(menu, barCommands)
      bindKeys()
      for (const world of worlds.all()) draw(world, `menuView.setBar(${JSON.stringify(bar)})`)
    },
    popup(window, items, at) {
      // Replaces the commands of any earlier popup, in whichever window that was.
      popupCommands = new Map()
      const entries = toEntries(items, popupCommands)
      draw(worlds.of(window), `menuView.popUp(${JSON.stringify(entries)}, ${Number(at.x)}, ${Number(at.y)})`)
    },
  }
}

/** A page that has just gone needs no menu. */
function draw(world: PageWorld | null, script: string): void {
  world?.run(script).catch(() => {})
}
