import { queryTag } from '#platform/page/index.ts'

/** What is read again when a command has changed it. */
export const MobilePushSettingsTag = queryTag('vantrel/MobilePushSettings')
export const ProviderAccountsTag = queryTag('vantrel/ProviderAccounts')
export const BrowserSessionsTag = queryTag('vantrel/BrowserSessions')
export const ConsumerAppsTag = queryTag('vantrel/ConsumerApps')
export const AgentRuntimesTag = queryTag('vantrel/AgentRuntimes')
