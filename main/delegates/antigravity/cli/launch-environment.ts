import path from 'node:path'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import { writeFileAtomic } from '../../../base/files/atomic-file.ts'
import type { AntigravityLaunch } from '../launch.ts'

export interface LaunchSettings {
  readonly authMode: DesktopPrefs['antigravityDelegateAuthMode']
  readonly profileMode: DesktopPrefs['antigravityDelegateProfileMode']
  readonly gcpProject: string
  readonly gcpLocation: string
  readonly apiKey?: string | null
}

export interface AntigravityLaunchEnv extends Omit<AntigravityLaunch, 'binaryPath'> {
  /** The home that the agent was given; without one it uses its own, as when the person runs it. */
  readonly home?: string
}

/**
 * Prepares how the agent's program is started for any purpose: `args` come after its command. Of the environment it
 * loses what would make it sign in otherwise than the settings say, or take itself for a part of another session.
 * `ownHome` is for a sign-in that isn't the one with which the person runs it.
 */
export async function buildAntigravityLaunchEnv(
  base: Readonly<Record<string, string>>,
  settings: LaunchSettings,
  ownHome: string,
): Promise<AntigravityLaunchEnv> {
  const { authMode, profileMode } = settings
  // A key that is charged mustn't mix with the person's own sign-in.
  const isIsolated = profileMode === 'isolated' || authMode === 'api_key'
  const home = isIsolated ? ownHome : undefined
  if (home) await writeSettings(home, settings)
  const inherited = Object.entries(base).filter(([name]) => !scrubbedKeys.includes(name))
  return {
    env: {
      ...Object.fromEntries(inherited),
      ...unattended,
      ...(home && { GEMINI_HOME: home, AGY_ACP_FORCE_FILE_STORAGE: '1' }),
      ...credentials(settings),
    },
    args: ['--app-data-dir', 'antigravity-acp', ...(home ? ['--gemini-dir', home] : [])],
    unsetEnvKeys: scrubbedKeys,
    ...(home && { home }),
  }
}

/** Nobody sits in front of it. */
export const unattended = {
  SSH_CONNECTION: '1',
  GIT_TERMINAL_PROMPT: '0',
  AGY_CLI_DISABLE_AUTO_UPDATE: 'true',
  NO_COLOR: '1',
}

const scrubbedKeys = [
  ...['GEMINI_API_KEY', 'GOOGLE_API_KEY', 'GOOGLE_GEMINI_BASE_URL', 'GOOGLE_GENAI_USE_VERTEXAI'],
  ...['GOOGLE_APPLICATION_CREDENTIALS', 'GOOGLE_CLOUD_PROJECT', 'GOOGLE_CLOUD_QUOTA_PROJECT', 'GOOGLE_CLOUD_LOCATION'],
  ...['AGY_ADC_AUTH', 'AGY_LLM_GATEWAY_URL', 'AGY_LLM_GATEWAY_PROXY_URL', 'AGY_LLM_GATEWAY_MODELS'],
  ...['ANTIGRAVITY_LS_ADDRESS', 'ANTIGRAVITY_CSRF_TOKEN', 'ANTIGRAVITY_CONVERSATION_ID', 'ANTIGRAVITY_PROJECT_ID'],
  ...['CLAUDECODE', 'CLAUDE_CODE_ENTRYPOINT', 'CLAUDE_CODE_SSE_PORT'],
]

function credentials({ apiKey, authMode, gcpLocation, gcpProject }: LaunchSettings): Record<string, string> {
  const project = { GOOGLE_CLOUD_PROJECT: gcpProject, GOOGLE_CLOUD_LOCATION: gcpLocation }
  const variables = {
    oauth_personal: {},
    oauth_business: project,
    vertex_adc: { AGY_ADC_AUTH: 'true', ...project },
    api_key: { GEMINI_API_KEY: apiKey ?? '' },
  }[authMode]
  const trimmed = Object.entries(variables).map(([name, value]) => [name, value.trim()] as const)
  return Object.fromEntries(trimmed.filter(([, value]) => value))
}

async function writeSettings(home: string, { authMode, gcpLocation, gcpProject }: LaunchSettings): Promise<void> {
  const project = gcpProject.trim()
  const hasProject = project && (authMode === 'oauth_business' || authMode === 'vertex_adc')
  const settings = {
    showTips: false,
    showFeedbackSurvey: false,
    ...(authMode === 'api_key' && { modelProvider: 'gemini' }),
    ...(hasProject && { gcp: { project, location: gcpLocation.trim() || 'global' } }),
  }
  await writeFileAtomic(path.join(home, 'antigravity-cli', 'settings.json'), `${JSON.stringify(settings, null, 2)}\n`)
}
