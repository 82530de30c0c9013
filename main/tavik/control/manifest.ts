/*
 * Writes, finds and removes the small JSON file through which local programs reach the running
 * one. Writer and reader take their places from the same list, whose order decides which file
 * wins. The paths that the writer returns are meant for `removeDesktopControlManifest`, which
 * compares process ids before it deletes. The reader goes by process id too and passes over files
 * whose program has ended.
 */
import { readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { numberOf, parseRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomicSync } from '../../base/files/atomic-file.ts'

/** By this file programs on the same computer find the running one. Its secret lets them do everything. */
export interface DesktopControlManifest {
  readonly version: 1
  readonly pid: number
  readonly baseUrl: string
  readonly mcpUrl: string
  readonly openAiBaseUrl: string
  readonly bearerToken: string
  readonly startedAtMs: number
  /** When the program started, like the model. */
  readonly activeCwd: string
  readonly selectedModel: string
  readonly appVersion?: string
}

export interface ManifestPlaces {
  readonly explicitPath?: string
  readonly userDataDir?: string
  /** Also in the home folder, where everybody looks. */
  readonly includeHomeDefault?: boolean
  readonly homeDir?: string
}

const fileName = 'desktop-control.json'

/** Where the file may lie, the first place first. */
export function listDesktopControlManifestPaths(
  { explicitPath, homeDir, includeHomeDefault = true, userDataDir }: ManifestPlaces = {},
  env: NodeJS.ProcessEnv = process.env,
): readonly string[] {
  // Options win over the environment. An empty `userDataDir` also wins and drops this place,
  // whereas a blank home falls back to `homedir()`.
  const userData = (userDataDir ?? env.VX_USER_DATA_DIR)?.trim()
  const home = (homeDir ?? env.HOME)?.trim() || homedir()
  const places = [
    (explicitPath ?? env.VANTREL_DESKTOP_CONTROL_FILE)?.trim(),
    userData && path.join(userData, fileName),
    includeHomeDefault && path.join(home, '.vantrel', fileName),
  ]
  // Absolute paths make equal places equal, so no file is listed twice; the set keeps the order.
  return [...new Set(places.flatMap((place) => (place ? [path.resolve(place)] : [])))]
}

/** Gives the files that could be written. */
export function writeDesktopControlManifest(
  manifest: DesktopControlManifest,
  places?: ManifestPlaces,
): readonly string[] {
  const text = `${JSON.stringify(manifest, null, 2)}\n`
  // The filter does the writing itself: a place that fails is logged and left out, and the next is
  // still tried.
  return listDesktopControlManifestPaths(places).filter((file) => {
    try {
      writeFileAtomicSync(file, text)
      return true
    } catch (error) {
      logNonFatalError('tavik-control', error, 'write-manifest')
      return false
    }
  })
}

/** Leaves those alone that another running program has written since. */
export function removeDesktopControlManifest(files: readonly string[], pid = process.pid): void {
  for (const file of files) {
    const written = readRecord(file)
    // A record without a pid counts as our own and is deleted; a file that can't be read is left.
    if (written && (numberOf(written.pid) ?? pid) === pid) rmSync(file, { force: true })
  }
}

/** The first one whose program runs. */
export function readDesktopControlManifest(
  places: Omit<ManifestPlaces, 'includeHomeDefault'> & { readonly skipPidCheck?: boolean } = {},
): { readonly manifest: DesktopControlManifest; readonly sourcePath: string } | null {
  for (const sourcePath of listDesktopControlManifestPaths(places)) {
    const written = readRecord(sourcePath)
    const pid = numberOf(written?.pid) ?? 0
    const [baseUrl, bearerToken] = [trimmedTextOf(written?.baseUrl), trimmedTextOf(written?.bearerToken)]
    // Address, token and a positive pid are required even when the check for a live process is
    // skipped.
    if (!written || !baseUrl || !bearerToken || pid <= 0 || !(places.skipPidCheck || isLiveProcessId(pid))) continue
    const appVersion = textOf(written.appVersion)
    // Everything else has a fallback, so a file with just those three fields is enough; missing
    // URLs are built from `baseUrl`.
    const manifest: DesktopControlManifest = {
      version: 1,
      pid,
      baseUrl,
      mcpUrl: trimmedTextOf(written.mcpUrl) ?? `${baseUrl}/mcp/vantrel`,
      openAiBaseUrl: trimmedTextOf(written.openAiBaseUrl) ?? `${baseUrl}/v1`,
      bearerToken,
      startedAtMs: numberOf(written.startedAtMs) ?? 0,
      activeCwd: textOf(written.activeCwd) ?? process.cwd(),
      selectedModel: textOf(written.selectedModel) ?? AGENT_TAVIK_MODEL_OPTION_ID,
      ...(appVersion !== undefined && { appVersion }),
    }
    return { manifest, sourcePath }
  }
  return null
}

/**
 * A missing file is an ordinary case here, so errors aren't logged.
 */
function readRecord(file: string) {
  try {
    return parseRecord(readFileSync(file, 'utf8'))
  } catch {
    return undefined
  }
}

export function isLiveProcessId(pid: number): boolean {
  // To `process.kill`, zero and negative numbers mean process groups, so they must not get that
  // far.
  if (!Number.isInteger(pid) || pid <= 1) return false
  try {
    // Signal 0 sends nothing; it throws if there is no such process or it may not be signalled.
    process.kill(pid, 0)
    return true
  } catch (error) {
    // It runs, but belongs to somebody else.
    return error instanceof Error && 'code' in error && error.code === 'EPERM'
  }
}
