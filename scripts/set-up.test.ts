import { spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { root } from './project.ts'

test.skipIf(process.platform === 'win32')(
  'half an installation begins anew, without secrets and with a word on failure',
  () => {
    const clone = mkdtempSync(path.join(tmpdir(), 'vantrel-clone-'))
    onTestFinished(() => rmSync(clone, { recursive: true }))
    const needed = [
      'package-lock.json',
      'scripts/set-up.mjs',
      'scripts/run-npm.mjs',
      'main/program/entry/hide-secrets.mjs',
    ]
    for (const file of needed) cpSync(path.join(root, file), path.join(clone, file))
    mkdirSync(path.join(clone, 'node_modules/effect'), { recursive: true })
    const asked = path.join(clone, 'asked')
    writeFileSync(path.join(clone, 'npm'), `#!/bin/sh\necho "$1 with '$VX_RELEASE_KEY'" > '${asked}'\n`, {
      mode: 0o755,
    })

    const { status, stderr } = spawnSync(process.execPath, [path.join(clone, 'scripts/set-up.mjs'), 'start'], {
      env: { PATH: clone, VX_RELEASE_KEY: 'secret' },
      encoding: 'utf8',
    })
    expect(readFileSync(asked, 'utf8')).toBe("ci with ''\n")
    expect(stderr).toMatch(/^Installing packages …\nThe packages could not be fetched.*\n$/)
    expect(status).toBe(1)
  },
)
