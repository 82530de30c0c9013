import { pathToFileURL } from 'node:url'
import { buildStalePages } from './pages.ts'
import { forgetNpm, mainScript } from './project.ts'
import { needWindows } from './system.ts'

// npm start [-- ARGUMENT …]: the program, in this process.
needWindows()
await buildStalePages()
forgetNpm()
process.argv[1] = mainScript
await import(pathToFileURL(mainScript).href)
