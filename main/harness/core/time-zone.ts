/** The name that prompts give: the person's setting, else that of this computer. */
export const resolveTimeZone = (setting = '', env: NodeJS.ProcessEnv = process.env): string =>
  setting.trim() || env.TZ || computerTimeZone()

/**
 * Where this computer is now: people travel while the program is open. What is put into words afterwards, by whatever part of
 * the program, has the right time, too.
 */
export function computerTimeZone(): string {
  // Node looks at its start, and whenever this variable changes.
  if (!process.env.TZ) delete process.env.TZ
  return Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC'
}
