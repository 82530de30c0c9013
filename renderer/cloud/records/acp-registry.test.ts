/*
 * Checks which registry documents the schema accepts, and with which message it refuses the
 * others. The refusals start from one good agent and change a single thing, so the message can be
 * traced to that change.
 */
import { Result, Schema } from 'effect'
import { expect, test } from 'vitest'
import { AcpRegistryDocument } from './acp-registry.ts'

/**
 * The checksum repeats two characters 32 times, which makes the 64 that are needed, in mixed case
 * to show that both are taken.
 */
const binary = { 'linux-x86_64': { archive: 'https://a.example/a.tar.gz', cmd: './a', sha256: 'aF'.repeat(32) } }
const agent = {
  id: 'agent-1',
  name: 'Agent',
  version: '1.2.3',
  description: 'Works.',
  license_url: 'urn:license',
  distribution: { binary, npx: { package: 'agent@1' } },
}

/** What is wrong with a registry that holds the agent with these changes. */
function faultOf(changes: object, version = '2.0.0-draft'): string | null {
  // The unchanged agent comes first, so one bad agent among good ones is enough to refuse the
  // whole document. The bare 7 shows that extensions aren't checked.
  const document = { version, agents: [agent, { ...agent, ...changes }], extensions: [7] }
  const read = Schema.decodeUnknownResult(AcpRegistryDocument)(document)
  // Only the first line of the message is compared; what follows it is cut off.
  return Result.isFailure(read) ? (read.failure.message.split('\n')[0] ?? '') : null
}

test('a registry is read with all that it tells of its agents', () => {
  const preview = { version: '1.2.4-preview.1', distribution: { uvx: { package: 'agent', env: { A: 'b' } } } }
  const document = { version: '2.0.0-draft', agents: [{ ...agent, preview }], extensions: [{ kept: true }] }
  // Equality with the input proves that reading drops nothing, neither the preview nor the
  // extensions.
  expect(Schema.decodeUnknownSync(AcpRegistryDocument)(document)).toEqual(document)
  // An undefined value overrides the agent's own `license_url` in the spread. Only the id
  // `dimcode` may go without one.
  expect(faultOf({ id: 'dimcode', license_url: undefined })).toBe(null)
})

test.each([
  [{ id: 'Agent' }, 'Unique agent identifier matching ^[a-z][a-z0-9-]*$'],
  [{ id: '1agent' }, 'Unique agent identifier matching ^[a-z][a-z0-9-]*$'],
  [{ name: '' }, 'Non-empty string'],
  [{ version: '1.2' }, 'Semantic version matching ^[0-9]+\\.[0-9]+\\.[0-9]+$'],
  [
    { preview: { version: '1.2.3-beta.1', distribution: agent.distribution } },
    'Preview version matching ^[0-9]+\\.[0-9]+\\.[0-9]+(-preview\\.[0-9]+)?$',
  ],
  [{ license_url: undefined }, 'ACP Registry agent requires license_url (except dimcode)'],
  [{ license_url: 'LICENSE.txt' }, 'Valid URI string'],
  [{ distribution: {} }, 'Distribution must declare at least one of binary, npx, or uvx'],
  [
    { distribution: { binary: { 'amiga-m68k': binary['linux-x86_64'] } } },
    'Binary distribution must declare at least one supported platform target',
  ],
  [
    { distribution: { binary: { 'linux-x86_64': { ...binary['linux-x86_64'], sha256: 'a'.repeat(63) } } } },
    '64-character hex SHA-256 checksum',
  ],
])('an agent with %o makes the registry unusable', (changes, fault) => {
  // The message must match exactly, so rewording one in the schema means changing its row here.
  expect(faultOf(changes)).toBe(fault)
})

test('a registry tells the version of its form', () => {
  // `2.0` lacks the third number. The pattern has no end mark, which is why `2.0.0-draft` passes
  // elsewhere.
  expect(faultOf({}, '2.0')).toBe('Registry schema version matching ^[0-9]+\\.[0-9]+\\.[0-9]+')
})
