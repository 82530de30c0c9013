/*
 * Reads what is connected to the account: notification devices, browser sessions, consumer apps,
 * runtimes and provider accounts. Notification settings can be followed on the backend as well as
 * asked over HTTP, while browser sessions, apps and runtimes are asked with `cloudQuery`. Each
 * query defined here has a tag to invalidate it by, an error class of its own and a value for a
 * page without the cloud.
 */
import { Data, Effect } from 'effect'
import { notifications } from '../../contract/notifications.ts'
import { AgentRuntimeRegistrySnapshot, noRuntimes } from '../../records/agent-runtimes.ts'
import { BrowserSessionsSnapshot, noBrowserSessions } from '../../records/browser-sessions.ts'
import { ConnectorsSnapshot, defaultConnectors } from '../../records/connectors.ts'
import { PushSettingsAnswer, toPushSettings } from '../../records/push.ts'
import { askFor, withSearch } from '../ask-for.ts'
import { AgentRuntimesTag, BrowserSessionsTag, ConsumerAppsTag, MobilePushSettingsTag } from '../connection-tags.ts'
import { cloudQuery, failedAs, type QueryFailure } from './cloud-query.ts'
import { liveQuery } from './live-query.ts'
import { ProviderAccountsQuery } from './provider-accounts-query.ts'

/** What is connected to the account. */

export class MobilePushQueryError extends Data.TaggedError('MobilePushQueryError')<QueryFailure> {}
export class BrowserSessionsQueryError extends Data.TaggedError('BrowserSessionsQueryError')<QueryFailure> {}
export class ConsumerAppsQueryError extends Data.TaggedError('ConsumerAppsQueryError')<QueryFailure> {}
export class RuntimesQueryError extends Data.TaggedError('RuntimesQueryError')<QueryFailure> {}

interface Refresh {
  readonly refresh: number
}

export const connectionQueries = {
  ProviderAccountsQuery,
  MobilePushSettingsQuery: liveQuery('vantrel/MobilePushSettingsQuery', {
    tags: [MobilePushSettingsTag],
    ask: (_: Refresh) =>
      askFor(PushSettingsAnswer, 'GET', '/api/mobile/push/devices').pipe(
        Effect.map((answer) => toPushSettings(answer)),
        Effect.mapError((error) => {
          // `failedAs` is used for its parts: the message is taken out and changed, and a new
          // error is made with the same status and code.
          const { message, ...told } = failedAs(MobilePushQueryError, 'Failed to load notification settings')(error)
          // 'Failed to load notification settings (HTTP 503)' ends with a bracket and gets a full
          // stop. A message with any other ending stays as it is.
          return new MobilePushQueryError({ ...told, message: message.endsWith(')') ? `${message}.` : message })
        }),
      ),
    live: () => ({
      query: notifications.functions.getSettings,
      args: {},
      // Goes through the same converter as the HTTP answer, so the page can't tell which of the
      // two it got.
      show: (settings) => toPushSettings(settings),
    }),
    // Dated 0, so these settings count as older than any the cloud has dated.
    noop: () => toPushSettings({ updatedAtMs: 0 }),
  }),
  BrowserSessionsQuery: cloudQuery('vantrel/BrowserSessionsQuery', {
    tags: [BrowserSessionsTag],
    path: (_: Refresh) => '/api/browser-sessions',
    answer: BrowserSessionsSnapshot,
    failure: BrowserSessionsQueryError,
    fallback: 'Failed to load browser sessions',
    noop: noBrowserSessions,
  }),
  ConsumerAppsQuery: cloudQuery('vantrel/ConsumerAppsQuery', {
    tags: [ConsumerAppsTag],
    path: (_: Refresh) => '/api/consumer-apps',
    answer: ConnectorsSnapshot,
    failure: ConsumerAppsQueryError,
    fallback: 'Failed to load connected consumer apps',
    noop: defaultConnectors,
  }),
  RuntimesQuery: cloudQuery('vantrel/RuntimesQuery', {
    tags: [AgentRuntimesTag],
    // The team narrows the request, while `refresh` takes no part in the path.
    path: ({ teamId }: Refresh & { readonly teamId?: string | null }) => withSearch('/api/runtimes', { teamId }),
    answer: AgentRuntimeRegistrySnapshot,
    failure: RuntimesQueryError,
    fallback: 'Failed to load connected runtimes',
    // Wrapped because `noRuntimes` is a plain value, whereas the queries above pass functions that
    // make theirs.
    noop: () => noRuntimes,
  }),
}
