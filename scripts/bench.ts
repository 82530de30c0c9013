import { buildStalePages } from './pages.ts'
import { run } from './run.ts'

// npm run bench: how fast the program is on this machine.
await buildStalePages()
process.exitCode = (await run('bench/run.ts', [], 'show')).code
