/*
 * Follows the signed-in account's values in the cloud and hands each one to the page as a message.
 * `follow` has to run first: it sets the one shared record of account, queries and listener, and
 * without that record the watch methods give back an empty end. A value passes through the sync
 * service, which opens its titles, then through the feed's `read`, and reaches the page by `hear`.
 * Refusals from the outbox and the sync service take the same way out, as notices.
 */
import { Effect } from 'effect'
import { completeTranscript } from '../app/commands/conversations.ts'
import { AppMsg } from '../app/model/messages.ts'
import type { CloudLive, CloudNews } from '../app/subscriptions/cloud-live.ts'
import type { ConvexAccess } from '../cloud/convex-browser-client.ts'
import type { AppConvexSyncService } from '../cloud/sync/app-convex-sync.ts'
import { LiveConversation } from '../cloud/sync/live-conversation.ts'
import { LiveQueries } from '../cloud/sync/live-queries.ts'
import { writeLastSyncAccountId } from '../cloud/sync/local-workspace.ts'
import type { OfflineOutbox } from '../cloud/sync/offline-outbox.ts'
import { accountFeeds, type CloudFeed, projectFeeds, teamDetailsFeed, workspaceFeed } from './cloud-feeds.ts'

/** A window that comes back often says so twice: it is visible, and it has the focus. */
const REFRESH_EVERY_MS = 1000

const WORDS_REFUSED = 'The cloud has refused to keep what was said. It stays on this computer.'
const PROJECT_REFUSED = 'This chat could not be added to its project.'

/** What the cloud tells of the signed-in account, as messages of the page. */
export class AccountLive implements CloudLive {
  readonly #access: ConvexAccess
  readonly #sync: AppConvexSyncService
  readonly #outbox: OfflineOutbox
  #followed: { accountId: string; queries: LiveQueries; hear: (news: CloudNews) => void } | null = null
  #refreshedAt = 0

  constructor(access: ConvexAccess, sync: AppConvexSyncService, outbox: OfflineOutbox) {
    this.#access = access
    this.#sync = sync
    this.#outbox = outbox
  }

  follow(accountId: string, hear: (news: CloudNews) => void): () => void {
    writeLastSyncAccountId(accountId)
    // `takeUp` is given no account, so `enter` has to name it first.
    this.#sync.enter(accountId)
    void this.#sync.takeUp()
    void this.#outbox.setAccountId(accountId)
    const refused = (notice: string) => hear(AppMsg.CloudRefused({ notice }))
    const ends = [
      this.#outbox.installLifecycleListeners(),
      this.#outbox.onFailure(({ label, lastError }) =>
        refused(`${label}: ${lastError ?? 'The cloud has refused it.'}`),
      ),
      this.#sync.onRefused((change) => {
        // Without a change it was the words of a chat that were refused; a change with a
        // `projectId` was a move into a project; the rest get the general notice.
        refused(!change ? WORDS_REFUSED : change.projectId ? PROJECT_REFUSED : 'The change could not be saved.')
        // What the cloud has takes the place of what the list shows.
        if (change) this.refresh({ force: true })
      }),
    ]
    const queries = new LiveQueries(this.#access, this.#sync)
    // Set before `#watch`, which reads this record and would otherwise follow nothing.
    this.#followed = { accountId, queries, hear }
    this.#watch(...accountFeeds)
    return () => {
      for (const end of ends) end()
      queries.close()
      // A newer `follow` may have put its own record here before this end runs. Comparing the
      // queries keeps a late end from clearing it.
      if (this.#followed?.queries === queries) this.#followed = null
    }
  }

  watchConversation(conversationId: string): () => void {
    if (!this.#followed) return () => {}
    const { accountId, queries, hear } = this.#followed
    let newest: unknown
    const conversation = new LiveConversation(queries, this.#sync, conversationId, async (synced) => {
      // Completing a transcript takes time, so an older one may be ready after a newer one. Only
      // the snapshot that came last is told.
      newest = synced
      const messages = await Effect.runPromise(completeTranscript(synced))
      if (synced === newest) hear(AppMsg.ConversationSynced({ snapshot: { accountId, ...synced, messages } }))
    })
    return () => conversation.close()
  }

  watchProjects(teamId: string): () => void {
    return this.#watch(...projectFeeds(teamId))
  }

  watchTeamDetails(teamId: string): () => void {
    return this.#watch(teamDetailsFeed(teamId))
  }

  watchWorkspace(projectId: string): () => void {
    return this.#watch(workspaceFeed(projectId))
  }

  #watch(...feeds: readonly CloudFeed[]): () => void {
    if (!this.#followed) return () => {}
    const { accountId, queries, hear } = this.#followed
    const ends = feeds.map(({ path, args, read }) => {
      let newest: unknown
      return queries.followValue(path, args, async (value) => {
        // Opening titles is asynchronous too; the check against `newest` below drops a value that
        // a later one of the same feed has overtaken.
        newest = value
        const told = await this.#sync.openTitles(value)
        const isList = path === 'conversations:list' && Array.isArray(told)
        const news = read(isList ? this.#sync.takeList(accountId, told) : told, accountId)
        if (news && value === newest) hear(news)
      })
    })
    return () => {
      for (const end of ends) end()
    }
  }

  refresh({ force = false } = {}): void {
    const now = Date.now()
    // After a refresh at 5000 ms, an unforced one at 5400 is dropped (400 < 1000) and one at 6000
    // goes through. A forced one skips this check but still moves the time.
    if (!force && now - this.#refreshedAt < REFRESH_EVERY_MS) return
    this.#refreshedAt = now
    if (!this.#followed) return
    void this.#sync.takeUp()
    void this.#followed.queries.refresh()
  }
}
