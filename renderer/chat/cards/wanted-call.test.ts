/*
 * Checks the words that wantedCall finds for a permission request, one table row for each kind of
 * request. A row gives the fields that differ from a common request and the four texts expected
 * for them.
 */
import { expect, test } from 'vitest'
import { wantedCall } from './wanted-call.ts'

/**
 * A row replaces whole fields of this. The message is empty and always is absent, so a row that
 * sets neither expects no sentence from the message and, unless it uses a server's tool, the bare
 * "Always allow".
 */
const request = { id: 'p', sessionId: 's', action: 'shell', resources: ['git push'], message: '' }

// Expected are title, reasons, targets and the label of the lasting button. The two "Read" rows
// differ in one thing: /etc/hosts lies below /etc/, so the folder is dropped, while docs/link
// doesn't begin with /root/, so the folder is listed beside it.
test.each([
  [
    { reasons: ['Something leaves this computer.'], always: ['git push'], message: 'On lab' },
    ['Run this command?', 'On lab. Something leaves this computer.', 'git push', 'Always allow this command'],
  ],
  [
    { action: 'external_directory', command: 'Read /etc/hosts', resources: ['/etc/*'], always: ['/etc/*'] },
    ['Read this file?', '', '/etc/hosts', 'Always allow this folder'],
  ],
  [
    { action: 'external_directory', command: 'Read docs/link', resources: ['/root/*'], always: ['/root/*'] },
    ['Read this file?', '', 'docs/link,/root/*', 'Always allow this folder'],
  ],
  [
    { action: 'external_directory', command: 'Grep password', resources: ['/etc/*'], always: ['/etc/*'] },
    ['Search here?', '', '/etc/*', 'Always allow this folder'],
  ],
  [
    { action: 'edit', resources: ['a', 'b'], always: ['a', 'b'] },
    ['Change these files?', '', 'a,b', 'Always allow these files'],
  ],
  [
    { action: 'webfetch', resources: ['https://a.test/b'], always: ['https://a.test/*'] },
    ['Open this page?', '', 'https://a.test/b', 'Always allow a.test'],
  ],
  [
    { action: 'webfetch', resources: ['https://a.test/%D0%9D%D0%B0?a=%20%2F%E2%80%AE%D7%90%C2%A0%E2%80%8B&b=%FF'] },
    ['Open this page?', '', 'https://a.test/На?a=%20%2F%E2%80%AEא%C2%A0%E2%80%8B&b=%FF', 'Always allow'],
  ],
  [
    { action: 'delegate_agent', resources: ['Tidy up'], always: ['*'] },
    ['Hand this task to another agent?', '', 'Tidy up', 'Always allow'],
  ],
  [
    { action: 'mcp.docs.add_page', message: '[mcp.docs.add_page] Saves the plan.' },
    ['Use add page of docs?', 'The agent says: Saves the plan.', '', 'Always allow this tool'],
  ],
  [
    { action: 'mcp.tickets.close_ticket', input: { number: 3, why: 'done', labels: ['a'] } },
    ['Use close ticket of tickets?', '', 'number: 3,why: done,labels: ["a"]', 'Always allow this tool'],
  ],
  [
    { action: 'mcp.external_agents.delegate_claude', command: 'external_agents_delegate_claude Tidy up' },
    ['Hand a task to Claude?', '', 'Tidy up', 'Always allow'],
  ],
  // Of an agent from outside: what is wanted stands in the list alone.
  [
    { action: 'x', resources: ['rm -rf $$'], message: 'It wants: rm -rf $$\nWarning: all' },
    ['It wants\nWarning: all', '', 'rm -rf $$', 'Always allow'],
  ],
])('%j', (asked, expected) => {
  const { title, reasons, targets, always } = wantedCall({ ...request, ...asked })
  // Reasons are joined by a space and targets by a comma, so "a,b" stands for two targets and an
  // empty text for an empty list.
  expect([title, reasons.join(' '), targets.join(), always]).toEqual(expected)
})
