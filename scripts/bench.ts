import path from 'node:path'
import { buildStaleParts, buildWith } from './build-parts.ts'
import { allParts, parts } from './parts.ts'
import { root } from './project.ts'
import { run } from './run.ts'

// npm run bench: how fast the program is on this machine. What reports when it can be used is built into it.
const reporter = { 'report-usable': path.join(root, 'bench/report-usable.ts') }
await buildStaleParts(...allParts)
await buildWith(parts.main.vite, { build: { rolldownOptions: { input: reporter } } })
process.exitCode = (await run('bench/run.ts', [], 'show')).code
