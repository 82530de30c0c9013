/*
 * Shows menus and dialogs in their usual forms and inside one another. The menus take fixed item
 * lists, while each dialog comes with a button and a small component that remembers whether it is
 * open. The button sends the opening message; the dialog's own close request and both of its
 * footer buttons send the closing one.
 */
import type { ComponentChildren } from 'preact'
import { component, set, tagged } from '#platform/page/index.ts'
import { DropdownMenu, type MenuItemSpec, overflowMenu } from '../../ui/controls/dropdown-menu.tsx'
import { Input } from '../../ui/controls/input.tsx'
import { ModalDialog, type ModalDialogProps } from '../../ui/controls/modal-dialog.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { MenuSamples } from '../menu-samples.tsx'
import { type GallerySection, Specimen } from '../section.tsx'

/**
 * The items differ in what they carry: a detail at the side, a disabled state, and a dangerous
 * action with a separator before it.
 */
const actions: ReadonlyArray<MenuItemSpec> = [
  { value: 'pin', label: 'Pin', icon: 'pin' },
  { value: 'rename', label: 'Rename', icon: 'pencil', detail: 'F2' },
  { value: 'share', label: 'Share with the team', icon: 'users', disabled: true },
  { value: 'archive', label: 'Archive', icon: 'archive', danger: true, separatorBefore: true },
]
/**
 * One item is checked and the others are explicitly false. The marks are constants, so picking
 * another order does not move them.
 */
const orders: ReadonlyArray<MenuItemSpec> = [
  { value: 'new', label: 'Newest first', checked: true },
  { value: 'old', label: 'Oldest first', checked: false },
  { value: 'name', label: 'By name', checked: false },
]
/**
 * Values count from 0 and labels from 1, so the select with value 3 stands on Branch 4. The list
 * also fills the long menu and gives the long dialog its 40 paragraphs.
 */
const many = Array.from({ length: 40 }, (_, index) => ({ value: `${index}`, label: `Branch ${index + 1}` }))

interface OpenerShape {
  /**
   * The three omitted props are supplied by the component itself. Leaving them out of the type
   * stops a caller from passing an open flag that would compete with the model.
   */
  props: { name: string; dialog: Omit<ModalDialogProps, 'open' | 'onClose' | 'children'>; children?: ComponentChildren }
  model: { open: boolean }
  messages: { Opened: {}; Closed: {} }
  events: {}
}
const Msg = tagged<OpenerShape['messages']>()

/** A button and the dialog that it opens. */
const Opener = component<OpenerShape>('Opener', {
  // An opener placed inside another one's dialog has a flag of its own, so the upper dialog can
  // close while the lower one stays open.
  init: () => ({ open: false }),
  update: {
    Opened: (model) => set(model, { open: true }),
    Closed: (model) => set(model, { open: false }),
  },
  // The caller's dialog props are spread first, so open and onClose from here have the last word.
  // Save and Cancel both do no more than close, since the samples keep no input.
  view: ({ model, props, send }) => (
    <>
      <Button variant="outline" size="sm" onClick={() => send(Msg.Opened())}>
        {props.name}
      </Button>
      <ModalDialog {...props.dialog} open={model.open} onClose={() => send(Msg.Closed())}>
        <div style="display:grid;gap:16px">
          {props.children}
          <div style="display:flex;gap:8px;justify-content:flex-end">
            <Button size="sm" color="secondary" variant="ghost" onClick={() => send(Msg.Closed())}>
              Cancel
            </Button>
            <Button size="sm" onClick={() => send(Msg.Closed())}>
              Save
            </Button>
          </div>
        </div>
      </ModalDialog>
    </>
  ),
})

export const section: GallerySection = {
  title: 'Menus and dialogs',
  // The overflow menu is made by calling a function and not by an element, so its key goes in with
  // the other options.
  view: () => (
    <>
      <Specimen name="Menus">
        <DropdownMenu triggerLabel="Actions" items={actions} />
        <DropdownMenu triggerLabel="Sort" triggerIcon="filter" triggerVariant="ghost" items={orders} />
        <DropdownMenu triggerLabel="Upwards" items={actions} side="top" align="end" />
        <DropdownMenu triggerLabel="Long" items={many} />
        <DropdownMenu triggerLabel="Disabled" items={actions} disabled />
        {overflowMenu({ key: 'more', label: 'More', items: actions, onPick: () => {} })}
      </Specimen>
      <Specimen name="Menus with more">
        <MenuSamples />
      </Specimen>
      <Specimen name="Dialogs">
        <Opener name="Small" dialog={{ title: 'Rename the chat', size: 'sm' }}>
          <Input value="Fix the login" ariaLabel="Name" attrs={{ autofocus: true }} />
        </Opener>
        <Opener
          name="With a menu"
          dialog={{ title: 'New project', description: 'Its folder is made when the first chat begins.' }}
        >
          <Input value="" placeholder="Name" ariaLabel="Name" />
          <div style="display:flex;gap:8px">
            <SelectControl value="3" items={many} ariaLabel="Branch" />
            <DropdownMenu triggerLabel="More" items={actions} />
            <Opener name="Another" dialog={{ title: 'Above the first', size: 'sm' }} />
          </div>
        </Opener>
        <Opener name="At the top" dialog={{ title: 'Choose model', hideHeader: true, placement: 'top' }}>
          <Input value="" placeholder="Search models…" ariaLabel="Search models" />
        </Opener>
        <Opener name="Long" dialog={{ title: 'Licences', size: 'lg' }}>
          {many.map(({ value, label }) => (
            <p key={value}>{label}: none of its files may be sold without the names of those who wrote them.</p>
          ))}
        </Opener>
      </Specimen>
    </>
  ),
}
