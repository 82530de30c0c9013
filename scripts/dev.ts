import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { watch } from 'node:fs'
import path from 'node:path'
import { createServer } from 'vite'
import { defaultUserDataPath } from '#platform/shell/program.ts'
import { buildParts, buildStaleParts } from './build-parts.ts'
import { bringModelServer } from './model-server.ts'
import { allParts, builtMain, type PartName, parts } from './parts.ts'
import { forgetNpm, root } from './project.ts'
import { needWindows } from './system.ts'

// npm run dev [-- ARGUMENT …]: pages reload when a file of theirs changes, the main process starts again when one of
// its own does. Closing the last window ends it all.
needWindows()
await bringModelServer()
/** The first is served as it is written. The other is built once, since it has another root. */
const pages: PartName[] = ['pages', 'worldwright']
await buildStaleParts(...allParts.filter((name) => name === 'worldwright'))
const server = await createServer({
  ...parts.pages.vite,
  configFile: false,
  publicDir: false,
  server: { host: '127.0.0.1', fs: { allow: [root] } },
  experimental: { bundledDev: true }, // single modules, by the hundred, take seconds
})
await server.listen()
// A program that is open keeps its own data: two can't share them.
process.env.VX_USER_DATA_DIR ||= defaultUserDataPath('Vantrel Development', process.env)
process.env.VX_RENDERER_URL = server.resolvedUrls!.local[0]
forgetNpm()

let program: ChildProcess | undefined
process.on('SIGTERM', () => program?.kill())
process.on('SIGINT', () => {}) // the terminal sends it to the program too

await restart()
let settled: NodeJS.Timeout | undefined
let restarted = Promise.resolve()
for (const folder of ['main', 'shared', 'platform']) {
  watch(path.join(root, folder), { recursive: true }, (_, file) => {
    if (!file || /^page[\\/]|\.test\./.test(file)) return
    clearTimeout(settled) // an editor may write several files at once
    settled = setTimeout(() => (restarted = restarted.then(restart)), 150)
  })
}

/** With an error in the source, the old program goes on. */
async function restart() {
  try {
    await buildParts(...allParts.filter((name) => !pages.includes(name)))
  } catch (error) {
    console.error(error instanceof Error ? error.message : error)
    return
  }
  const old = program
  program = undefined
  if (old?.kill()) await once(old, 'exit')
  program = start()
}

function start(): ChildProcess {
  const child = spawn(process.execPath, [builtMain, ...process.argv.slice(2)], { stdio: 'inherit' })
  child.on('exit', (code) => {
    if (child !== program) return
    if (code === 0) process.exit()
    console.error('The main process has failed. It starts again with the next change.')
  })
  return child
}
