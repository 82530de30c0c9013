import { buildStaleParts } from './build-parts.ts'
import { needModelServer } from './model-server.ts'
import { findProblems } from './problems.ts'
import { run } from './run.ts'
import { needTestPrograms } from './system.ts'

// npm test [-- FILTER …]: everything that has to be right before a change goes in.
needTestPrograms()
needModelServer()
await buildStaleParts('main', 'pages', 'bridge')
const [problems, tests] = await Promise.all([
  findProblems(),
  run('node_modules/vitest/vitest.mjs', ['run', ...process.argv.slice(2)], 'show'),
])
if (problems) console.error(problems)
process.exitCode = problems ? 1 : tests.code
