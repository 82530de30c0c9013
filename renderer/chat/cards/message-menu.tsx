import type { VNode } from 'preact'
import type { AppMsg } from '../../app/model/messages.ts'
import { type MenuItemSpec, type OverflowMenuOptions, overflowMenu } from '../../ui/controls/dropdown-menu.tsx'

/** What picking it tells the program. */
export interface MessageItem extends Omit<MenuItemSpec, 'value'> {
  readonly message: AppMsg
}

interface MessageMenuOptions extends Omit<OverflowMenuOptions, 'key' | 'label' | 'items' | 'onPick'> {
  readonly testId: string
  /** What the button is called; "More" when left out. */
  readonly label?: string
  readonly items: readonly MessageItem[]
  readonly onMessage: (message: AppMsg) => void
}

/** The small menu of what else can be done, each item with its message. */
export const messageMenu = ({ label = 'More', items, onMessage, ...options }: MessageMenuOptions): VNode =>
  overflowMenu({
    key: options.testId,
    label,
    align: 'end',
    items: items.map(({ message, ...item }) => ({ ...item, value: item.label })),
    onPick(value) {
      const picked = items.find((item) => item.label === value)
      if (picked) onMessage(picked.message)
    },
    ...options,
  })
