/*
 * Builds the environment from one inherited base for both ways to sign in, and checks which
 * variables stay.
 */
import { expect, test } from 'vitest'
import { buildClaudeChildEnv } from './environment.ts'

test('Claude Code gets the environment that suits its sign-in', () => {
  const base = { PATH: '/bin', CLAUDECODE: '1', ANTHROPIC_API_KEY: 'inherited', ANTHROPIC_BASE_URL: 'http://a.test' }
  const own = buildClaudeChildEnv({ base, authMode: 'local_cli', apiKey: 'sk', appVersion: '1' })
  expect(own).toMatchObject({ PATH: '/bin', DISABLE_TELEMETRY: '1', GIT_TERMINAL_PROMPT: '0' })
  // Even the key passed in is left out here.
  expect(Object.keys(own).filter((name) => /^ANTHROPIC|^CLAUDECODE$/.test(name))).toEqual([])
  // The given key replaces the inherited one; the address is kept.
  expect(buildClaudeChildEnv({ base, authMode: 'api_key', apiKey: 'sk', appVersion: '1' })).toMatchObject({
    ANTHROPIC_API_KEY: 'sk',
    ANTHROPIC_BASE_URL: 'http://a.test',
  })
})
