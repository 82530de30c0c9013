/*
 * Starts a second Node with the script loaded first, and compares what the system shows of it with
 * what it knows itself.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { privateVariables } from '../../base/env/key-env.ts'

const script = path.join(import.meta.dirname, 'hide-secrets.mjs')
const secrets = Object.fromEntries(
  ['VX_SPARK_MNEMONIC', ...privateVariables].map((name) => [name, `secret of ${name}`]),
)

test.runIf(existsSync('/proc/self/environ'))('no other program reads what this one was started with', () => {
  const look = `
    const { spawnSync } = require('node:child_process')
    const told = spawnSync('cat', ['/proc/' + process.pid + '/environ'], { env: {} }).stdout.toString()
    console.log(JSON.stringify({ told, known: process.env, args: process.argv.slice(1) }))`
  // The script has to drop this TMPDIR, or it would write its file into a folder that isn't there.
  const env = { ...process.env, ...secrets, TMPDIR: '/tmp/a-folder-that-has-gone' }
  const { args, known, told } = JSON.parse(
    execFileSync(process.execPath, ['--import', script, '-e', look, 'open', 'it'], { env, encoding: 'utf8' }),
  )
  expect(told).not.toContain('secret of')
  expect(known).toMatchObject(secrets)
  expect(args).toEqual(['open', 'it'])
  // The path still stands in what the process was started with, but the file was removed once
  // read.
  expect(existsSync(/VX_SECRETS_FILE=([^\0]*)/.exec(told)![1]!)).toBe(false)
})
