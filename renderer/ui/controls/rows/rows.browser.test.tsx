/*
 * Checks in a real browser which elements and ARIA attributes a `Row` and a `SettingsSection` come
 * out as. `drawRow` puts one row on the stage and returns its outer element, whose first child is
 * the part that is pressed.
 */
import type { VNode } from 'preact'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Stage, show } from '#platform/page/stage.fixture.tsx'
import '../../kit.css'
import { Row } from './row.tsx'
import { SettingsSection } from './settings-section.tsx'

const drawRow = (row: VNode) => show(Stage, { draw: () => row }).element.querySelector<HTMLElement>('.vx-row')!

test('a row is a button when it does something, else a link when it leads somewhere', () => {
  const act = () => {}
  // `onSelect` goes before `href`, so the first row is a button in spite of its address. A
  // disabled link has nothing left to do and becomes a plain `div`.
  const mains = [
    <Row label="Chats" onSelect={act} href="/chats" selected />,
    <Row label="Chats" onSelect={act} expanded={false} controls="list" />,
    <Row label="Chats" onSelect={act} expanded controls="list" />,
    <Row label="Chats" href="/chats" selected />,
    <Row label="Chats" href="/chats" disabled />,
  ].map((row) => {
    const main = drawRow(row).firstElementChild!
    return [main.localName, main.ariaCurrent, main.ariaExpanded, main.getAttribute('aria-controls')]
  })
  expect(mains).toEqual([
    ['button', 'true', null, null],
    ['button', null, 'false', null],
    ['button', null, 'true', 'list'],
    ['a', 'page', null, null],
    ['div', null, null, null],
  ])
})

test('the hint of a row shows with the keyboard, and screen readers always find it', async () => {
  const row = drawRow(<Row label="Reports" hint={{ id: 'why', sentence: 'They help.' }} onSelect={() => {}} />)
  const hint = document.getElementById(row.firstElementChild!.getAttribute('aria-describedby')!)!
  // `textContent` also reads hidden text, here the row's label as the name and then the sentence.
  // `visibilityProperty` makes the check heed CSS `visibility`, not just `display`.
  expect([hint.textContent, hint.checkVisibility({ visibilityProperty: true })]).toEqual(['ReportsThey help.', false])
  await userEvent.keyboard('{Tab}')
  await vi.waitFor(() => expect(hint.checkVisibility({ visibilityProperty: true })).toBe(true))
})

test('a section without rows has no list', () => {
  const { element } = show(Stage, {
    draw: () => <SettingsSection title="Keys" rows={[null, false]} after="None yet" />,
  })
  // Both rows are falsy, so no empty list is announced, while `after` still shows.
  expect([element.textContent, element.querySelector('[role=list]')]).toEqual(['KeysNone yet', null])
})
