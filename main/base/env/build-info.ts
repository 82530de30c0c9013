import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { type BuildInfo, formatVersionLabel } from '#shared/contracts/build.ts'
import type { DesktopOs } from '#shared/ipc/initial-state.ts'
import { type JsonRecord, numberOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { oneOf } from '../settings/rules.ts'
import { desktopShell } from '../shell.ts'

let processBuild: BuildInfo | undefined

/** Which release this is, or which state of the source when the program runs from a clone. */
export function getBuildInfo(): BuildInfo {
  const { resourcesPath, appPath, version } = desktopShell.app
  processBuild ??= readBuildInfo(resourcesPath, { version, commit: sourceCommit(appPath) })
  return processBuild
}

export function isDevelopmentBuild(): boolean {
  return !desktopShell.app.isPackaged || getBuildInfo().channel === 'dev'
}

/** The version as the person reads it. */
export function getAppVersionLabel(): string {
  const build = getBuildInfo()
  return formatVersionLabel({ ...build, isDevBuild: isDevelopmentBuild() }) ?? `v${build.version}`
}

/** What a release build wrote into its `build-info.json`; the rest comes from the defaults and the system. */
export function readBuildInfo(resources: string, defaults: { version: string; commit: string }): BuildInfo {
  const written = readWritten(path.join(resources, 'build-info.json'))
  const commit = (trimmedTextOf(written.commit) ?? defaults.commit).toLowerCase()
  return {
    channel: oneOf('dev', 'production')(written.channel) ?? 'production',
    version: trimmedTextOf(written.version) ?? defaults.version,
    build: Math.max(0, Math.trunc(numberOf(written.build) ?? 0)),
    commit,
    shortCommit: commit.slice(0, 10),
    platform: oneOf('macos', 'linux', 'windows')(written.platform) ?? desktopOs,
    arch: oneOf('arm64', 'x64')(written.arch) ?? (process.arch === 'arm64' ? 'arm64' : 'x64'),
  }
}

/** The system that the program runs on. What is neither macOS nor Windows counts as Linux. */
export const desktopOs: DesktopOs =
  process.platform === 'darwin' ? 'macos' : process.platform === 'win32' ? 'windows' : 'linux'

function readWritten(file: string): JsonRecord {
  try {
    return recordOf(JSON.parse(readFileSync(file, 'utf8'))) ?? {}
  } catch {
    return {}
  }
}

/** The commit that a clone stands on; empty where there is no clone. */
function sourceCommit(root: string): string {
  const git = path.join(root, '.git')
  try {
    const head = readFileSync(path.join(git, 'HEAD'), 'utf8').trim()
    if (!head.startsWith('ref: ')) return head
    const branch = head.slice('ref: '.length)
    const file = path.join(git, branch)
    if (existsSync(file)) return readFileSync(file, 'utf8').trim()
    const packed = readFileSync(path.join(git, 'packed-refs'), 'utf8').split('\n')
    return packed.find((line) => line.endsWith(` ${branch}`))?.split(' ')[0] ?? ''
  } catch {
    return ''
  }
}
