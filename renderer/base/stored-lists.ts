/** Lists of ids that this browser remembers, such as a person's favourite models. */

const RECENT_MODELS_KEPT = 4

/** The list under a key; whatever else is stored there counts as empty. */
export function readStoredStringList(key: string): ReadonlyArray<string> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(key) ?? '[]')
    if (!Array.isArray(stored)) return []
    const texts = stored.filter((entry) => typeof entry === 'string').map((entry) => entry.trim())
    return [...new Set(texts.filter(Boolean))]
  } catch {
    return []
  }
}

export function writeStoredStringList(key: string, list: ReadonlyArray<string>): void {
  try {
    localStorage.setItem(key, JSON.stringify(list))
  } catch {
    // The list still serves until the page is left.
  }
}

/** The model first, then those used before it. */
export function pushRecentModel(recent: ReadonlyArray<string>, id: string): ReadonlyArray<string> {
  const model = id.trim()
  return model ? [model, ...without(recent, model)].slice(0, RECENT_MODELS_KEPT) : recent
}

export function toggleFavoriteModel(favorites: ReadonlyArray<string>, id: string): ReadonlyArray<string> {
  const model = id.trim()
  if (!model) return favorites
  return favorites.includes(model) ? without(favorites, model) : [model, ...favorites]
}

const without = (list: ReadonlyArray<string>, id: string) => list.filter((entry) => entry !== id)
