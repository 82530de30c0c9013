import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { createShell } from '#platform/shell/index.ts'
import { desktopChannelTable } from '#shared/ipc/channels.ts'

const shell = createShell({ name: 'Vantrel', entry: import.meta.filename })
const { app, schemes, windows } = shell

/** What the build makes: the pages' folder and the bridge script. */
const built = path.join(app.appPath, 'dist')
const pagePolicy = "default-src 'self'; style-src 'self' 'unsafe-inline'; object-src 'none'; frame-ancestors 'none'"

if (app.requestSingleInstance()) await open()
else app.exit(0)

async function open() {
  schemes.declare([{ scheme: 'vantrel', host: 'app', fetch: true }])
  schemes.handle('vantrel', servePage)
  app.on('all-windows-closed', () => app.quit())
  app.on('second-instance', () => {
    // The list may be empty, in which case nothing happens.
    const [window] = windows.all()
    window?.restore()
    window?.focus()
  })

  // Reading begins before the start and is awaited when the window needs the script, so the two
  // overlap.
  const bridge = readFile(path.join(built, 'bridge.js'), 'utf8')
  await app.start({})
  const window = windows.create({
    title: 'Vantrel',
    width: 1280,
    height: 800,
    minWidth: 680,
    minHeight: 500,
    backgroundColor: '#000000',
    bridge: { script: await bridge, args: [], channels: desktopChannelTable },
  })
  window.page.load(process.env.VX_RENDERER_URL ?? 'vantrel://app/index.html')
}

async function servePage(request: Request): Promise<Response> {
  // The query plays no part: `/index.html?a=1` gives the same file as `/index.html`.
  const { pathname } = new URL(request.url)
  // Normalised as an absolute path, the address cannot lead out of the folder.
  const file = path.join(built, 'renderer', path.posix.normalize(decodeURIComponent(pathname)))
  try {
    // The range is passed on, and status and headers come back from the fetch, so partial answers
    // stay partial.
    const { body, status, headers } = await schemes.fetchFile(file, request.headers.get('range'))
    headers.set('X-Content-Type-Options', 'nosniff')
    if (file.endsWith('.html')) headers.set('Content-Security-Policy', pagePolicy)
    return new Response(body, { status, headers })
  } catch {
    return new Response('Not found', { status: 404 })
  }
}
