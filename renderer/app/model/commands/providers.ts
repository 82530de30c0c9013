import { hostCommand } from '#platform/page/index.ts'
import type { CallName } from '../../../host-bridge/ask-host.ts'
import type { AppMsg } from '../messages.ts'
import type { ClaudeDelegateSettings } from '../providers.ts'

/** Models on this machine, servers and keys of the person's own, and delegates. */

/** Every snapshot that the host answers or pushes is whole. */
export const FetchLocalModelState = hostCommand<{}, AppMsg<'LocalModelActionSettled'>>('vantrel/FetchLocalModelState')

/** Any action of the local model controller, by the name of its invoke method. */
export const RunLocalModelAction = hostCommand<
  {
    method: CallName
    params?: object
    /** The field of the key is emptied once the host has it. */
    clearHfDraft?: boolean
    clearDriftmarkDraft?: boolean
  },
  AppMsg<'LocalModelActionSettled'>
>('vantrel/RunLocalModelAction')

/** Without a key the stored one stays; an empty one removes it. */
export const SaveErgoEndpoint = hostCommand<{ url: string; apiKey?: string }, AppMsg<'ErgoActionSettled'>>(
  'vantrel/SaveErgoEndpoint',
)
export const ProbeErgoEndpoint = hostCommand<{}, AppMsg<'ErgoActionSettled'>>('vantrel/ProbeErgoEndpoint')

/** An empty key removes the stored one. */
export const SaveSubqConfig = hostCommand<{ apiKey: string }, AppMsg<'SubqActionSettled'>>('vantrel/SaveSubqConfig')
export const ProbeSubqEndpoint = hostCommand<{}, AppMsg<'SubqActionSettled'>>('vantrel/ProbeSubqEndpoint')

export const SaveFireworksApiKey = hostCommand<{ apiKey: string }, AppMsg<'FireworksActionSettled'>>(
  'vantrel/SaveFireworksApiKey',
)
export const ClearFireworksApiKey = hostCommand<{}, AppMsg<'FireworksActionSettled'>>('vantrel/ClearFireworksApiKey')
export const ProbeFireworksEndpoint = hostCommand<{}, AppMsg<'FireworksActionSettled'>>(
  'vantrel/ProbeFireworksEndpoint',
)

/** Saves only what is given. */
export const SaveClaudeDelegateConfig = hostCommand<
  Partial<ClaudeDelegateSettings>,
  AppMsg<'ClaudeDelegateActionSettled'>
>('vantrel/SaveClaudeDelegateConfig')
export const SaveClaudeDelegateApiKey = hostCommand<{ apiKey: string }, AppMsg<'ClaudeDelegateActionSettled'>>(
  'vantrel/SaveClaudeDelegateApiKey',
)
export const ClearClaudeDelegateApiKey = hostCommand<{}, AppMsg<'ClaudeDelegateActionSettled'>>(
  'vantrel/ClearClaudeDelegateApiKey',
)
export const TestClaudeDelegate = hostCommand<{}, AppMsg<'ClaudeDelegateActionSettled'>>('vantrel/TestClaudeDelegate')

/** What `/tbench` can practise. */
export const FetchPracticeTasks = hostCommand<{}, AppMsg<'TBenchCatalogReceived'>>('vantrel/FetchPracticeTasks')
