/** Whether all is right, and what isn't, by the names of the checks. */
export function judge(checks: Readonly<Record<string, boolean>>) {
  const failed = Object.keys(checks).filter((name) => !checks[name])
  return { ok: failed.length === 0, failed }
}
