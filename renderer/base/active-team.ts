const KEY = 'vx_bare_active_team_id'

/** Stands in place of a team for the person's own projects: they were chosen, too. */
export const PERSONAL = 'personal'

/** The team that this browser worked in last, or `PERSONAL`; null when nobody knows. */
export function readStoredActiveTeamId(): string | null {
  try {
    return localStorage.getItem(KEY)?.trim() || null
  } catch {
    return null
  }
}

/** Null for the person's own projects. */
export function writeStoredActiveTeamId(teamId: string | null): void {
  try {
    localStorage.setItem(KEY, teamId ?? PERSONAL)
  } catch {
    // The team stays the active one until the page is left.
  }
}
