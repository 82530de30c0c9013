import { expect, test } from 'vitest'
import { desktopEntry } from './links.ts'

test('a desktop entry keeps plain words bare and quotes the rest for both of its layers', () => {
  const entry = desktopEntry('vantrel', { program: '/usr/bin/node', args: ['/my "app"/main.ts', '100% $HOME \\'] })
  expect(entry).toContain('Exec=/usr/bin/node "/my \\\\"app\\\\"/main.ts" "100%% \\\\$HOME \\\\\\\\" %u\n')
  expect(entry).toContain('MimeType=x-scheme-handler/vantrel;\n')
  expect(entry).toContain('NoDisplay=true\n')
  const installed = desktopEntry('vantrel', {
    program: '/opt/vantrel/vantrel',
    args: [],
    icon: '/opt/vantrel/vantrel.svg',
  })
  expect(installed).toContain('Exec=/opt/vantrel/vantrel %u\n')
  expect(installed).toMatch(/Icon=\/opt\/vantrel\/vantrel.svg\n$/)
})
