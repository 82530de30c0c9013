/*
 * Checks in a browser that the root element follows the desktop's window, and that the first model
 * is put together from the host's state and what the browser has stored. A made-up window keeps
 * the listeners it is given, so a test can push a change itself. The root element and
 * `localStorage` are shared by the tests and therefore emptied before each one.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import type { DesktopInitialState, NativeThemeState } from '#shared/ipc/initial-state.ts'
import { initAppModel } from '../app/model/app-model.ts'
import { hostGlobals } from '../host-bridge/host-globals.ts'
import { type DesktopWindow, dressDocument, knownAtStart, readPageFacts } from './desktop-window.ts'

const plain: NativeThemeState = {
  shouldUseDarkColors: true,
  shouldUseHighContrastColors: false,
  shouldDifferentiateWithoutColor: false,
}

/**
 * The values are picked for their edges: blanks around `cwd`, a recent folder that repeats it, an
 * empty one, and a blank label that makes the version be built from its parts.
 */
const state = {
  os: 'linux',
  cwd: ' /work/site ',
  recentCwds: ['/old', '/work/site', ''],
  appVersionLabel: ' ',
  version: '1.2.3',
  channel: 'dev',
  commit: 'ABCDEF0123',
  theme: { id: 'darklit' },
  nativeTheme: plain,
} as unknown as DesktopInitialState

/** A window whose two pushes the test sends itself. */
function openWindow() {
  // `dressDocument` replaces these empty functions later. Tests must call them through `pushed`,
  // since a function taken out early would still be the empty one.
  const pushed = { fullScreen: (_: boolean) => {}, theme: (_: NativeThemeState) => {} }
  const desktop: DesktopWindow = {
    initialState: state,
    window: {
      onFullScreenChange(listener) {
        pushed.fullScreen = listener
      },
    },
    theme: {
      onNativeThemeChange(listener) {
        pushed.theme = listener
      },
    },
  }
  return { desktop, pushed }
}

const root = document.documentElement

beforeEach(() => {
  localStorage.clear()
  // `getAttributeNames` gives an array of its own, so removing attributes doesn't disturb the
  // loop.
  for (const name of root.getAttributeNames()) root.removeAttribute(name)
})

test('the document follows its window', () => {
  const { desktop, pushed } = openWindow()
  dressDocument(desktop)
  expect({ ...root.dataset }).toMatchObject({ desktopHost: 'desktop-shell', desktopOs: 'linux', colorTheme: 'darklit' })
  expect(root.matches('[data-high-contrast]')).toBe(false)
  pushed.theme({ ...plain, shouldUseHighContrastColors: true })
  pushed.fullScreen(true)
  expect(root.matches('[data-high-contrast][data-desktop-fullscreen=true]')).toBe(true)
  // The theme came from the desktop and is applied without being stored.
  expect(localStorage.length).toBe(0)
})

test('the first model holds what the host and this browser know', () => {
  localStorage.setItem('vx.modelPicker.favorites.v1', '["m"]')
  const { desktop } = openWindow()
  const facts = readPageFacts(desktop)
  // The trimmed `cwd` comes first and its repeat falls away, which leaves `/work/site` and `/old`.
  // The commit appears in the label as its first seven characters in lower case.
  expect(initAppModel(facts, knownAtStart(desktop))).toMatchObject({
    cwd: '/work/site',
    recentCwds: ['/work/site', '/old'],
    appVersion: 'v1.2.3-dev.abcdef0',
    favoriteModels: ['m'],
    selectedModel: 'google/gemini-4-neon',
  })
  // The mere presence of this attribute makes the page narrow, whatever the width of the test's
  // window, and so both side panels start closed.
  root.dataset.mobileOs = 'ios'
  hostGlobals.__VX_MOBILE_INIT__ = { appVersion: '2.0' }
  // The setup before each test clears attributes and storage but not this global, so the test
  // removes it itself.
  onTestFinished(() => {
    delete hostGlobals.__VX_MOBILE_INIT__
  })
  expect(initAppModel(readPageFacts(null), knownAtStart(null))).toMatchObject({
    sidebarOpen: false,
    chatInfoOpen: false,
    cwd: '',
    appVersion: 'v2.0',
  })
})
