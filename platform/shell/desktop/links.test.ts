/*
 * Checks the text of a Linux desktop entry, then the rule for replacing one that is already
 * installed. The second test writes real entries below a temporary home directory.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { desktopEntry, desktopEntryName, registerLinks } from './links.ts'

test('a desktop entry keeps plain words bare and quotes the rest for both of its layers', () => {
  // The inner quote becomes \" as part of an argument and \\" as text of the file. In the same way
  // the single backslash at the end grows to two, then four.
  const entry = desktopEntry('vantrel', { program: '/usr/bin/node', args: ['/my "app"/main.ts', '100% $HOME \\'] })
  expect(entry).toContain('Exec=/usr/bin/node "/my \\\\"app\\\\"/main.ts" "100%% \\\\$HOME \\\\\\\\" %u\n')
  expect(entry).toContain('MimeType=x-scheme-handler/vantrel;\n')
  expect(entry).toContain('NoDisplay=true\n')
  const installed = desktopEntry('vantrel', {
    program: '/opt/vantrel/vantrel',
    args: [],
    icon: '/opt/vantrel/vantrel.svg',
  })
  expect(installed).toContain('Exec=/opt/vantrel/vantrel %u\nTryExec=/opt/vantrel/vantrel\n')
  expect(installed).toMatch(/Icon=\/opt\/vantrel\/vantrel.svg\n$/)
})

test.runIf(process.platform === 'linux')(
  'a program run from its source leaves the installed one in the menu',
  async () => {
    const home = mkdtempSync(path.join(tmpdir(), 'links-'))
    onTestFinished(() => rmSync(home, { recursive: true }))
    const icon = path.join(home, 'vantrel.svg')
    writeFileSync(icon, '')
    // With an empty path xdg-mime isn't found. That is only logged, and the entry has been written
    // by then.
    const env = { HOME: home, PATH: '' }
    const start = (program: string, icon?: string) => registerLinks('vantrel', { program, args: [], icon }, env)
    const entry = () => readFileSync(path.join(home, '.local/share/applications', desktopEntryName), 'utf8')

    await start('/opt/vantrel/vantrel', icon)
    // This start has no icon, while the entry names one that exists, so nothing is written.
    await start('/usr/bin/node')
    expect(entry()).toContain('Exec=/opt/vantrel/vantrel')

    rmSync(icon) // uninstalled
    await start('/usr/bin/node')
    expect(entry()).toContain('Exec=/usr/bin/node')
  },
)
