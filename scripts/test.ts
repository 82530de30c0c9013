import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import { buildStaleParts } from './build-parts.ts'
import { needModelServer } from './model-server.ts'
import { allParts } from './parts.ts'
import { findProblems } from './problems.ts'
import { run } from './run.ts'
import { needProgramsIn, needTestPrograms } from './system.ts'

/** More files than these don't fail by chance. */
const mostUnlucky = 3

// npm test: everything that has to be right before a change goes in. npm test -- FILTER …: only the tests whose file is
// named so.
const filters = process.argv.slice(2)
needTestPrograms()
await needModelServer()
await buildStaleParts(...allParts)

// A test that fails may leave files behind. They go with this folder, and so does what tests log.
const folder = mkdtempSync(path.join(tmpdir(), 'vx-'))
needProgramsIn(folder)
Object.assign(process.env, { TMPDIR: folder, TEMP: folder, TMP: folder, XDG_CONFIG_HOME: folder })
const [problems, tests] = await Promise.all([filters.length > 0 ? '' : findProblems(), runTests()])
rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
if (problems) console.error(problems)
process.exitCode = problems ? 1 : tests.code

/**
 * On a busy machine a page may not reach the server that hands out the tests, or a person's step comes too early. So what
 * failed runs again with the machine to itself, and is named: what fails twice is wrong, and whatever often needs a second
 * run is to be mended, too.
 */
async function runTests(): Promise<{ code: number }> {
  const runOnly = (files: readonly string[]) => run('node_modules/vitest/vitest.mjs', ['run', ...files], 'both')
  const first = await runOnly(filters)
  if (first.code === 0 || filters.length > 0) return first

  const failed = failedFiles(first.output)
  const isUnreached = /Cannot connect to the server in \d+ seconds/.test(first.output)
  if (failed.length > mostUnlucky || (failed.length === 0 && !isUnreached)) return first
  console.error(`Again: ${failed.join(', ') || 'all tests'}`)
  return runOnly(failed)
}

function failedFiles(output: string): string[] {
  const names = stripVTControlCharacters(output).matchAll(/^ FAIL .*?(\S+\.test\.tsx?)/gm)
  return [...new Set([...names].flatMap(([, name = '']) => name))]
}
