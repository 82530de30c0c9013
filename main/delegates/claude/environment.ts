import type { Environment } from '../../base/processes/login-shell-env.ts'
import type { ClaudeDelegateSettings } from './settings.ts'

/** Left by a Claude Code that has started us; its child would take itself for a part of that one. */
const ofAnotherSession = ['CLAUDECODE', 'CLAUDE_CODE_ENTRYPOINT', 'CLAUDE_CODE_SSE_PORT']
const keyAndAddress = ['ANTHROPIC_API_KEY', 'ANTHROPIC_BASE_URL']

export interface ClaudeLaunch {
  readonly base: Environment
  readonly authMode: ClaudeDelegateSettings['authMode']
  /** Empty without one. */
  readonly apiKey: string
  readonly appVersion: string
}

/** All that Claude Code gets to see of the environment. */
export function buildClaudeChildEnv({ apiKey, appVersion, authMode, base }: ClaudeLaunch): Environment {
  // With its own sign-in, a key would be charged in place of the person's plan.
  const unwanted = authMode === 'api_key' ? ofAnotherSession : [...ofAnotherSession, ...keyAndAddress]
  const kept = Object.entries(base).filter(([name]) => !unwanted.includes(name))
  return {
    ...Object.fromEntries(kept),
    CLAUDE_AGENT_SDK_CLIENT_APP: `vantrel-desktop/${appVersion}`,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    DISABLE_TELEMETRY: '1',
    ...(authMode === 'api_key' && apiKey && { ANTHROPIC_API_KEY: apiKey }),
    // Nobody is there to type a password.
    SSH_CONNECTION: '1',
    GIT_TERMINAL_PROMPT: '0',
  }
}
