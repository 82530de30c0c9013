import type { AppModel } from '../../app/model/app-model.ts'
import type { ProjectSummary } from '../../cloud/records/teams.ts'

/** Finds what a person calls by its name, or by a part of it. An id or the whole name goes before a part. */

export interface NamedChat {
  readonly id: string
  readonly title: string
  readonly cwd: string
}

export const findVoiceProject = ({ tp }: AppModel, called: string): ProjectSummary | undefined =>
  findNamed(tp.projects, called, ({ name }) => name)

/** Those that the assistant has begun come first: some of them are in no list yet. */
export function listVoiceConversations({ conversations }: AppModel, begun: readonly NamedChat[]): readonly NamedChat[] {
  const listed = conversations.map(({ id, title, workspace }) => ({ id, title, cwd: workspace }))
  return [...begun, ...listed.filter(({ id }) => !begun.some((chat) => chat.id === id))]
}

/** The cloud has chats that aren't listed here: an id is enough for them. */
export function findVoiceConversation(chats: readonly NamedChat[], called: string): NamedChat | undefined {
  const id = called.trim()
  return (
    findNamed(chats, id, ({ title }) => title, SHORTEST_PART) ??
    (looksLikeConversationId(id) ? { id, title: id, cwd: '' } : undefined)
  )
}

/** The title of a chat as short as this is in too many words. */
const SHORTEST_PART = 6

/** A word has no digits. */
const looksLikeConversationId = (text: string) => /^(?=.*\d)[\w.:-]{6,}$/.test(text)

function findNamed<Item extends { readonly id: string }>(
  items: readonly Item[],
  called: string,
  nameOf: (item: Item) => string,
  shortestPart = 1,
): Item | undefined {
  const wanted = called.trim().toLowerCase()
  if (!wanted) return undefined
  const named = items.map((item) => ({ item, name: nameOf(item).trim().toLowerCase() }))
  const found =
    named.find(({ item }) => item.id.toLowerCase() === wanted) ??
    named.find(({ name }) => name === wanted) ??
    named.find(({ name }) => name.includes(wanted)) ??
    // "The garden fence project" isn't the one called "Garden".
    named
      .filter(({ name }) => name.length >= shortestPart && wanted.includes(name))
      .sort((one, other) => other.name.length - one.name.length)[0]
  return found?.item
}
