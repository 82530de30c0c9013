/*
 * Pins down how versions are read and ordered, when a manifest means an update, and how that is
 * worded.
 */
import { expect, test } from 'vitest'
import { compareSemver, decideUpdate, evaluateUpdateManifest, parseSemver } from './update-manifest.ts'

/**
 * Build 0 means a build without a number; the cases below override single fields of this one.
 */
const running = { channel: 'production', version: '1.0.0-rc15', build: 0, commit: '0123abc' } as const

// The last text has a part of 13 digits, one more than is accepted.
test.for([
  ['v1.2', { major: 1, minor: 2, patch: 0, prerelease: '' }],
  [' 1.0.0-rc-1+linux ', { major: 1, minor: 0, patch: 0, prerelease: 'rc-1' }],
  ['1.2.3.4', null],
  ['1.x.0', null],
  ['1.0000000000000.0', null],
] as const)('reads the version %s', ([text, version]) => {
  expect(parseSemver(text)).toEqual(version)
})

test('orders versions', () => {
  // Already in ascending order. rc15 stands before rc9 because previews are compared by
  // characters, and "1" comes before "9".
  const versions = ['1.0.0-rc15', '1.0.0-rc9', '1.0.0', '1.0.10', '1.2.0'].map((text) => parseSemver(text)!)
  // Reversed first, so that the sort has to move them.
  expect(versions.toReversed().sort(compareSemver)).toEqual(versions)
})

// Each row has a title, what differs in the running build, what differs in the published one, and
// the decision.
test.for([
  ['a release after its preview', {}, { version: '1.0.0' }, 'available'],
  ['an older version', {}, { version: '0.9' }, 'up_to_date'],
  ['the same version from a build without a number', {}, { build: 9 }, 'up_to_date'],
  ['a later build of the same version', { build: 5 }, { build: 9 }, 'available'],
  ['a version that is none', {}, { version: 'next' }, 'invalid'],
  ['the same commit, written longer', { channel: 'dev' }, { commit: '0123ABCDEF' }, 'up_to_date'],
  ['another commit', { channel: 'dev' }, { commit: 'fedcba9' }, 'available'],
  ['no commit', { channel: 'dev' }, { commit: '' }, 'invalid'],
] as const)('%s', ([, ours, theirs, decision]) => {
  expect(decideUpdate({ ...running, ...ours }, { ...running, ...theirs })).toBe(decision)
})

test('says in one line what is new', () => {
  const latest = { version: '1.0.0', commit: 'FEDCBA9876543210', summary: ' Faster start ' }
  expect(evaluateUpdateManifest(running, { latest }).summary).toBe('Vantrel 1.0.0 available.')
  const dev = { ...running, channel: 'dev' } as const
  // The commit is put in lower case and cut to ten characters, as the manifest has no short form
  // of its own.
  expect(evaluateUpdateManifest(dev, { latest }).summary).toBe('New main commit fedcba9876: Faster start')
  expect(evaluateUpdateManifest(dev, 'nothing')).toMatchObject({ decision: 'invalid', latestVersion: running.version })
})
