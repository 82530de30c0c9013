/*
 * Compares the manifest that the cloud publishes with the running build. The manifest is untrusted
 * in shape: its fields are first reduced to plain text and numbers, then one function decides and
 * another words the result. Missing fields don't throw but end in the decision `invalid` or in a
 * fallback.
 */
import { type BuildInfo, normalizeCommitHash } from '#shared/contracts/build.ts'
import { numberOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'

export type UpdateDecision = 'up_to_date' | 'available' | 'invalid'

type RunningBuild = Pick<BuildInfo, 'channel' | 'version' | 'build' | 'commit'>

/** What the cloud's update manifest means for the build that runs. */
export function evaluateUpdateManifest(running: RunningBuild, manifest: unknown) {
  const latest = recordOf(recordOf(manifest)?.latest)
  const version = trimmedTextOf(latest?.version) ?? ''
  // Brings the number to a whole one of at least 0: 9.7 becomes 9, and -3 or a missing one becomes
  // 0, which never counts as a later build.
  const build = Math.max(0, Math.trunc(numberOf(latest?.build) ?? 0))
  const commit = trimmedTextOf(latest?.commit)?.toLowerCase() ?? ''
  const shortCommit = trimmedTextOf(latest?.shortCommit) ?? commit.slice(0, 10)
  const summary = trimmedTextOf(latest?.summary) ?? ''
  return {
    decision: decideUpdate(running, { version, build, commit }),
    latestVersion: version || running.version,
    latestBuild: build,
    latestCommit: commit,
    summary: describe(running.channel === 'dev', { version, shortCommit, summary }),
  }
}

function describe(isDev: boolean, latest: { version: string; shortCommit: string; summary: string }): string {
  const { version, shortCommit, summary } = latest
  // With neither version nor commit to name, the publisher's summary is used as it is, which may
  // be empty.
  if (!isDev) return version ? `Vantrel ${version} available.` : summary
  if (!shortCommit) return summary
  return summary ? `New main commit ${shortCommit}: ${summary}` : `New main commit ${shortCommit} available.`
}

/** Development builds follow commits, releases follow versions. */
export function decideUpdate(
  running: RunningBuild,
  remote: { version: string; build: number; commit: string },
): UpdateDecision {
  if (running.channel === 'dev') {
    const [ours, theirs] = [normalizeCommitHash(running.commit), normalizeCommitHash(remote.commit)]
    if (!ours || !theirs) return 'invalid'
    // The two may be written at different lengths, so one need only begin with the other: 0123abc
    // and 0123abcdef are the same commit.
    return ours.startsWith(theirs) || theirs.startsWith(ours) ? 'up_to_date' : 'available'
  }
  const [ours, theirs] = [parseSemver(running.version), parseSemver(remote.version)]
  if (!ours || !theirs) return 'invalid'
  const order = compareSemver(ours, theirs)
  // A build without a number doesn't count as older.
  const isNewerBuild = order === 0 && running.build > 0 && remote.build > running.build
  // With equal versions, build 5 against 9 is an update, but build 0 against 9 isn't.
  return order < 0 || isNewerBuild ? 'available' : 'up_to_date'
}

export interface Semver {
  major: number
  minor: number
  patch: number
  /** Empty for a release. */
  prerelease: string
}

/** Also takes a leading "v" and a version without a patch number. */
export function parseSemver(text: string): Semver | null {
  // At most 12 digits a part, which a JavaScript number holds exactly. "1.0.0-rc-1+linux" gives
  // the preview "rc-1": it may contain hyphens, and what follows the plus is dropped.
  const parts = /^v?(\d{1,12})\.(\d{1,12})(?:\.(\d{1,12}))?(?:-([^+]*))?(?:\+.*)?$/is.exec(text.trim())
  if (!parts) return null
  const [, major, minor, patch = 0, prerelease = ''] = parts
  return { major: Number(major), minor: Number(minor), patch: Number(patch), prerelease }
}

/** A preview comes before its release; previews follow each other in the order of their characters. */
export function compareSemver(a: Semver, b: Semver): -1 | 0 | 1 {
  // A difference of 0 is falsy, so `||` goes on to the next part; the first part that differs
  // decides.
  const numbers = Math.sign(a.major - b.major || a.minor - b.minor || a.patch - b.patch)
  if (numbers !== 0) return numbers as -1 | 1
  if (a.prerelease === b.prerelease) return 0
  // Here the two differ, so at most one is empty, and that one is the release and comes later.
  if (!a.prerelease || !b.prerelease) return a.prerelease ? -1 : 1
  return a.prerelease < b.prerelease ? -1 : 1
}
