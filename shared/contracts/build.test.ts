/*
 * Checks, row by row, which label a build gets, down to null when neither a version nor a usable
 * commit is left.
 */
import { expect, test } from 'vitest'
import { formatVersionLabel } from './build.ts'

/**
 * Mixed case and 14 digits, so `0123abc` in a label proves both the lower-casing and the cut to
 * seven.
 */
const commit = '0123ABCdef0123'

test.each([
  [{ version: '1.0.0-rc15', channel: 'production', commit }, 'v1.0.0-rc15'],
  [{ version: 'V1.2.3', isDevBuild: true, commit }, 'v1.2.3-dev.0123abc'],
  [{ version: '2.0.0-dev', channel: ' Dev ', commit }, 'v2.0.0-dev.0123abc'],
  [{ version: '2.0.0-dev.0123abc', channel: 'dev', commit }, 'v2.0.0-dev.0123abc'],
  [{ version: '1.2.3', channel: 'local', commit: 'abc' }, 'v1.2.3-dev'],
  [{ version: 'web', channel: 'dev', commit }, 'dev.0123abc'],
  [{ version: 'web', commit }, null],
  [{ isDevBuild: true, commit: 'abc' }, null],
])('%j is shown as %s', (build, label) => {
  expect(formatVersionLabel(build)).toBe(label)
})
