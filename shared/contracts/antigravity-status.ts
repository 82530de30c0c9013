import { booleanOf, numberOf, recordOf } from '../json/fields.ts'
import { count, flag, list, number, numberOrNull, oneOf, recordReader, text, textOrNull } from '../json/readers.ts'
import type { DesktopPrefs } from './prefs.ts'

/** How Google Antigravity stands on this computer, as the settings show it. */
export interface AntigravityDelegateStatus {
  enabled: boolean
  installed: boolean
  /** Signed in, as far as anybody can tell without asking. */
  configured: boolean
  /** Whether the maker's service has let the person in; null while it hasn't been asked. */
  access: 'granted' | 'refused' | null
  ready: boolean
  binaryPath: string | null
  /** Chosen by the person, installed from here, or found. */
  binarySource: 'custom' | 'managed' | 'system' | null
  detectedVersion: string | null
  latestAvailableVersion: string | null
  minVersionMet: boolean
  authMode: DesktopPrefs['antigravityDelegateAuthMode']
  profileMode: DesktopPrefs['antigravityDelegateProfileMode']
  hasApiKey: boolean
  /** The person's plan. */
  tierName: string | null
  tierId: string | null
  tierUpgradeUri: string | null
  quotaBuckets: readonly AntigravityQuotaBucket[]
  availableModels: readonly { id: string; label: string }[]
  availableModes: readonly string[]
  activeRuns: number
  installInProgress: boolean
  /** How much of it has come, once that is known. */
  installPercent?: number
  loginInProgress: boolean
  /** The sign-in page has shown a code that has to come back here. */
  awaitingAuthCodePaste: boolean
  error: string | null
  checkedAtMs: number
}

/** How much may still be used of some models until a time. */
export interface AntigravityQuotaBucket {
  modelGroup: string
  bucketName: string
  window: '5h' | 'weekly'
  /** From 0 to 1. */
  remainingFraction: number
  resetsAtMs: number | null
  disabled: boolean
}

const readBucket = recordReader<AntigravityQuotaBucket>({
  modelGroup: text(),
  bucketName: text(),
  window: oneOf(['5h', 'weekly'], '5h'),
  remainingFraction: number(),
  resetsAtMs: numberOrNull,
  disabled: flag(),
})

const readStatus = recordReader<AntigravityDelegateStatus>({
  enabled: flag(),
  installed: flag(),
  configured: flag(),
  access: (value) => (['granted', 'refused'] as const).find((known) => known === value) ?? null,
  ready: flag(),
  binaryPath: textOrNull,
  binarySource: (value) => (['custom', 'managed', 'system'] as const).find((known) => known === value) ?? null,
  detectedVersion: textOrNull,
  latestAvailableVersion: textOrNull,
  minVersionMet: flag(),
  authMode: oneOf(['oauth_personal', 'oauth_business', 'vertex_adc', 'api_key'], 'oauth_personal'),
  profileMode: oneOf(['shared', 'isolated'], 'shared'),
  hasApiKey: flag(),
  tierName: textOrNull,
  tierId: textOrNull,
  tierUpgradeUri: textOrNull,
  quotaBuckets: list((bucket) => (recordOf(bucket) ? readBucket(bucket) : null)),
  availableModels: list((model) => {
    const { id, label } = readModel(model)
    return id ? { id, label: label || id } : null
  }),
  availableModes: list((mode) => textOrNull(mode)),
  activeRuns: count,
  installInProgress: flag(),
  installPercent: numberOf,
  loginInProgress: flag(),
  awaitingAuthCodePaste: flag(),
  error: textOrNull,
  checkedAtMs: number(),
})
const readModel = recordReader<{ id: string; label: string }>({ id: text(), label: text() })

/** Null for what is no such status. */
export const decodeAntigravityDelegateStatus = (value: unknown): AntigravityDelegateStatus | null =>
  booleanOf(recordOf(value)?.installed) === undefined ? null : readStatus(value)
