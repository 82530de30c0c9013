/*
 * Runs `sortConversations` on small lists and compares the result as short strings of ids. Time is
 * counted in hours before a fixed now, hour 1000, so the outcome does not depend on the clock. The
 * first test covers age and search, the second the choice between pinned, folder and recent.
 */
import { expect, test } from 'vitest'
import type { ProjectSummary } from '../../cloud/records/teams.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'
import { type ConversationsToSort, sortConversations } from './sort-conversations.ts'

const HOUR = 60 * 60 * 1000
/**
 * `hoursAgo` 100 gives hour 900. A negative number lies in the future.
 */
const conversation = (id: string, hoursAgo: number, more: Partial<ConversationSummary> = {}): ConversationSummary => ({
  id,
  title: `Chat ${id}`,
  workspace: '/work/site',
  sourceDevice: '',
  updatedMs: (1000 - hoursAgo) * HOUR,
  ...more,
})
const project = (id: string, archived = false) => ({ id, name: `Project ${id}`, archived }) as ProjectSummary

/** The lists as ids; a folder that is closed has its threads in brackets. */
function sort(conversations: readonly ConversationSummary[], more: Partial<ConversationsToSort> = {}) {
  // The defaults stand for no projects, no search and no open conversation; `more` comes last and
  // overrides them.
  const sorted = sortConversations({
    conversations,
    nowMs: 1000 * HOUR,
    projects: [],
    activeProjectId: null,
    expandedProjectIds: [],
    olderRevealed: 0,
    query: '',
    currentId: '',
    ...more,
  })
  const idsOf = (list: readonly { id: string }[]) => list.map(({ id }) => id).join(' ')
  return {
    pinned: idsOf(sorted.pinned),
    folders: sorted.folders.map(({ id, threads, expanded }) =>
      expanded ? `${id}: ${idsOf(threads)}` : `${id} (${idsOf(threads)})`,
    ),
    recent: idsOf(sorted.recent),
    older: sorted.remainingOlder,
  }
}

test('the last twelve hours of work are listed, and the open conversation; older ones when asked for', () => {
  // The twelve hours count back from the newest conversation, `a`, and not from now. `b` is
  // exactly twelve hours older and stays, `c` is thirteen hours older and drops out. The list is
  // given newest first, as the function expects.
  const list = [conversation('a', 100), conversation('b', 112), conversation('c', 113), conversation('d', 500)]
  expect(sort(list)).toMatchObject({ recent: 'a b', older: 2 })
  // Being open brings `d` into the list despite its age, so only `c` remains to be revealed.
  expect(sort(list, { currentId: 'd' })).toMatchObject({ recent: 'a b d', older: 1 })
  expect(sort(list, { olderRevealed: 10 })).toMatchObject({ recent: 'a b c d', older: 0 })
  expect(sort(list, { query: 'CHAT d' })).toMatchObject({ recent: 'd', older: 0 })
  const atHome = [conversation('mine', 1, { workspace: '/home/kim/site' })]
  // The home folder is compared as `~`, so parts of its real path find nothing, while the full
  // path is shortened in the query too and does match.
  const found = ['home', 'kim', '~/SITE', '/home/kim/site'].map((query) => sort(atHome, { query }).recent)
  expect(found).toEqual(['', '', 'mine', 'mine'])
  // Lies 9000 hours ahead of now. It is listed but not used to count back from; otherwise `a` and
  // `b` would seem too old.
  const ofWrongClock = conversation('future', -9000)
  expect(sort([ofWrongClock, ...list])).toMatchObject({ recent: 'future a b', older: 2 })
})

test('a conversation stands in one place: pinned, in the folder of its project, or among the recent', () => {
  const list = [
    conversation('a', 1, { projectId: 'p', pinned: true }),
    conversation('b', 2, { projectId: 'p' }),
    conversation('c', 3, { projectId: 'gone' }),
  ]
  // The project of `c` is archived and gets no folder, so `c` falls among the recent.
  const projects = [project('p'), project('empty'), project('gone', true)]
  expect(sort(list, { projects })).toEqual({ pinned: 'a', folders: ['p: b', 'empty ()'], recent: 'c', older: 0 })
  // The ids flip the default: `p` has threads and would be open, so it closes; `empty` would be
  // closed, so it opens.
  const toggled = { projects, expandedProjectIds: ['p', 'empty'] }
  expect(sort(list, toggled).folders).toEqual(['p (b)', 'empty: '])
  // The open conversation keeps its folder open, whatever was toggled.
  expect(sort(list, { ...toggled, currentId: 'b' }).folders[0]).toBe('p: b')
  // The query matches a folder's name and none of the conversations. A search also opens the
  // folders it finds.
  expect(sort(list, { projects, query: 'project e' })).toMatchObject({ pinned: '', folders: ['empty: '], recent: '' })
})
