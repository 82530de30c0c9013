import { expect, test } from 'vitest'
import { desktopEntry } from './links.ts'

test('a desktop entry keeps plain words bare and quotes the rest for both of its layers', () => {
  const entry = desktopEntry('vantrel', { program: '/usr/bin/node', args: ['/my "app"/main.ts', '100% $HOME \\'] })
  expect(entry).toContain('Exec=/usr/bin/node "/my \\\\"app\\\\"/main.ts" "100%% \\\\$HOME \\\\\\\\" %u\n')
  expect(entry).toContain('MimeType=x-scheme-handler/vantrel;\n')
})
