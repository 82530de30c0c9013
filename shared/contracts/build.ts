export type ReleaseChannel = 'production' | 'dev'
export type BuildPlatform = 'macos' | 'linux' | 'windows' | 'web' | 'ios'
export type BuildArch = 'arm64' | 'x64' | 'noarch'
export type BuildApp = 'desktop-bare' | 'desktop' | 'web' | 'ios' | 'cli' | 'daemon'

/** Which release a build is. `build` is 0 when no number is known. */
export interface BuildInfo {
  schema?: string
  app?: BuildApp
  channel: ReleaseChannel
  version: string
  build: number
  commit: string
  shortCommit: string
  builtAt?: string
  platform: BuildPlatform
  arch: BuildArch
  repoPath?: string
}

export interface UpdateArtifact {
  url: string
  sha256: string
  size: number
  format: 'zip' | 'tar.gz' | 'dmg' | 'appimage' | 'ipa' | 'none'
  signedEnvelopeUrl: string | null
}

/** What the cloud says about the newest build. */
export interface UpdateManifest {
  schema: 'vantrel.update.v2'
  app: BuildApp
  channel: ReleaseChannel
  platform: BuildPlatform
  arch: BuildArch
  checkedAt: string
  latest: {
    version: string
    build: number
    commit: string
    shortCommit: string
    summary: string
    publishedAt: string
    source: string
  }
  artifact: UpdateArtifact | null
  strategy: 'download_or_rebuild' | 'download' | 'reload' | 'external_store'
  pollIntervalSec: number
}

/** Where the program stands with updates. `summary` is one line for the person, `detail` an error or a remark. */
export interface UpdateState {
  status: 'idle' | 'checking' | 'up_to_date' | 'available' | 'updating' | 'ready' | 'error'
  channel: ReleaseChannel
  currentVersion: string
  currentBuild: number
  currentCommit: string
  latestVersion: string
  latestBuild: number
  latestCommit: string
  summary: string
  canAutoApply: boolean
  autoApplyMode: 'rebuild' | 'download' | 'reload' | 'external_store' | 'none'
  detail: string
}

/** The commit in lower case, or null when it isn't 7 to 40 hexadecimal digits. */
export function normalizeCommitHash(commit: string): string | null {
  const hash = commit.trim().toLowerCase()
  return /^[0-9a-f]{7,40}$/.test(hash) ? hash : null
}

/** Versions that stand for "none given" in some builds. */
const placeholderVersions = ['web', 'ssr', 'desktop', 'mobile', 'unknown']

/** The version as a person reads it: `v1.2.3`, or `v1.2.3-dev.0123abc` for a development build. */
export function formatVersionLabel(build: {
  version?: string
  channel?: string
  commit?: string
  isDevBuild?: boolean
}): string | null {
  const given = build.version?.trim() ?? ''
  const version = placeholderVersions.includes(given.toLowerCase()) ? '' : given.replace(/^v/i, '')
  const commit = normalizeCommitHash(build.commit ?? '')?.slice(0, 7)
  const isDev = build.isDevBuild === true || ['dev', 'local'].includes(build.channel?.trim().toLowerCase() ?? '')

  if (!version) return isDev && commit ? `dev.${commit}` : null
  if (!isDev || /(^|-)dev\.[0-9a-f]{7,40}$/i.test(version)) return `v${version}`
  const devVersion = /(^|-)dev$/i.test(version) ? version : `${version}-dev`
  return commit ? `v${devVersion}.${commit}` : `v${devVersion}`
}
