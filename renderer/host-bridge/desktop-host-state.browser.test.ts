/*
 * Checks in a browser what the page learns about its desktop, with a fake bridge on the globals.
 * One test follows the state from a failing workspace to a full answer, the other follows the
 * start data through its sources.
 */
import { Effect } from 'effect'
import { expect, onTestFinished, test } from 'vitest'
import { callDesktopBridge } from './desktop-calls.ts'
import { getDesktopInitMeta } from './desktop-init-meta.ts'
import { hostGlobals } from './host-globals.ts'

test('the state of the desktop is known also while its workspace says nothing', async () => {
  let answer: object = { ok: false, error: 'Starting.' }
  // `answer` is read at call time, so assigning it later changes the reply, and its `ok: false`
  // overrides the `true` before it.
  hostGlobals.__vxIdeBridge = { platform: 'desktop-shell', invokeIde: async () => ({ ok: true, ...answer }) }
  onTestFinished(() => {
    delete hostGlobals.__vxIdeBridge
  })
  const state = () => Effect.runPromise(callDesktopBridge('app.getState'))
  expect(await state()).toMatchObject({ folder: '', folderLabel: 'workspace', gitDirty: false, models: [] })
  // The trailing backslash leaves an empty last part, so the label must come from `roof`. The
  // model without a name is labelled by its id, and the one without an id is dropped.
  answer = {
    cwd: 'C:\\work\\roof\\',
    git: { branch: 'main', files: [{}] },
    prefs: { selectedModel: 'local' },
    models: [{ id: 'local', name: 'Local', local: true }, { id: 'a/b' }, {}],
  }
  expect(await state()).toMatchObject({
    folderLabel: 'roof',
    gitBranch: 'main',
    gitDirty: true,
    defaultModel: 'local',
    models: [
      { id: 'local', label: 'Local', provider: 'Quorlix' },
      { id: 'a/b', label: 'a/b', provider: 'Vantrel' },
    ],
  })
})

test('a desktop program says what it is, or its platform does', () => {
  expect(getDesktopInitMeta()).toBeNull()
  onTestFinished(() => {
    // TypeScript refuses `delete` on a readonly property, hence the reflective call.
    for (const name of ['__vxIdeBridge', '__VX_DESKTOP_INIT__']) Reflect.deleteProperty(hostGlobals, name)
  })
  hostGlobals.__vxIdeBridge = { platform: 'win32', invokeIde: async () => ({ ok: true }) }
  expect(getDesktopInitMeta()).toEqual({ os: 'windows', appVersion: '1.0.0', fullscreen: false })
  const told = { os: 'linux', appVersion: '2.0.0', fullscreen: true, convexUrl: 'https://data.example.org' }
  Object.assign(hostGlobals, { __VX_DESKTOP_INIT__: told })
  // The injected object comes back itself, ahead of anything derived from the platform.
  expect(getDesktopInitMeta()).toBe(told)
})
