import { isModalOpen, onWindow } from '#platform/page/index.ts'
import { typedKey } from '#shared/text/typed-key.ts'
import { AppMsg } from '../model/messages.ts'

interface Shortcut {
  readonly key: string
  readonly shift?: boolean
  /** What the host's menu calls it. */
  readonly name?: string
  readonly message: () => AppMsg
}

/** What works from everywhere on the page: keys, with Ctrl or Cmd. */
const shortcuts: readonly Shortcut[] = [
  { key: 'n', name: 'new-chat', message: AppMsg.StartedNewConversation },
  { key: 'k', name: 'command-palette', message: AppMsg.FocusedSidebarSearch },
  { key: 'b', name: 'toggle-sidebar', message: AppMsg.ToggledSidebar },
  { key: "'", name: 'choose-model', message: AppMsg.OpenedModelPicker },
  { key: ',', name: 'open-settings', message: AppMsg.RequestedOpenSettings },
  { key: '.', message: AppMsg.ToggledFocusMode },
  { key: 'i', message: AppMsg.ToggledChatInfoSidebar },
  { key: 'u', shift: true, message: () => AppMsg.ToggledViz({ pane: 'surgery_studio' }) },
]

/** The message of a shortcut that the host calls by its name. Behind an open dialog the page rests. */
export function shortcutMessage(name: string): AppMsg | null {
  const shortcut = shortcuts.find((known) => known.name === name)
  return shortcut && !isModalOpen() ? shortcut.message() : null
}

/** Keys that an editor has taken for itself are prevented already. The host's menu gets what is left over here. */
const listenFor = (shortcuts: readonly Shortcut[], id?: string) =>
  onWindow(
    'keydown',
    ({ event, modalOpen }): AppMsg | null => {
      const { altKey, ctrlKey, defaultPrevented, metaKey, repeat, shiftKey } = event
      if (defaultPrevented || modalOpen || altKey || !(ctrlKey || metaKey)) return null
      const pressed = typedKey(event).toLowerCase()
      // On some keyboards signs need Shift.
      const isMeant = ({ key, shift = false }: Shortcut) =>
        key === pressed && (shift === shiftKey || !/[a-z]/.test(key))
      const shortcut = shortcuts.find(isMeant)
      if (!shortcut) return null
      event.preventDefault()
      return repeat ? null : shortcut.message()
    },
    { key: id },
  )

export const shortcutKeys = listenFor(shortcuts)

/** Only for while Qwen4 answers. Otherwise the browser may have the keys. */
export const qwen4VizKeys = listenFor(
  [{ key: 'i', shift: true, message: () => AppMsg.ToggledViz({ pane: 'qwen4_inference' }) }],
  'qwen4-viz',
)
