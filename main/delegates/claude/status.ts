/*
 * Finds out how far Claude Code would get on this machine and tells it as one status object.
 * `probeClaude` starts from `unknownClaudeStatus` and goes from cheap checks to dear ones: the
 * program and login, the version, the credentials, and a real start if a trial is asked for. It
 * returns at the first obstacle with what it has learnt so far. A failing version call or trial
 * becomes the `error` of the status instead of a rejection.
 */
import type { ClaudeDelegateStatus } from '#shared/contracts/status.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { Environment } from '../../base/processes/login-shell-env.ts'
import { buildClaudeChildEnv } from './environment.ts'
import { type ClaudeVersion, findClaudeBinary, hasClaudeLogin, readClaudeVersion } from './program.ts'
import type { ClaudeSdk } from './sdk.ts'
import type { ClaudeDelegateSettings } from './settings.ts'

/**
 * Given to `startup` as its limit for initializing: 12 seconds.
 */
const startLimitMs = 12_000

export interface ClaudeProbe {
  readonly settings: ClaudeDelegateSettings
  readonly apiKey: string
  readonly appVersion: string
  readonly activeRuns: number
  readonly resolveEnv: () => Promise<Environment>
  /** Starts Claude Code for a moment, to see that it gets that far. */
  readonly trial?: { readonly loadSdk: () => Promise<ClaudeSdk>; readonly cwd: string }
}

/** Before anybody has looked. */
export const unknownClaudeStatus = ({
  activeRuns,
  apiKey,
  settings: { authMode, enabled },
}: Pick<ClaudeProbe, 'activeRuns' | 'apiKey' | 'settings'>): ClaudeDelegateStatus => ({
  enabled,
  authMode,
  activeRuns,
  hasApiKey: apiKey !== '',
  hasLocalCliAuth: false,
  configured: authMode === 'api_key' && apiKey !== '',
  ready: false,
  binaryPath: null,
  detectedVersion: null,
  minMcpInitializeVersionMet: false,
  error: null,
  checkedAtMs: 0,
})

/** Looks how Claude Code stands here. One that is switched off isn't started, unless it is to be tried. */
export async function probeClaude(probe: ClaudeProbe): Promise<ClaudeDelegateStatus> {
  const { apiKey, appVersion, settings, trial } = probe
  const { authMode, binaryPath: chosen, enabled, permissionMode } = settings
  const checkedAtMs = Date.now()
  const base = await probe.resolveEnv()
  const [binaryPath, hasLocalCliAuth] = await Promise.all([findClaudeBinary(chosen, base), hasClaudeLogin(base)])
  // Only the chosen way of logging in counts: in `api_key` mode a local login doesn't help, and
  // otherwise a saved key doesn't.
  const configured = authMode === 'api_key' ? apiKey !== '' : hasLocalCliAuth
  const status = { ...unknownClaudeStatus(probe), binaryPath, hasLocalCliAuth, configured, checkedAtMs }
  // Without a program even a saved key is of no use, so `configured` is taken back.
  if (!binaryPath) return { ...status, configured: false, error: missingProgram(chosen) }
  // Nothing has been executed here, so `ready` merely repeats `configured` and the detected
  // version stays null.
  if (!enabled && !trial) return { ...status, ready: configured }

  const env = buildClaudeChildEnv({ base, authMode, apiKey, appVersion })
  let version: ClaudeVersion
  try {
    version = await readClaudeVersion(binaryPath, env)
  } catch (error) {
    return { ...status, error: `Failed to execute Claude CLI (--version): ${messageOf(error)}` }
  }
  // From here on each result carries the version, also those that report an error.
  const known = {
    ...status,
    detectedVersion: version.text || null,
    minMcpInitializeVersionMet: version.readsServersFromInput,
  }
  // Comes after the version check, so that somebody without a login still sees which version was
  // found.
  if (!configured) return { ...known, error: authMode === 'api_key' ? missingKey : missingLogin }
  if (!trial) return { ...known, ready: true }
  try {
    const { startup } = await trial.loadSdk()
    const started = await startup({
      initializeTimeoutMs: startLimitMs,
      options: {
        pathToClaudeCodeExecutable: binaryPath,
        cwd: trial.cwd,
        env,
        permissionMode,
        mcpServersDelivery: deliveryFor(version),
        settingSources: ['user'],
      },
    })
    // That `startup` has resolved is all the trial wants to know. Without closing it, the Claude
    // Code just started would be left running.
    started.close()
    return { ...known, ready: true }
  } catch (error) {
    return { ...known, error: `Claude Agent SDK startup probe failed: ${messageOf(error)}` }
  }
}

/**
 * An unknown version is treated like one that can't read its servers from input, hence `argv`.
 */
export const deliveryFor = (version: ClaudeVersion | undefined) =>
  version?.readsServersFromInput ? 'initialize' : 'argv'

const missingProgram = (chosen: string) =>
  chosen
    ? `Configured Claude Code binary is not executable: ${chosen}`
    : 'Claude Code CLI (`claude`) was not found in PATH. Install Claude Code or set a custom binary path.'
const missingKey = 'API key mode selected, but no Anthropic API key is saved.'
const missingLogin =
  'Local Claude Code CLI login was not detected (~/.claude). Run `claude` once to log in, or switch to API Key mode.'
