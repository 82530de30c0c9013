/*
 * Checks how links and files are handed to the desktop's programs, with shell scripts in their
 * place that come first in PATH. Each script adds a line to one shared log, which the tests search
 * for the expected call. The log is not emptied between tests, so they ask only whether it
 * contains a line.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createFiles } from './files.ts'

// Stand-ins for the desktop's tools, which note their arguments. There is no file manager that can select a file.
const folder = mkdtempSync(join(tmpdir(), 'vantrel-files-'))
const calls = join(folder, 'calls')
beforeAll(() => {
  writeFileSync(calls, '')
  for (const [tool, code] of [
    ['xdg-open', 0],
    ['gdbus', 1],
    ['explorer.exe', 1],
  ]) {
    // $# records how many arguments arrived: a count of 1 proves that a target with spaces was not
    // split.
    writeFileSync(join(folder, `${tool}`), `#!/bin/sh\necho "${tool}|$#|$*" >> ${calls}\nexit ${code}\n`)
    chmodSync(join(folder, `${tool}`), 0o755)
  }
})
afterAll(() => rmSync(folder, { recursive: true }))

test.runIf(process.platform === 'linux')(
  'Explorer gets each target between quotes, or it would end at a comma',
  async () => {
    // The platform is replaced only while createFiles runs, so the choice of Explorer has to be
    // made there.
    const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
    const files = createFiles({ PATH: `${folder}:${process.env.PATH}` })
    platform.mockRestore()
    await files.openExternal('mailto:"ada" ,a@b.test')
    writeFileSync(join(folder, 'a, b'), '')
    await files.showInFolder(join(folder, 'a, b'))
    expect(readFileSync(calls, 'utf8')).toContain(`explorer.exe|1|/select,"${folder}/a, b"\n`)
    expect(readFileSync(calls, 'utf8')).toContain('explorer.exe|1|"mailto:%22ada%22 ,a@b.test"\n')
  },
)

test.runIf(process.platform === 'linux')(
  'links and files are opened with one argument, and only safe ones',
  async () => {
    const files = createFiles({ PATH: `${folder}:${process.env.PATH}` })
    // The scheme arrives in lower case and the space as %20, while $(id) stays as it is because no
    // shell reads it.
    await files.openExternal('HTTPS://example.org/a b?x=$(id)')
    for (const link of ['file:///etc/passwd', 'javascript:alert(1)', 'vantrel://app', '--help', '']) {
      await expect(files.openExternal(link)).rejects.toThrow(`can't be opened`)
    }
    expect(await files.openPath(join(folder, 'missing'))).toContain('does not exist')
    expect(await files.openPath(calls)).toBe('')
    expect(await files.showInFolder(join(folder, 'missing'))).toBe(false)
    writeFileSync(join(folder, "it's"), '')
    // True although gdbus fails, since xdg-open then opens the folder instead.
    expect(await files.showInFolder(join(folder, "it's"))).toBe(true)
    expect(readFileSync(calls, 'utf8')).toContain(`xdg-open|1|${folder}\n`)
    expect(readFileSync(calls, 'utf8')).toContain('xdg-open|1|https://example.org/a%20b?x=$(id)\n')
    expect(readFileSync(calls, 'utf8')).toContain(`['file://${folder}/it%27s']`)
    // Now both ways fail. This replaces the shared script, so nothing after it can count on a
    // working xdg-open.
    writeFileSync(join(folder, 'xdg-open'), '#!/bin/sh\nexit 3\n')
    expect(await files.showInFolder(calls)).toBe(false)
  },
)
