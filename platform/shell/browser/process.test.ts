import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { Browser } from './process.ts'

const folder = mkdtempSync(join(tmpdir(), 'vantrel-browser-'))
afterAll(() => rmSync(folder, { recursive: true }))

/** A browser that refuses every command. */
const old = join(folder, 'old-browser')
writeFileSync(
  old,
  `#!${process.execPath}
  const { createReadStream, writeSync } = require('node:fs')
  createReadStream('', { fd: 3 }).on('data', (commands) => {
    for (const command of String(commands).split('\\0').slice(0, -1)) {
      const error = { code: -32601, message: "'" + JSON.parse(command).method + "' wasn't found" }
      writeSync(4, JSON.stringify({ id: JSON.parse(command).id, error }) + '\\0')
    }
  })`,
  { mode: 0o755 },
)

test.for([
  ['none', 'No browser was found.'],
  ['/bin/false', '/bin/false ends as soon as it is started.'],
  [old, `${old} seems to be too old: update it (Browser.getVersion: 'Browser.getVersion' wasn't found).`],
] as const)('the browser %s is refused with what helps', async ([program, problem]) => {
  const prepare = () => Promise.resolve()
  const env = { ...process.env, VX_BROWSER_PATH: program }
  const browser = new Browser({ env, userData: () => folder, switches: new Map(), prepare })
  await expect(browser.start()).rejects.toThrow(`${problem} Windows are shown with Chromium`)
})
