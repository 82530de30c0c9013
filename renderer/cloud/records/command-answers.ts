import { Schema } from 'effect'
import { CloudConversation } from '../contract/events.ts'
import { list, maybe, number, record, text, without } from '../contract/fields.ts'
import { RuntimeHealthCheck } from './agent-runtimes.ts'
import { ProviderAccount, StartProviderOAuthResult } from './provider-accounts.ts'

/** What the cloud answers to commands of the page, where that is a few fields. */

/** The accounts are read one by one, so that an odd one doesn't cost the rest. */
export const ProviderAccountsAnswer = record(maybe({ accounts: list(Schema.Unknown), ...number('checkedAtMs') }))
export const ProviderOAuthAnswer = record(without(StartProviderOAuthResult.members[0].fields, '_tag'))
export const ProviderAccountAnswer = record({ account: ProviderAccount })
export const RuntimeTestAnswer = record({ result: RuntimeHealthCheck })
export const NostrSignInAnswer = record(maybe(text('npub')))
export const MagicSignInAnswer = record(maybe({ next: Schema.Unknown }))
export const CreatedConversationAnswer = record(maybe({ conversation: record(maybe(text('id title'))) }))
export const ConversationsAnswer = record(maybe({ conversations: list(CloudConversation) }))
export const SavedEnvironmentAnswer = record(maybe({ environment: record(maybe(text('id'))) }))
/** The person runs `command` on the computer that shall join the account. */
export const DesktopTokenAnswer = record(maybe({ ...text('command origin'), ...number('expiresAtMs') }))
export const ConnectorSignInAnswer = record(maybe(text('authorizeUrl')))
export const MultiModelLaunchAnswer = record(maybe({ launched: Schema.Unknown }))
