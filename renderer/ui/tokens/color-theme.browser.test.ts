/*
 * Checks what applying the theme leaves on the document, in the storage and with a stubbed
 * desktop, and how stored values are read back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { applyColorTheme, isKnownColorTheme, readStoredColorTheme } from './color-theme.ts'

const report = vi.fn()
const themeColor = document.createElement('meta')
themeColor.name = 'theme-color'

beforeEach(() => {
  localStorage.clear()
  document.head.append(themeColor)
  vi.stubGlobal('VantrelDesktop', { theme: { reportThemeChange: report } })
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  // The mock serves all tests here, so its calls and a throwing implementation must not reach the
  // next one.
  report.mockReset()
})

test('the theme is put on the document, remembered and reported to the desktop', () => {
  expect(applyColorTheme('darklit')).toMatchObject({ id: 'darklit', label: 'Darklit' })
  expect({ ...document.documentElement.dataset }).toMatchObject({
    theme: 'dark',
    themeMode: 'dark',
    colorTheme: 'darklit',
  })
  expect([document.documentElement.style.colorScheme, themeColor.content]).toEqual(['dark', '#000000'])
  expect({ ...localStorage }).toEqual({ 'vx.color.theme.v1': 'darklit', 'vx.theme.mode.v1': 'dark' })
  expect(report.mock.calls).toEqual([
    [{ id: 'darklit', isDark: true, backgroundColor: '#000000', symbolColor: '#f5f5f7' }],
  ])
})

test('without persisting, only the document changes', () => {
  // The element is shared between the tests, so it is emptied first to prove that this call fills
  // it.
  themeColor.content = ''
  applyColorTheme('darklit', { persist: false })
  expect(themeColor.content).toBe('#000000')
  expect([localStorage.length, report.mock.calls.length]).toEqual([0, 0])
})

test('a blocked storage and a failing desktop are no reason to fail', () => {
  // Spied on the prototype, since assigning `setItem` on `localStorage` itself would store an item
  // of that name.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('blocked')
  })
  report.mockImplementation(() => {
    throw new Error('gone')
  })
  expect(applyColorTheme('darklit').id).toBe('darklit')
  // Storing and reporting catch their errors separately, so the desktop still hears of the theme
  // when the storage throws.
  expect(report).toHaveBeenCalledOnce()
})

test('any stored theme or mode means the one theme', () => {
  expect(readStoredColorTheme()).toBeNull()
  localStorage.setItem('vx.theme.mode.v1', 'light')
  // The colour key is missing, so the mode key is read, and even `light` gives the one theme.
  expect(readStoredColorTheme()).toBe('darklit')
  expect(['darklit', 'Darklit', ' darklit', ''].map(isKnownColorTheme)).toEqual([true, false, false, false])
})
