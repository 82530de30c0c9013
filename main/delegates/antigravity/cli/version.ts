/** Older ones speak otherwise, and so may the next generation. */
const oldest = '1.5.1'
const tooNew = '2.0.0'
export const supportedRange = `requires >= ${oldest} < ${tooNew}; >= 1.5.22 recommended`
/** From this one on it tells how much of a person's quota is left. */
export const oldestWithUsage = '1.5.22'

/** Some copies tell the day they were built instead of a version. */
const isBuildId = (version: string) => /^agy_acp_server_\d{8}_/.test(version)

/** Finds the version in what the program says of itself. */
export function findVersion(text: string): string | null {
  const [found] = /agy_acp_server_\d{8}_[\w.-]+/.exec(text) ?? /\d+\.\d+\.\d+(?:-[\w.-]+)?/.exec(text) ?? []
  return found ?? null
}

export const hasVersionTriple = (version: string) => tripleOf(version) !== undefined

/** Negative when the first is older. Names without a version compare as texts. */
export function compareVersions(a: string, b: string): number {
  const [first, second] = [tripleOf(a), tripleOf(b)]
  if (!first || !second) return a < b ? -1 : Number(a > b)
  return first.map((part, index) => part - second[index]!).find((difference) => difference !== 0) ?? 0
}

export function isSupportedAntigravityVersion(version: string | null): boolean {
  if (!version || isBuildId(version)) return version !== null && version !== ''
  return hasVersionTriple(version) && compareVersions(version, oldest) >= 0 && compareVersions(version, tooNew) < 0
}

/** A copy that tells no version is taken for a new one. */
export const tellsUsage = (version: string | null) =>
  !version || isBuildId(version) || compareVersions(version, oldestWithUsage) >= 0

function tripleOf(version: string): number[] | undefined {
  const found = /(\d+)\.(\d+)\.(\d+)/.exec(version)
  return found ? found.slice(1).map(Number) : undefined
}
