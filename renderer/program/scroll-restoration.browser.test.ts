/*
 * Checks that scroll positions are saved for each address and come back with the history, even
 * when the page is too short at first. Each test gets a new container and its own installation,
 * which has to be ended afterwards because only one can be active at a time.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installScrollRestoration } from './scroll-restoration.ts'

const address = location.pathname + location.search
const key = (query: string) => `vx.viewport.scroll.v1:${location.pathname}${query}`

let container: HTMLElement
let uninstall: () => void

beforeEach(() => {
  document.body.innerHTML =
    '<div id="app" style="height:100px;overflow:auto"><div id="inner" style="height:2000px;overflow:auto"></div></div>'
  container = document.getElementById('app')!
  uninstall = installScrollRestoration()
})
afterEach(() => {
  uninstall()
  sessionStorage.clear()
  history.replaceState(null, '', address)
})

test('going back brings back the position of that address', async () => {
  history.pushState(null, '', '?page=a')
  // Each new scroll restarts the delay before saving, so the last position is the one to wait for.
  for (const top of [100, 200, 300]) container.scrollTop = top
  await vi.waitFor(() => expect(sessionStorage.getItem(key('?page=a'))).toBe('300'))

  history.pushState(null, '', '?page=b')
  container.scrollTop = 50
  history.back()
  await vi.waitFor(() => expect(container.scrollTop).toBe(300))
  history.back()
  // Nothing was stored for the first address, which counts as 0.
  await vi.waitFor(() => expect(container.scrollTop).toBe(0))
})

test('a position that is not there yet is tried again while the page grows', async () => {
  sessionStorage.setItem(key(location.search), '2500')
  dispatchEvent(new PopStateEvent('popstate'))
  // 2000 px of content in a box of 100 can scroll to 1900 at most. That is 600 short of 2500, so
  // the next frames try again until the content has grown.
  await vi.waitFor(() => expect(container.scrollTop).toBe(1900))
  document.getElementById('inner')!.style.height = '4000px'
  await vi.waitFor(() => expect(container.scrollTop).toBe(2500))
})

test('a second installation changes nothing, nor does its end', async () => {
  // The second call gets an end that does nothing; the first installation must still save after
  // it.
  installScrollRestoration()()
  container.scrollTop = 70
  await vi.waitFor(() => expect(sessionStorage.getItem(key(location.search))).toBe('70'))
})
