/*
 * Prepares what the program needs in a fixed order, display and browser first, so that lacking
 * either ends the process before anything is built.
 */
import { pathToFileURL } from 'node:url'
import { buildStaleParts } from './build-parts.ts'
import { bringModelServer } from './model-server.ts'
import { allParts, builtMain } from './parts.ts'
import { forgetNpm } from './project.ts'
import { needWindows } from './system.ts'

// npm start [-- ARGUMENT …]: the program, in this process.
needWindows()
await bringModelServer()
await buildStaleParts(...allParts)
forgetNpm()
process.argv[1] = builtMain
await import(pathToFileURL(builtMain).href)
