import type { MessageRequest } from '../dialogs/requests.ts'
import type { KeyCombination } from '../menus/accelerator.ts'
import type { ShellPort } from '../types.ts'

/** What a page's window looks like from inside. */
export interface WindowReport {
  focused: boolean
  visible: boolean
}
export function isolatedHalf(options: { title: string }): void
export function pageHalf(options: { args: string[]; platform: string }): ShellPort | null

/** One line of a menu. Without a label it is a rule between the others. */
export interface MenuEntry {
  label?: string
  id?: number
  /** The keys that do the same, as people know them. */
  keys?: string
  disabled?: boolean
  entries?: MenuEntry[]
}
export function createMenuView(): void

export interface WatchedKeys {
  id: number
  keys: KeyCombination
}
export function watchKeys(watched: WatchedKeys[]): void

export interface ThemeFlags {
  dark: boolean
  highContrast: boolean
}
export function watchTheme(): void

export function copyText(text: string): boolean
export function notify(id: number, title: string, body: string): void

/** Gives the height that the box needs. */
export function showMessageBox(request: MessageRequest): number

export interface ChooserOptions {
  purpose: 'files' | 'folder' | 'new-file'
  multiple: boolean
  name: string // proposed for a new file
}
export interface FolderListing {
  path: string
  entries: { name: string; isFolder: boolean }[]
  selected?: string
  /** Why it can't be shown. */
  problem?: string
}
export function createFileChooser(options: ChooserOptions): void
