/*
 * Runs the real `set-up.mjs` in a small copy of the project, where a stub stands in for npm and
 * `PATH` or missing rights shape what happens. Each test judges the script from outside, by its
 * standard error and how it ended.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { chownSync, cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { root } from './project.ts'

/** A copy of the project with half an installation, and a shell script in place of npm. */
function cloneWith(npm: string) {
  const clone = mkdtempSync(path.join(tmpdir(), 'vantrel-clone-'))
  onTestFinished(() => rmSync(clone, { recursive: true }))
  const needed = ['package-lock.json', 'main/program/entry/hide-secrets.mjs']
  for (const file of [...needed, 'scripts/set-up.mjs', 'scripts/need-right.mjs', 'scripts/run-npm.mjs']) {
    cpSync(path.join(root, file), path.join(clone, file))
  }
  // There is a package but no `.package-lock.json`, which the script takes for an interrupted
  // installation.
  mkdirSync(path.join(clone, 'node_modules/effect'), { recursive: true })
  writeFileSync(path.join(clone, 'npm'), `#!/bin/sh\n${npm}\n`, { mode: 0o755 })
  return { clone, start: [path.join(clone, 'scripts/set-up.mjs'), 'start'] }
}

test.skipIf(process.platform === 'win32')(
  'half an installation begins anew, without secrets and with a word on failure',
  () => {
    // The stub notes its first argument and the key it sees in a file beside itself, then succeeds
    // without installing anything.
    const { clone, start } = cloneWith('echo "$1 with \'$VX_RELEASE_KEY\'" > "$(dirname "$0")/asked"')
    const { status, stderr } = spawnSync(process.execPath, start, {
      env: { PATH: `${clone}:/bin`, VX_RELEASE_KEY: 'secret' },
      encoding: 'utf8',
    })
    // Without a record the script chooses `ci`, and names ending in `_KEY` are kept from npm.
    expect(readFileSync(path.join(clone, 'asked'), 'utf8')).toBe("ci with ''\n")
    expect(stderr).toMatch(/^Installing packages …\nThe packages could not be fetched.*\n$/)
    expect(status).toBe(1)
  },
)

test.runIf(process.getuid?.() === 0)("whoever may not change the project's packages hears how to", () => {
  const { clone, start } = cloneWith('')
  // With another owner, only root's special rights would still allow writing here.
  chownSync(path.join(clone, 'node_modules'), 1234, 1234)
  // Root without its rights is as any other account.
  const withoutRights = ['--inh-caps=-all', '--bounding-set=-all', process.execPath]
  const { status, stderr } = spawnSync('setpriv', [...withoutRights, ...start], { encoding: 'utf8' })
  expect(stderr).toMatch(/^Installing packages …\nYou may not write into .*node_modules\. .*\n {2}sudo chown/)
  expect(status).toBe(1)
})

test.skipIf(process.platform === 'win32')('who ends an installation ends all that npm has started', async () => {
  // The closing `:` keeps each shell waiting for its child instead of turning into it, so there is
  // a whole tree to end.
  const { clone, start } = cloneWith('sh -c "echo begun >&2; sleep 600; :"; :')
  const setUp = spawn(process.execPath, start, {
    env: { PATH: `${clone}:/bin` },
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  // Asked for before reading, since the exit may come while the loop still runs.
  const ended = once(setUp, 'exit')
  let told = ''
  // The loop ends only when the last holder of this pipe is gone, so a surviving `sleep` would
  // hold it open.
  for await (const text of setUp.stderr) {
    told += text
    if (told.includes('begun')) setUp.kill('SIGINT')
  } // nobody is left who could write there
  // 128 + 2 for SIGINT, given by the script's own `process.exit`, hence no signal.
  expect(await ended).toEqual([130, null])
})
