import { createShell } from '../index.ts'

/** The smallest program: its browser runs, and a test opens the windows. */
const shell = createShell({ name: 'Vantrel Test', entry: import.meta.filename })
shell.schemes.declare([
  { scheme: 'vantrel', host: 'app', fetch: true },
  { scheme: 'vx-artifact', host: 'preview' },
])
await shell.app.requestSingleInstance()
await shell.app.start({}) // with a window, as for people: such a browser ends with its last one
