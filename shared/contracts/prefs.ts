import { recordOf } from '../json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '../models/model-ids.ts'
import { defaultQwen4ViewerSettings, type Qwen4ViewerSettings, type Qwen4VizFocus } from './qwen4-telemetry.ts'

/** The person's settings. The main process stores them; pages get every change. */
export interface DesktopPrefs {
  /** The option id of the chosen model. */
  selectedModel: string
  /** The cloud's model that was chosen before the person had to do without the cloud; "" with it. */
  leftCloudModel: string
  /** Missing in the settings of versions in which Agent Tavik answered whatever was chosen. */
  modelChoiceCounts?: boolean
  colorTheme: 'darklit'
  panelOpen: boolean
  activePanelTab: 'files' | 'review' | 'context'
  /** 300 to 760 pixels. */
  panelWidth: number
  notificationsEnabled: boolean
  /**
   * Agents ask before they run commands, change files or use tools from outside. Stored settings lack it until the person
   * has chosen; then it's on as long as no folder was ever opened.
   */
  interactiveApprovals?: boolean
  /** The program that files are opened in. */
  preferredEditor: string
  /** 11 to 18 pixels. */
  fontSize: number

  localModelVariantId: string
  /** 0 leaves the size to the program, here and below. */
  localModelContextTokens: number
  localModelQwen4VariantId: string
  localModelQwen4ContextTokens: number
  localModelReasoningEffort: 'low' | 'medium' | 'high'
  localModelPrewarm: boolean
  localModelDuzezeEnabled: boolean
  localModelQwen4MtpEnabled: boolean
  localModelQwen4VisionEnabled: boolean
  /** By variant or family; an entry's values go before the general ones above. */
  localModelConfigs: Readonly<Record<string, LocalModelEntryConfig>>
  /** The last selection that is known to work. */
  localModelLastVerifiedSelection: VerifiedLocalSelection | null
  localModelBootstrapEnabled: boolean

  localOnlyMode: boolean
  /** The same choice under two names. */
  vantrelMode: VantrelMode
  runtimeTrack: RuntimeTrack
  egressPolicy: 'strict_local' | 'local_with_byo' | 'pro_cloud'
  offlineForced: boolean
  ergoEndpointUrl: string

  claudeDelegateEnabled: boolean
  claudeDelegateBinaryPath: string
  claudeDelegateAuthMode: 'local_cli' | 'api_key'
  claudeDelegateModel: string
  claudeDelegatePermissionMode: 'default' | 'acceptEdits' | 'plan'
  /** 0.1 to 500, in whole cents. */
  claudeDelegateMaxBudgetUsd: number
  claudeDelegateWorktreeByDefault: boolean

  antigravityDelegateEnabled: boolean
  antigravityDelegateBinaryPath: string
  antigravityDelegateAuthMode: 'oauth_personal' | 'oauth_business' | 'vertex_adc' | 'api_key'
  antigravityDelegateProfileMode: 'shared' | 'isolated'
  antigravityDelegateModel: string
  antigravityDelegateEffort: '' | 'low' | 'medium' | 'high' | 'xhigh' | 'max'
  antigravityDelegateExecutionMode: 'default' | 'accept-edits' | 'auto' | 'plan'
  antigravityDelegateEnableSandbox: boolean
  antigravityDelegateGcpProject: string
  antigravityDelegateGcpLocation: string
  antigravityDelegateShareMcpServers: boolean
  antigravityDelegateWorktreeByDefault: boolean
  antigravityDelegateAutoResumeAfterUsageLimit: boolean
  antigravityDelegateDisableTelemetry: boolean

  qwen4ViewerAccent: Qwen4ViewerSettings['accentMode']
  qwen4ViewerDefaultFocus: Qwen4VizFocus
  /** 380 to 920 pixels. */
  qwen4ViewerWidthPx: number

  localModelSeedSwarm: boolean
  /** In MB/s; 0 is no limit. */
  localModelMaxUploadMbps: number
  localModelMaxDownloadMbps: number
  /** Ask Hugging Face before the swarm. */
  localModelHfFirst: boolean

  /** `local`, or the host that the model runs on. */
  agentTavikInferenceTarget: string
  /** `local`, or the host that tools run on. */
  agentTavikExecutionTarget: string
  agentTavikSecretEgressPolicy: 'scrub_secrets' | 'raw_owner_only'
  agentTavikFailoverPolicy: 'ask' | 'fallback_local' | 'fail_closed'
  agentTavikManualInferenceUrls: readonly string[]
  tailnetInferenceShareEnabled: boolean
  /** Minutes until an idle model leaves the memory; at most a day. */
  tailnetInferenceIdleUnloadMin: number

  /** Missing counts as true: stored settings don't have these two. */
  agentTavikFastPathEnabled?: boolean
  agentTavikFastPathBackgroundPrewarm?: boolean
}

