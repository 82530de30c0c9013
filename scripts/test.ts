import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { buildStaleParts } from './build-parts.ts'
import { needModelServer } from './model-server.ts'
import { allParts } from './parts.ts'
import { findProblems } from './problems.ts'
import { run } from './run.ts'
import { needTestPrograms } from './system.ts'

// npm test [-- FILTER …]: everything that has to be right before a change goes in.
needTestPrograms()
needModelServer()
await buildStaleParts(...allParts)

// A test that fails may leave files behind. They go with this folder.
const folder = mkdtempSync(path.join(tmpdir(), 'vx-'))
Object.assign(process.env, { TMPDIR: folder, TEMP: folder, TMP: folder })
const [problems, tests] = await Promise.all([findProblems(), runTests()])
rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
if (problems) console.error(problems)
process.exitCode = problems ? 1 : tests.code

/** On a busy machine a page may not reach the server that hands out the tests. Then no test has failed, and all run again. */
async function runTests(): Promise<{ code: number }> {
  const once = () =>
    run('node_modules/vitest/vitest.mjs', ['run', ...process.argv.slice(2)], process.stdout.isTTY ? 'show' : 'both')
  const first = await once()
  const isUnreached = /Cannot connect to the server in \d+ seconds/.test(first.output)
  return first.code !== 0 && isUnreached && !/ FAIL /.test(first.output) ? once() : first
}
