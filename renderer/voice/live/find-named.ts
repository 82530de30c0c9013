import type { AppModel } from '../../app/model/app-model.ts'
import type { ProjectSummary } from '../../cloud/records/teams.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'

/** Finds what a person calls by its name, or by a part of it. An id or the whole name goes before a part. */

export const findProject = ({ tp }: AppModel, called: string): ProjectSummary | undefined =>
  findNamed(tp.projects, called, ({ name }) => name)

export const findConversation = ({ conversations }: AppModel, called: string): ConversationSummary | undefined =>
  findNamed(conversations, called, ({ title }) => title)

/** A name as short as this is in too many words. */
const SHORTEST_PART = 6

function findNamed<Item extends { readonly id: string }>(
  items: readonly Item[],
  called: string,
  nameOf: (item: Item) => string,
): Item | undefined {
  const wanted = called.trim().toLowerCase()
  if (!wanted) return undefined
  const named = items.map((item) => ({ item, name: nameOf(item).trim().toLowerCase() }))
  const found =
    named.find(({ item }) => item.id.toLowerCase() === wanted) ??
    named.find(({ name }) => name === wanted) ??
    named.find(({ name }) => name.includes(wanted) || (name.length >= SHORTEST_PART && wanted.includes(name)))
  return found?.item
}
