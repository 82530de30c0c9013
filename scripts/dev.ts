import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { watch } from 'node:fs'
import path from 'node:path'
import { createServer } from 'vite'
import { buildBridge, pages } from './pages.ts'
import { forgetNpm, mainScript, root } from './project.ts'
import { needWindows } from './system.ts'

// npm run dev [-- ARGUMENT …]: pages reload when a file of theirs changes, the main process starts again when one of
// its own does. Closing the last window ends it all.
needWindows()
const server = await createServer({
  ...pages,
  server: { host: '127.0.0.1', fs: { allow: [root] } },
  experimental: { bundledDev: true }, // single modules, by the hundred, take seconds
})
await server.listen()
process.env.VX_RENDERER_URL = server.resolvedUrls!.local[0]
forgetNpm()

let program: ChildProcess
process.on('SIGTERM', () => program.kill())
process.on('SIGINT', () => {}) // the terminal sends it to the program too

while (true) {
  const changed = nextChange()
  await buildBridge().catch((error) => console.error(error.message))
  program = spawn(process.execPath, [mainScript, ...process.argv.slice(2)], { stdio: 'inherit' })
  const ended = once(program, 'exit')
  const [code] = await Promise.race([ended, changed])
  if (code === 0) process.exit()
  if (code !== undefined) console.error('The main process has failed. It starts again with the next change.')
  await changed
  if (program.kill()) await ended
}

/** Resolves once files of the main process have changed and all is quiet again: an editor may write several. */
function nextChange(): Promise<[]> {
  return new Promise((resolve) => {
    let quiet: NodeJS.Timeout | undefined
    const watchers = ['main', 'shared', 'platform'].map((folder) =>
      watch(path.join(root, folder), { recursive: true }, (_, file) => {
        if (!file || /^page[\\/]|\.test\./.test(file)) return
        clearTimeout(quiet)
        quiet = setTimeout(() => {
          for (const watcher of watchers) watcher.close()
          resolve([])
        }, 150)
      }),
    )
  })
}
