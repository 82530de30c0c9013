/*
 * Decides whether a tool call may touch what it names, and answers with a refusal to show or with
 * null. Path arguments come first, and the first refusal ends the check; then follows the pattern
 * of a search or the command line of a shell. A path is tested for broad folders, then for managed
 * ones if the tool may write, and last for lying in the workspace or under an allowed prefix.
 * Nothing is kept between calls.
 */
import { homedir } from 'node:os'
import path from 'node:path'
import { slashed } from '#platform/engine/tools/resolve-links.ts'
import { type JsonRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { commandRefusal } from './command-confinement.ts'
import { isInside, realPathOf } from './paths.ts'
import { findBroadPath, type Surroundings, withHome, withoutQuotes } from './private-folders.ts'

export interface ConfinementLimits {
  /** Nothing outside the workspace may be touched, but for the prefixes. */
  readonly confineCwd?: boolean
  /** The system asks the person before a program looks into certain folders of theirs. */
  readonly guardsPrivateFolders?: boolean
  readonly allowedReadPrefixes?: readonly string[]
  readonly allowedWritePrefixes?: readonly string[]
  /** What agents may read, and only the program may change. */
  readonly readOnlyManagedPrefixes?: readonly string[]
}

const pathArguments = ['path', 'filePath', 'directory', 'cwd', 'workdir']
/**
 * Any other tool counts as one that writes, a shell included: even its `cwd` may not lie under a
 * managed prefix.
 */
const readTools = ['read', 'read_pdf', 'glob', 'grep']

/** Why a call may not touch what it names; null when it may. */
export async function checkToolPathConfinement(
  tool: string,
  input: unknown,
  workspace: string,
  home: string = homedir(),
  limits: ConfinementLimits = {},
): Promise<string | null> {
  const named = recordOf(input) ?? {}
  const around = { workspace, home, guardsPrivateFolders: limits.guardsPrivateFolders ?? true }
  for (const argument of pathArguments) {
    const refusal = await pathRefusal(tool, trimmedTextOf(named[argument]), around, limits)
    if (refusal) return refusal
  }
  if (tool === 'glob' || tool === 'grep') return patternRefusal(tool, named, workspace, limits)
  if (tool !== 'shell' && tool !== 'bash') return null
  return commandRefusal(trimmedTextOf(named.command) ?? '', around)
}

async function pathRefusal(
  tool: string,
  named: string | undefined,
  around: Surroundings,
  { confineCwd, allowedReadPrefixes = [], allowedWritePrefixes = [], readOnlyManagedPrefixes = [] }: ConfinementLimits,
): Promise<string | null> {
  if (!named) return null
  const { home, workspace, guardsPrivateFolders } = around
  // This comes before the prefixes, so none of them can free a broad folder.
  const broad = findBroadPath(named, around)
  if (broad) {
    const why = guardsPrivateFolders ? ', which triggers macOS permission prompts' : ''
    return `Refused: ${tool} targets broad/TCC path (${broad}) outside the workspace (${workspace})${why}. Stay inside the workspace or target a narrow path.`
  }
  // The quotes have to go first, because `~` and `$HOME` are replaced only at the very start of
  // the text.
  const file = path.resolve(workspace, withHome(withoutQuotes(named), home))
  const onlyReads = readTools.includes(tool)
  // Tested before the workspace, so that a managed folder inside the workspace can't be changed
  // either.
  if (!onlyReads && (await isUnderAny(readOnlyManagedPrefixes, file))) {
    return `Refused: ${tool} cannot modify system-managed read-only session artifacts (${named}). Use read or grep only.`
  }
  if (!confineCwd || isInside(path.resolve(workspace), file)) return null
  // What may be written may also be read, but not the other way round.
  const allowed = onlyReads ? [...allowedWritePrefixes, ...allowedReadPrefixes] : allowedWritePrefixes
  return (await isUnderAny(allowed, file)) ? null : escapes(`${tool} path (${named})`, workspace)
}

function patternRefusal(
  tool: string,
  named: JsonRecord,
  workspace: string,
  { confineCwd }: ConfinementLimits,
): string | null {
  const pattern = trimmedTextOf(named.pattern) ?? ''
  if (/^(\/|~|\$HOME|\$\{HOME\})\/?\*\*/.test(pattern)) {
    return `Refused: ${tool} pattern (${pattern}) recursively walks outside the workspace. Scope patterns to the workspace (${workspace}).`
  }
  return confineCwd && pattern.startsWith('..') ? escapes(`${tool} pattern (${pattern})`, workspace) : null
}

const escapes = (what: string, workspace: string) =>
  `Refused: ${what} escapes confined workspace (${workspace}) under VX_AGENT_CONFINE_CWD=1.`

/** Follows links, so that none leads into a folder or out of it. */
async function isUnderAny(prefixes: readonly string[], file: string): Promise<boolean> {
  // `withoutStars` would turn an empty prefix into `/`, and then every file would lie under it.
  const given = prefixes.filter(Boolean)
  if (given.length === 0) return false
  const [target, ...folders] = await Promise.all([file, ...given].map((each) => realPathOf(withoutStars(each))))
  return folders.some((folder) => isInside(folder, target!))
}

const withoutStars = (file: string) => slashed(file).replace(/\/\*+$/, '') || '/'
