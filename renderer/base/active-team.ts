const KEY = 'vx_bare_active_team_id'

/** The team that this browser worked in last; null for the person's own projects, or when nobody knows. */
export function readStoredActiveTeamId(): string | null {
  try {
    return localStorage.getItem(KEY)?.trim() || null
  } catch {
    return null
  }
}

export function writeStoredActiveTeamId(teamId: string | null): void {
  try {
    if (teamId) localStorage.setItem(KEY, teamId)
    else localStorage.removeItem(KEY)
  } catch {
    // The team stays the active one until the page is left.
  }
}
