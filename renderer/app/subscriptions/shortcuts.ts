import { isModalOpen, onWindow } from '#platform/page/index.ts'
import { AppMsg } from '../model/messages.ts'

/** What works from everywhere on the page: keys, with Ctrl or Cmd, and what the host's menu calls the same. */
const shortcuts = [
  { key: 'n', name: 'new-chat', message: AppMsg.StartedNewConversation },
  { key: 'k', name: 'command-palette', message: AppMsg.FocusedSidebarSearch },
  { key: 'b', name: 'toggle-sidebar', message: AppMsg.ToggledSidebar },
  { key: "'", name: 'choose-model', message: AppMsg.OpenedModelPicker },
  { key: ',', name: 'open-settings', message: AppMsg.RequestedOpenSettings },
  { key: '.', message: AppMsg.ToggledFocusMode },
  { key: 'i', message: AppMsg.ToggledChatInfoSidebar },
] as const

/** The message of a shortcut that the host calls by its name. Behind an open dialog the page rests. */
export function shortcutMessage(name: string): AppMsg | null {
  const shortcut = shortcuts.find((known) => 'name' in known && known.name === name)
  return shortcut && !isModalOpen() ? shortcut.message() : null
}

/** Keys that an editor has taken for itself are prevented already. The host's menu gets what is left over here. */
export const shortcutKeys = onWindow('keydown', ({ event, modalOpen }): AppMsg | null => {
  const { altKey, ctrlKey, defaultPrevented, metaKey, repeat, shiftKey } = event
  if (defaultPrevented || modalOpen || altKey || shiftKey || !(ctrlKey || metaKey)) return null
  const shortcut = shortcuts.find(({ key }) => key === event.key.toLowerCase())
  if (!shortcut) return null
  event.preventDefault()
  return repeat ? null : shortcut.message()
})
