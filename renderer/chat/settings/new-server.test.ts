/*
 * Checks how newServer reads a command, a copied piece of settings, and the variables entered
 * beside it. The cases go through `read`, which fixes the kind to 'command', and most share one
 * copied server.
 */
import { expect, test } from 'vitest'
import { newServer } from './new-server.ts'

const read = (place: string, secret = '') => newServer('command', { name: 'tools', place, secret })

/**
 * Holds numbers and a placeholder key on purpose: 8080 and 1 must come out as strings, and the
 * placeholder must give way to an entered key.
 */
const github =
  '"github": { "command": "npx", "args": ["-y", "server", 8080], "env": { "KEY": "<your key>", "PORT": 1 } }'

test.each([
  ['all settings', `{ "mcpServers": { ${github} } }`],
  ['the list alone', `"mcpServers": { ${github} },`],
  ['the server alone', github],
])('a server is taken from what its page gives: %s', (_, place) => {
  const env = { KEY: 'abc', PORT: '1' }
  expect(read(place, 'KEY=abc')).toMatchObject({
    transport: 'stdio',
    command: 'npx',
    args: ['-y', 'server', '8080'],
    env,
  })
})

test('a service may stand there, too', () => {
  const place = '{ "servers": { "a": { "type": "http", "url": "https://a.example", "headers": { "X-Team": "b" } } } }'
  // The secret is split at its first colon, so the token line becomes a header beside the copied
  // one.
  expect(read(place, 'Authorization: Bearer abc')).toMatchObject({
    transport: 'http',
    url: 'https://a.example',
    headers: { 'X-Team': 'b', Authorization: 'Bearer abc' },
  })
})

// In the last case '12' can't be a name because it begins with a digit.
test.each([
  ['several servers', `{ ${github}, "b": { "command": "b" } }`, '', 'No single server'],
  ['half of one', `{ "mcpServers": { ${github}`, '', 'No single server'],
  ['a key without a name', 'npx server', 'A=b\n12:abc', 'Line 2 of the variables'],
])('what can’t be read is refused: %s', (_, place, secret, reason) => {
  // A refusal is a plain string, not a thrown error.
  expect(read(place, secret)).toContain(reason)
})

test.each<[string, object]>([
  ['"KEY": "abc",', { KEY: 'abc' }],
  [`{ "mcpServers": { ${github} } }`, { KEY: '<your key>', PORT: '1' }],
  ['"env": {\n  "KEY": "abc",\n  "PORT": 1\n}', { KEY: 'abc', PORT: '1' }],
  [
    '# From the settings\n\nKEY: abc\n"B": "c",\nURL=https://a.example/?b=c',
    { KEY: 'abc', B: 'c', URL: 'https://a.example/?b=c' },
  ],
])('variables are taken as they are copied: %j', (secret, env) => {
  expect(read('"/my programs/node" server.js', secret)).toMatchObject({ command: '/my programs/node', env })
})
