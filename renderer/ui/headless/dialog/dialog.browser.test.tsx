/*
 * Plays dialogs with real keys and clicks in a browser, and checks where the focus goes, what
 * closes them and what stays usable on the page. `drawDialog` draws one from its props;
 * `showDialog` adds an owner that grants each request and logs the reasons for closing along with
 * `opened` and `gone`. Tests with several dialogs or a menu play scenes of their own, in which the
 * empty scene again means that all is closed. Buttons are found by their text in the whole
 * document, so names must differ within a test, and a button put into the body by hand has to be
 * removed by hand.
 */
import type { ComponentChildren, ComponentProps } from 'preact'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { play, Stage, show } from '#platform/page/stage.fixture.tsx'
import '../../kit.css'
import { Menu } from '../menu/menu.tsx'
import { Dialog } from './dialog.tsx'

const button = (name: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent === name)!
/**
 * Text comes first, the id only when there is none: an empty popup gives `dialog`, but one that
 * holds both buttons would give `FirstLast`.
 */
const focused = () => document.activeElement!.textContent || document.activeElement!.id
/**
 * Shift is held down by `>` and let go by `/`, so that Tab is pressed in between.
 */
const tabBack = '{Shift>}{Tab}{/Shift}'

type Props = Omit<ComponentProps<typeof Dialog>, 'open' | 'children'>

/** A dialog that can be seen without a style sheet. */
const drawDialog = (props: Props & { open: boolean; id: string }, children: ComponentChildren) => (
  <Dialog key={props.id} {...props}>
    {(dialog) => [
      dialog.trigger(<button type="button">Open {props.id}</button>),
      dialog.portal(
        <div>
          {dialog.viewport(
            <div id={`around ${props.id}`} style={props.modal === undefined ? 'position:fixed;inset:0' : ''}>
              {dialog.popup(<div style="position:fixed;inset:20%;background:grey">{children}</div>)}
            </div>,
          )}
        </div>,
      ),
    ]}
  </Dialog>
)

/** Its owner does as it is asked, and logs why. */
function showDialog(
  props: Props = {},
  children: ComponentChildren = [
    <button key="1" type="button">
      First
    </button>,
    <button key="2" type="button">
      Last
    </button>,
  ],
) {
  const log: Array<string> = []
  const stage = show(Stage, {
    draw: (scene, play) =>
      drawDialog(
        {
          ...props,
          id: 'dialog',
          open: scene !== '',
          onRequestedOpen: () => play('open'),
          // The reason is logged before the scene changes, so it stands ahead of the `gone` that
          // follows from it.
          onRequestedClose: ({ reason }) => {
            log.push(reason)
            play('')
          },
          onSettled: ({ open }) => log.push(open ? 'opened' : 'gone'),
        },
        scene !== 'emptied' && children,
      ),
  })
  return { ...stage, log }
}

test('the focus moves in, goes round inside and comes back', async () => {
  const { log } = showDialog()
  await userEvent.click(button('Open dialog'))
  // Opening gives `First`; two Tabs go to `Last` and round to `First`, and Shift+Tab goes round
  // the other way to `Last`.
  const stops = [focused()]
  for (const key of ['{Tab}', '{Tab}', tabBack]) {
    await userEvent.keyboard(key)
    stops.push(focused())
  }
  expect(stops).toEqual(['First', 'Last', 'First', 'Last'])
  await userEvent.keyboard('{Escape}')
  expect([focused(), document.activeElement!.matches(':focus-visible')]).toEqual(['Open dialog', true])
  // Only the last two entries count: Escape may come before the opening has settled, and then
  // there is no `opened`.
  await vi.waitFor(() => expect(log.slice(-2)).toEqual(['escape-key', 'gone']))
})

test('when nothing in it can have the focus, the popup has it', async () => {
  const { send } = showDialog()
  await userEvent.click(button('Open dialog'))
  button('First').disabled = true
  // The id is compared directly, since the popup still has text that `focused` would return
  // instead.
  await vi.waitFor(() => expect(document.activeElement!.id).toBe('dialog'))
  button('Last').focus()
  // The scene `emptied` isn't the empty one, so the dialog stays open while the button with the
  // focus is taken out of it.
  send(play('emptied'))
  await vi.waitFor(() => expect(focused()).toBe('dialog'))
  await userEvent.keyboard('{Tab}')
  expect(focused()).toBe('dialog')
  await userEvent.keyboard(tabBack)
  expect(focused()).toBe('dialog')
})

