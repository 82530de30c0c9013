import { needModelServer } from './model-server.ts'
import { findProblems } from './problems.ts'

// npm run check: types, lint, format and layers, in seconds.
await needModelServer() // its types are checked, too
const problems = await findProblems()
console.error(problems || 'Types, lint, format and layers are in order.')
process.exitCode = problems ? 1 : 0
