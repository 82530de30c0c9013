/*
 * Checks which pages get a bridge and with which start state. A state is encoded into a window
 * argument as the reader expects it, then resolved for a page address. There are three outcomes:
 * the given state, the default one, or null for no bridge at all.
 */
import { expect, test } from 'vitest'
import { CLOUD_ORIGIN } from '#shared/net/cloud-origins.ts'
import { defaultDesktopInitialState, resolveBridgeState } from './resolve-state.ts'

const page = 'vantrel://app/index.html'
/**
 * The percent sign and the space show that the text survives encoding: `50% done` travels as
 * `50%25%20done`.
 */
const state = { ...defaultDesktopInitialState('linux'), cwd: '/home/me/50% done', recentCwds: ['/a'] }
const development = { ...state, isDevBuild: true, origin: 'http://127.0.0.1:5173' }

const argument = (value: unknown) => `--vx-desktop-state=${encodeURIComponent(JSON.stringify(value))}`
/**
 * The platform differs from the `linux` of `state` on purpose: a default state says `macos`, so
 * the two can't be mistaken for each other.
 */
const resolve = (url: string, ...args: string[]) =>
  resolveBridgeState({ isMainFrame: true, platform: 'darwin', args }, url)

test('a page of the program gets the state that its window was created with', () => {
  expect(resolve(page, '--other', argument(state))).toEqual(state)
  expect(resolve('http://127.0.0.1:5173/chat', argument(development))).toEqual(development)
})

// The page is the program's own, so it's trusted even without a state, and a bad argument costs it
// the state but not the bridge.
test.each([
  ['none', []],
  ['two of them', [argument(state), argument(state)]],
  ['text that is cut off', [argument(state).slice(0, -20)]],
  ['one of another version', [argument({ ...state, bridgeVersion: 2 })]],
  ['an unknown system', [argument({ ...state, os: 'darwin' })]],
  ['a field of another kind', [argument({ ...state, navigation: { canGoBack: 'no', canGoForward: false } })]],
  ['a folder that is no text', [argument({ ...state, recentCwds: [1] })]],
])('without a usable state it starts with the default one: %s', (_, args) => {
  expect(resolve(page, ...args)).toEqual(defaultDesktopInitialState('darwin'))
})

// The cloud's page is trusted, but its origin isn't the state's, so it gets the default with an
// empty `cwd`.
test('a state is only for pages from where it says', () => {
  expect(resolve(`${CLOUD_ORIGIN}/app`, argument(development))?.cwd).toBe('')
})

// The third row has the right origin and fails because the state isn't of a development build.
test.each([
  ['https://elsewhere.test/', argument(development)],
  ['http://127.0.0.1:3000/', argument(development)],
  ['http://127.0.0.1:5173/', argument({ ...development, isDevBuild: false })],
  [`${CLOUD_ORIGIN}/app`, argument(state)],
  ['about:blank', argument(state)],
])('%s gets no bridge', (url, state) => {
  expect(resolve(url, state)).toBeNull()
})

test('a frame within a page gets none either', () => {
  expect(resolveBridgeState({ isMainFrame: false, platform: 'linux', args: [argument(state)] }, page)).toBeNull()
})
