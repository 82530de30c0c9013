/*
 * Draws the sidebar's edge on a bare page in a browser, moves it by key and by double click, and
 * compares the slider's value, the stored width and the CSS variable on the root element.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { component } from '#platform/page/index.ts'
import { show } from '#platform/page/stage.fixture.tsx'
import { readSidebarWidth } from '../../base/sidebar-width.ts'
import { SidebarEdge } from './sidebar-edge.tsx'

interface PageShape {
  props: {}
  model: {}
  messages: {}
  events: {}
}

test('the sidebar keeps the width that a person gives it', async () => {
  localStorage.setItem('vx.sidebar.width.v1', '330')
  const { element } = show(
    component<PageShape>('Page', { init: () => ({}), update: {}, view: () => <SidebarEdge /> }),
    {},
  )
  const edge = element.querySelector<HTMLElement>('[role=slider]')!
  edge.focus()
  // One step is 12, so 330 would become 342; the width stops at 340.
  await userEvent.keyboard('{ArrowRight}')
  expect([edge.ariaValueNow, readSidebarWidth()]).toEqual(['340', 340])
  expect(document.documentElement.style.getPropertyValue('--vx-sidebar-width')).toBe('340px')
  edge.dispatchEvent(new MouseEvent('dblclick'))
  expect(readSidebarWidth()).toBe(264)
  // A stored width that is too large is not cut to 340: reading it gives the usual 264.
  localStorage.setItem('vx.sidebar.width.v1', '341')
  expect(readSidebarWidth()).toBe(264)
})
