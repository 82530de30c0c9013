/*
 * Compares isReadOnlyCommand's answer with the expected one for a table of command lines, all
 * judged from the folder `/work/app`.
 */
import { expect, test } from 'vitest'
import { isReadOnlyCommand } from './read-only-command.ts'

// A quoted `|` splits the line as well: `grep "a | b" notes` has `grep "a ` as its first part,
// whose quotation mark never ends, so it is refused.
test.each([
  ['ls -la', true],
  ['cat "a file.ts" | grep -n "export" | head -20', true],
  ['pwd; ls src && wc -l /work/app/a.ts', true],
  ['grep "a | b" notes', false], // unclear enough to ask
  ['git status', false],
  ['bash deploy.sh', false],
  ['ls; rm -rf old', false],
  ['cat a > b', false],
  ['cat $(rm a)', false],
  ['ls `rm a`', false],
  ['cat ~/.ssh/id_ed25519', false],
  ['cat /etc/passwd', false],
  ['grep -f/etc/passwd a', false],
  ['grep --file=/etc/passwd a', false],
  ['cat ../secrets', false],
  ['ls & rm a', false],
  ['cat a\nrm a', false],
  ['cat "a', false],
  ['cat *', false],
  ['grep "a.*b" notes', true],
  [' ', false],
])('%j: %s', (command, isReadOnly) => {
  expect(isReadOnlyCommand(command, '/work/app')).toBe(isReadOnly)
})
