/*
 * Sorts the picker's models into titled sections and decides which words find a model. Without a
 * query, favorites and recent models are taken out first, and what remains is grouped by provider.
 * With a query those two sections are skipped, so matches appear under their providers only. The
 * set `placed` links the steps: a row taken by one section is passed over by the next.
 */
import {
  type ModelPickerOption,
  matchesModelQuery,
  normalizeSearchText,
  providerRank,
  verifiedModelLine,
} from '../../base/model-labels.ts'
import { modelName, modelProviderInfo } from './model-provider.ts'

/**
 * Counts rows that are really shown: unknown, disabled or favorite models in the recent list use
 * up no place.
 */
const MOST_RECENT = 3

export interface ModelPickerSection {
  /**
   * Provider sections have the prefix `provider:`, which keeps them apart from 'favorite' and
   * 'recent'.
   */
  readonly key: string
  readonly title: string
  /** The models of one provider; otherwise each model says whose it is. */
  readonly ofProvider: boolean
  /**
   * Not empty in what `groupModelPickerRows` returns.
   */
  readonly items: readonly ModelPickerOption[]
}

export interface ModelChoices {
  readonly models: readonly ModelPickerOption[]
  /**
   * Model ids in the order to show them. Ids without a model in the list are skipped.
   */
  readonly favorites: readonly string[]
  /** The last one first. */
  readonly recent: readonly string[]
  readonly query: string
}

/** The models as the picker lists them, each once: those that the person is likely to want, then all by provider. */
export function groupModelPickerRows({
  models,
  favorites,
  recent,
  query,
}: ModelChoices): readonly ModelPickerSection[] {
  const placed = new Set<ModelPickerOption>()
  // Marks what it returns as placed, so the order of calls matters: favorites go first, and a
  // recent favorite isn't repeated under 'Recent'. Disabled rows are left to their provider's
  // section.
  const take = (ids: readonly string[], most: number) => {
    const rows = ids.flatMap((id) => models.find((row) => row.id === id && !row.disabled && !placed.has(row)) ?? [])
    const taken = rows.slice(0, most)
    for (const row of taken) placed.add(row)
    return taken
  }
  const isSearch = normalizeSearchText(query) !== ''
  const likely = isSearch
    ? []
    : [
        { key: 'favorite', title: 'Favorites', ofProvider: false, items: take(favorites, Number.POSITIVE_INFINITY) },
        { key: 'recent', title: 'Recent', ofProvider: false, items: take(recent, MOST_RECENT) },
      ]
  const others = models.filter((row) => !placed.has(row) && matchesModelQuery(query, modelSearchTerms(row)))
  // `Map.groupBy` keeps the order of `models` inside each group and creates no empty ones, so
  // `items[0]` exists. The first row gives the whole section its title.
  const providers = [...Map.groupBy(others, (row) => modelProviderInfo(row).id)].map(([id, items]) => ({
    key: `provider:${id}`,
    title: modelProviderInfo(items[0]!).name,
    ofProvider: true,
    items,
    rank: providerRank(id),
  }))
  providers.sort((a, b) => a.rank - b.rank || a.title.localeCompare(b.title))
  return [...likely.filter(({ items }) => items.length > 0), ...providers]
}

/** What a model is found by. */
export function modelSearchTerms(row: ModelPickerOption): readonly string[] {
  // An explicit `local` decides which set of words applies; only without it does the provider id
  // count. A provider missing from `otherTerms`, such as 'google', is found by 'cloud'.
  const { id, name: provider, shortName } = modelProviderInfo(row)
  const verified = verifiedModelLine(row)
  return [
    ...[row.name, modelName(row), row.id, provider, shortName],
    ...[row.statusBadge, row.costBadge, row.detailNote, row.hardwareSummary, verified, verified && 'verified'],
    ...[row.bootstrapStatusText, row.bootstrapStatusText && 'bootstrap'],
    ...[row.contentionWarningText, row.contentionWarningText && 'contention'],
    ...((row.local ?? id === 'quorlix') ? localTerms : (otherTerms[id] ?? cloudTerms)),
    ...(row.searchTokens ?? []),
  ].filter((term) => term !== undefined)
}

const localTerms = ['local', 'quorlix', 'offline', 'free', '$0', '$0.00', 'on-device']
/** A server of one's own may be this computer. */
const ownTerms = ['local', 'own server']
const otherTerms: Readonly<Record<string, readonly string[]>> = {
  fireworks: ['fireworks', 'byok', 'ultrafast', 'deepseek'],
  ergo: ownTerms,
  'own-server': ownTerms,
}
const cloudTerms = ['cloud', 'vantrel']
