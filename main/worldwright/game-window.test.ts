/*
 * Checks which address the game opens for given options and setting, and which file name an export
 * suggests.
 */
import { expect, test } from 'vitest'
import { resolveWorldwrightUrl } from './game-window.ts'
import { archiveName } from './world-archives.ts'

const built = 'vantrel://app/worldwright/index.html'

// A refused address gives way to the next candidate, and at last to the built page. A world
// replaces the one already in the address.
test.each([
  [{}, undefined, built],
  [{ worldId: 'w 1', inviteCode: 'MARS' }, undefined, `${built}?world=w+1&invite=MARS`],
  [{}, ' http://127.0.0.1:8080/ ', 'http://127.0.0.1:8080/'],
  [{ url: 'http://example.com/' }, 'http://[::1]/?world=old', 'http://[::1]/?world=old'],
  [{ url: 'https://example.com/?world=old', worldId: 'new' }, 'http://localhost/', 'https://example.com/?world=new'],
  [{ url: 'vantrel://elsewhere/' }, 'file:///etc/passwd', built],
  [{ url: 'javascript:alert(1)' }, 'not an address', built],
])('%j with the setting %s opens %s', (options, setting, url) => {
  expect(resolveWorldwrightUrl(options, { VX_WORLDWRIGHT_URL: setting })).toBe(url)
})

// Folders are cut off, a name with nothing usable left becomes `world`, and a full ending isn't
// doubled.
test.each([
  ['My World.zip', 'My-World.gxworld.zip'],
  ['../../x', 'x.gxworld.zip'],
  ['***', 'world.gxworld.zip'],
  ['mars.gxworld.zip', 'mars.gxworld.zip'],
])('the archive %s is suggested as %s', (typed, name) => expect(archiveName(typed)).toBe(name))
