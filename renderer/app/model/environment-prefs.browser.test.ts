/*
 * Checks against the browser's real `localStorage` that choices are merged with stored ones and
 * that unusable ones give way to the defaults.
 */
import { beforeEach, expect, test } from 'vitest'
import { readEnvironmentPrefs, writeEnvironmentPrefs } from './environment-prefs.ts'
import { defaultEnvironmentPrefs } from './environments.ts'

const store = (text: string) => localStorage.setItem('vx.bare.environment.prefs.v1', text)
beforeEach(() => localStorage.clear())

test('a choice is kept with what was stored beside it', () => {
  // The blanks around the host's id and both slashes at the end of the origin are gone when it is
  // read.
  store('{ "localPairedOrigin": "http://127.0.0.1:7//", "activeDesktopHostId": " pc ", "activeTargetKind": "desktop" }')
  writeEnvironmentPrefs({ activeEnvId: 'own' })
  expect(readEnvironmentPrefs()).toEqual({
    activeEnvId: 'own',
    activeTargetKind: 'desktop',
    activeDesktopHostId: 'pc',
    activeDesktopCwd: null,
    localPairedOrigin: 'http://127.0.0.1:7',
  })
})

test('what makes no sense is not taken over', () => {
  // Not JSON, not a record, and a record with a desktop target that names no host beside an origin
  // that isn't http.
  for (const stored of ['none', '[]', '{ "activeTargetKind": "desktop", "localPairedOrigin": "vantrel://app" }']) {
    store(stored)
    expect(readEnvironmentPrefs()).toEqual(defaultEnvironmentPrefs)
  }
})
