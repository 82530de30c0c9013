import type { AppModel } from '../../app/model/app-model.ts'
import { conversationDisplayTitle } from '../../app/model/conversations.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'
import { workingDirDisplayPath } from '../../composer/pickers/working-dir-label.ts'
import { partitionRecentConversations } from './recent-conversations.ts'

export interface ConversationsToSort {
  readonly nowMs: number
  /** Newest first. */
  readonly conversations: readonly ConversationSummary[]
  readonly projects: AppModel['tp']['projects']
  readonly activeProjectId: string | null
  /** Folders that are not as they are by default. */
  readonly expandedProjectIds: readonly string[]
  readonly olderRevealed: number
  readonly query: string
  /** The conversation that is open. */
  readonly currentId: string
}

export interface ProjectFolder {
  readonly id: string
  readonly name: string
  readonly expanded: boolean
  readonly active: boolean
  readonly threads: readonly ConversationSummary[]
}

export interface SortedConversations {
  readonly pinned: readonly ConversationSummary[]
  readonly folders: readonly ProjectFolder[]
  readonly recent: readonly ConversationSummary[]
  readonly remainingOlder: number
}

/** Puts what the person looks for where they find it: pinned, in the folder of its project, or among the recent. */
export function sortConversations(given: ConversationsToSort): SortedConversations {
  const { conversations, activeProjectId, currentId, expandedProjectIds, nowMs, olderRevealed } = given
  // A person's own folder shows as `~`: their name in its path is that of all their projects.
  const query = workingDirDisplayPath(given.query).toLowerCase()
  const holdsQuery = (text: string) => text.toLowerCase().includes(query)
  const matches = conversations.filter((conversation) =>
    [conversationDisplayTitle(conversation), conversation.id, workingDirDisplayPath(conversation.workspace)].some(
      holdsQuery,
    ),
  )
  const unpinned = matches.filter(({ pinned }) => !pinned)

  const projects = given.projects.filter(({ archived }) => !archived)
  const folders = projects.map(({ id, name }): ProjectFolder => {
    const threads = unpinned.filter(({ projectId }) => projectId === id)
    const holdsCurrent = threads.some((thread) => thread.id === currentId)
    const isOpenByDefault = threads.length > 0 || id === activeProjectId
    return {
      id,
      name,
      threads,
      expanded: query !== '' || holdsCurrent || isOpenByDefault !== expandedProjectIds.includes(id),
      active: holdsCurrent || id === activeProjectId,
    }
  })

  const loose = unpinned.filter(({ projectId }) => !projects.some(({ id }) => id === projectId))
  const { visible, remainingOlder } = partitionRecentConversations(loose, {
    // Counted back from the person's last work, so that it is still there after a weekend. A clock may have been wrong.
    nowMs: conversations.find(({ updatedMs }) => updatedMs <= nowMs)?.updatedMs ?? 0,
    olderRevealed,
    activeId: currentId,
    bypassCutoff: query !== '',
  })
  return {
    pinned: matches.filter(({ pinned }) => pinned),
    folders: folders.filter(({ name, threads }) => threads.length > 0 || holdsQuery(name)),
    recent: visible,
    remainingOlder,
  }
}