// Here `open` is fixed at true and closing drops the whole component, so there is no way out to
// wait for: the focus has to be given back as the dialog is removed.
test('the focus comes back also when the dialog is taken away at once', async () => {
  show(Stage, {
    draw: (scene, play) => [
      <button key="button" type="button" onClick={() => play('open')}>
        Button
      </button>,
      scene !== '' && drawDialog({ id: 'dialog', open: true, onRequestedClose: () => play('') }, null),
    ],
  })
  await userEvent.click(button('Button'))
  expect([focused(), button('Button').inert]).toEqual(['dialog', true])
  await userEvent.keyboard('{Escape}')
  expect([focused(), button('Button').inert]).toEqual(['Button', false])
})

test('a double click opens it and leaves the focus inside', async () => {
  const { log } = showDialog()
  await userEvent.dblClick(button('Open dialog'))
  // The second click could close the dialog again, as a press on its button or beside the popup.
  // Either would have left a reason in the log.
  await vi.waitFor(() => expect([log, focused()]).toEqual([['opened'], 'First']))
})

test('a press closes it that begins and ends beside it', async () => {
  const { log, send } = showDialog()
  const around = () => document.getElementById('around dialog')!
  // A browser sends the click of a press that begins on one element and ends on another to what
  // holds both. Here that is the viewport, where a click beside the popup arrives too, so the
  // click alone can't tell the two apart.
  const press = (from: Element, to: Element) => {
    const at = { bubbles: true, isPrimary: true, pointerType: 'mouse' }
    from.dispatchEvent(new PointerEvent('pointerdown', at))
    to.dispatchEvent(new PointerEvent('pointerup', at))
    const clicked = from === to ? from : around() // what holds both
    clicked.dispatchEvent(new PointerEvent('click', { ...at, detail: 1 }))
  }
  send(play('open'))
  await vi.waitFor(() => expect(log).toEqual(['opened']))
  press(around(), button('First'))
  press(button('First'), around())
  expect(log).toEqual(['opened'])
  press(around(), around())
  await vi.waitFor(() => expect(log).toEqual(['opened', 'outside-press', 'gone']))

  log.length = 0
  send(play('open'))
  await vi.waitFor(() => expect(log).toEqual(['opened']))
  const touch = new PointerEvent('pointerdown', {
    bubbles: true,
    cancelable: true,
    isPrimary: true,
    pointerType: 'touch',
  })
  around().dispatchEvent(touch)
  // A touch closes the dialog on `pointerdown` already, without waiting for the click.
  expect([log.at(-1), touch.defaultPrevented]).toEqual(['outside-press', true])
  const click = new MouseEvent('click', { bubbles: true, cancelable: true })
  button('Open dialog').dispatchEvent(click)
  // Still two entries, `opened` and `outside-press`: nothing was awaited since the touch, so
  // `gone` can't be there yet.
  expect([log.length, click.defaultPrevented]).toEqual([2, true]) // what lies below isn't pressed
})

test('a dialog that is not modal leaves the page usable, and closes when the person turns to it', async () => {
  const { log } = showDialog({ modal: false })
  const other = document.body.appendChild(document.createElement('button'))
  other.textContent = 'Other'
  await userEvent.click(button('Open dialog'))
  await vi.waitFor(() => expect([focused(), other.inert]).toEqual(['First', false]))
  await userEvent.click(button('Last'))
  expect(log).toEqual(['opened'])
  await userEvent.keyboard('{Tab}')
  // The focus stays on `Other`, where the person has moved it, and isn't taken back to the
  // dialog's button.
  await vi.waitFor(() => expect([log, focused()]).toEqual([['opened', 'focus-out', 'gone'], 'Other']))

  await userEvent.click(button('Open dialog'))
  await userEvent.click(other)
  // Entries 0 to 2 are from the first round and 3 is the second `opened`, so the new reason stands
  // at 4. The focus leaves as well, but by then the dialog is no longer open and asks only once.
  await vi.waitFor(() => expect([log.slice(4), focused()]).toEqual([['outside-press', 'gone'], 'Other']))
  other.remove()
})

test('a dialog may keep only the Tab key inside', async () => {
  showDialog({ modal: 'trap-focus', disablePointerDismissal: true })
  const other = document.body.appendChild(document.createElement('button'))
  other.textContent = 'Other'
  await userEvent.click(button('Open dialog'))
  await userEvent.click(button('Last'))
  await userEvent.keyboard('{Tab}')
  // `Other` is hidden from assistive technology but not inert, so a click can still reach it and
  // take the focus out.
  expect([focused(), other.inert, other.ariaHidden]).toEqual(['First', false, 'true'])
  await userEvent.click(other)
  expect(focused()).toBe('Other')
  other.remove()
})