/** Settings that a page may change. The others have calls of their own. */
export const pageSettings = [
  'colorTheme',
  'ergoEndpointUrl',
  'panelOpen',
  'activePanelTab',
  'panelWidth',
  'notificationsEnabled',
  'interactiveApprovals',
  'preferredEditor',
  'fontSize',
  'localModelVariantId',
  'localModelContextTokens',
  'localModelQwen4VariantId',
  'localModelQwen4ContextTokens',
  'localModelReasoningEffort',
  'localModelPrewarm',
  'localModelDuzezeEnabled',
  'localModelQwen4MtpEnabled',
  'localModelQwen4VisionEnabled',
] as const satisfies readonly (keyof DesktopPrefs)[]

export type PageSettings = Pick<DesktopPrefs, (typeof pageSettings)[number]>

/** What the main process tells of them: it has checked each value, but may be older than the page. */
export function readPageSettings(prefs: unknown): Partial<PageSettings> {
  const told = recordOf(prefs) ?? {}
  const isKnown = (name: keyof PageSettings) =>
    typeof told[name] === (name === 'interactiveApprovals' ? 'boolean' : typeof defaultDesktopPrefs[name])
  return Object.fromEntries(pageSettings.filter(isKnown).map((name) => [name, told[name]]))
}

export type VantrelMode = 'local' | 'cloud'
export type RuntimeTrack = 'local' | 'pro'

/** Settings of one local model. */
export interface LocalModelEntryConfig {
  contextTokens?: number
  mtpEnabled?: boolean
  visionEnabled?: boolean
  /** Null when the person chose none. */
  activeLoraId?: string | null
  reasoningEffort?: 'off' | 'low' | 'medium' | 'high' | 'xhigh'
}

export interface VerifiedLocalSelection {
  variantId: string
  contextTokens: number
  activeLoraId?: string | null
}

/** Settings of a person who has changed none. Handed out as it is, so it can't be changed. */
export const defaultDesktopPrefs: Readonly<DesktopPrefs> = Object.freeze<DesktopPrefs>({
  selectedModel: AGENT_TAVIK_MODEL_OPTION_ID,
  leftCloudModel: '',
  colorTheme: 'darklit',
  panelOpen: false,
  activePanelTab: 'review',
  panelWidth: 440,
  notificationsEnabled: true,
  preferredEditor: 'cursor',
  fontSize: 13,
  localModelVariantId: '',
  localModelContextTokens: 0,
  localModelQwen4VariantId: '',
  localModelQwen4ContextTokens: 0,
  localModelReasoningEffort: 'medium',
  localModelPrewarm: true,
  localModelDuzezeEnabled: true,
  localModelQwen4MtpEnabled: true,
  localModelQwen4VisionEnabled: true,
  localModelConfigs: Object.freeze({
    'zuzurav-2-mini': Object.freeze({ contextTokens: 0, mtpEnabled: true, reasoningEffort: 'medium' }),
    'qwen4-35b-a3b': Object.freeze({
      contextTokens: 0,
      mtpEnabled: true,
      visionEnabled: true,
      reasoningEffort: 'medium',
    }),
  }),
  localModelLastVerifiedSelection: null,
  localModelBootstrapEnabled: true,
  localOnlyMode: true,
  vantrelMode: 'local',
  runtimeTrack: 'local',
  egressPolicy: 'local_with_byo',
  offlineForced: false,
  ergoEndpointUrl: '',
  claudeDelegateEnabled: false,
  claudeDelegateBinaryPath: '',
  claudeDelegateAuthMode: 'local_cli',
  claudeDelegateModel: '',
  claudeDelegatePermissionMode: 'default',
  claudeDelegateMaxBudgetUsd: 5,
  claudeDelegateWorktreeByDefault: false,
  antigravityDelegateEnabled: false,
  antigravityDelegateBinaryPath: '',
  antigravityDelegateAuthMode: 'oauth_personal',
  antigravityDelegateProfileMode: 'shared',
  antigravityDelegateModel: '',
  antigravityDelegateEffort: '',
  antigravityDelegateExecutionMode: 'auto',
  antigravityDelegateEnableSandbox: true,
  antigravityDelegateGcpProject: '',
  antigravityDelegateGcpLocation: 'global',
  antigravityDelegateShareMcpServers: true,
  antigravityDelegateWorktreeByDefault: false,
  antigravityDelegateAutoResumeAfterUsageLimit: false,
  antigravityDelegateDisableTelemetry: true,
  qwen4ViewerAccent: defaultQwen4ViewerSettings.accentMode,
  qwen4ViewerDefaultFocus: defaultQwen4ViewerSettings.defaultFocus,
  qwen4ViewerWidthPx: defaultQwen4ViewerSettings.widthPx,
  localModelSeedSwarm: true,
  localModelMaxUploadMbps: 10,
  localModelMaxDownloadMbps: 0,
  localModelHfFirst: false,
  agentTavikInferenceTarget: 'local',
  agentTavikExecutionTarget: 'local',
  agentTavikSecretEgressPolicy: 'scrub_secrets',
  agentTavikFailoverPolicy: 'ask',
  agentTavikManualInferenceUrls: Object.freeze([]),
  tailnetInferenceShareEnabled: false,
  tailnetInferenceIdleUnloadMin: 15,
  agentTavikFastPathEnabled: true,
  agentTavikFastPathBackgroundPrewarm: true,
})