test('of dialogs in one another, only the last one closes', async () => {
  show(Stage, {
    draw: (scene, play) =>
      drawDialog(
        { id: 'outer', open: scene !== '', onRequestedOpen: () => play('outer'), onRequestedClose: () => play('') },
        drawDialog(
          {
            id: 'inner',
            open: scene === 'inner',
            onRequestedOpen: () => play('inner'),
            // Closing the inner dialog leads back to `outer`, not to the empty scene. If one
            // Escape reached both dialogs, the focus would be on `Open outer` a step too early.
            onRequestedClose: () => play('outer'),
          },
          <button type="button">Deep</button>,
        ),
      ),
  })
  const where: Array<string> = []
  await userEvent.click(button('Open outer'))
  for (const act of ['{Enter}', '{Escape}', '{Escape}']) {
    await userEvent.keyboard(act)
    where.push(focused())
  }
  expect(where).toEqual(['Deep', 'Open inner', 'Open outer'])
})

/** A menu that is open in the scene `menu`; its item plays another one. */
const drawMenu = (scene: string, play: (scene: string) => void, [closed, picked]: readonly [string, string]) => (
  <Menu
    key="menu"
    open={scene === 'menu'}
    items={[{ value: 'a', label: 'Settings' }]}
    onRequestedOpen={() => play('menu')}
    onRequestedClose={() => scene === 'menu' && play(closed)}
    onPicked={() => play(picked)}
  >
    {(menu) => [
      menu.trigger(<button type="button">Menu</button>),
      menu.positioner(<div>{menu.popup(<div>{menu.item(<div>Settings</div>, 'a')}</div>)}</div>),
    ]}
  </Menu>
)

test.each(['before', 'behind'])(
  'a dialog that a menu %s it has opened gives the focus back to its button',
  async (place) => {
    show(Stage, {
      draw: (scene, play) => {
        // The scenes that the menu asks for are ignored: from the empty one it goes to `menu`,
        // from any other to `dialog`. So the dialog opens whether the menu first asks to close or
        // first tells of the pick.
        const menu = drawMenu(scene, () => play(scene === '' ? 'menu' : 'dialog'), ['', ''])
        const dialog = drawDialog(
          { id: 'dialog', open: scene === 'dialog', onRequestedClose: () => play('') },
          <button type="button">Save</button>,
        )
        // The menu gives the focus back while the dialog takes it. The result must not depend on
        // which of them is drawn first.
        return place === 'before' ? [menu, dialog] : [dialog, menu]
      },
    })
    await userEvent.click(button('Menu'))
    await userEvent.keyboard('{ArrowDown}{Enter}')
    expect(focused()).toBe('Save')
    await userEvent.keyboard('{Escape}')
    expect(focused()).toBe('Menu')
  },
)

test('Escape and presses beside a menu leave the dialog around it open', async () => {
  show(Stage, {
    draw: (scene, play) =>
      drawDialog(
        { id: 'dialog', open: scene !== '', onRequestedOpen: () => play('open'), onRequestedClose: () => play('') },
        drawMenu(scene, play, ['open', 'open']),
      ),
  })
  // The popup is inert whenever it is closed. If it isn't in the document at all, `undefined ===
  // false` makes this false too.
  const isOpen = (id: string) => document.getElementById(id)?.inert === false
  const isMenuOpen = () => button('Menu').ariaExpanded === 'true'
  await userEvent.click(button('Open dialog'))
  await userEvent.click(button('Menu'))
  await userEvent.keyboard('{Escape}')
  expect([isMenuOpen(), isOpen('dialog'), focused()]).toEqual([false, true, 'Menu'])

  await userEvent.keyboard('{Enter}')
  expect(isMenuOpen()).toBe(true)
  // The popup is inset by 20%, so a point 5 pixels from the corner lies beside it. `force` skips
  // the check that nothing covers that point while the menu is open.
  await userEvent.click(document.getElementById('around dialog')!, { position: { x: 5, y: 5 }, force: true })
  expect([isMenuOpen(), isOpen('dialog'), focused()]).toEqual([false, true, 'Menu'])
  // The same press once more, now without an open menu, reaches the dialog and closes it.
  await userEvent.click(document.getElementById('around dialog')!, { position: { x: 5, y: 5 } })
  expect(isOpen('dialog')).toBe(false)
})
