/*
 * Turns JSON files into checked rules and writes the rules added by programs back into such a
 * file. Loading goes file by file: list, read, parse, decode against the schema, then test with
 * `qualifyFastPathRules`. A throw at any step after listing puts that file among the quarantined
 * and the next one is tried, so one broken file doesn't cost the others. The pack of the workspace
 * is read under tighter terms, and its rules are relabelled.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { Schema } from 'effect'
import { recordOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { writeFileAtomicSync } from '../../../base/files/atomic-file.ts'
import { readFoundFileSync } from '../../../exec/workspace/found-file.ts'
import { qualifyFastPathRules } from './qualify-rules.ts'
import { FastPathRule, FastPathRulePack } from './rule.ts'

/** A file, or a rule in one, that was left out. */
export interface QuarantinedPack {
  readonly filePath: string
  readonly reason: string
}

export interface PackPlaces {
  readonly packsDir?: string
  readonly workspaceCwd?: string
}

export interface LoadedPacks {
  readonly rules: readonly FastPathRule[]
  readonly loadedFiles: readonly string[]
  readonly quarantined: readonly QuarantinedPack[]
}

/** Reads the rules that people have written down. A file with a bad rule is left out whole. */
export function loadUserFastPathPacks(places: PackPlaces): LoadedPacks {
  const rules: FastPathRule[] = []
  const loadedFiles: string[] = []
  const quarantined: QuarantinedPack[] = []
  for (const filePath of packFiles(places)) {
    try {
      const isOfWorkspace = filePath === packOfWorkspace(places)
      const read = readPack(isOfWorkspace ? readOfWorkspace(filePath, places) : readFileSync(filePath, 'utf8'))
      // Reached only after the entire file has passed, which is why a bad rule leaves none of its
      // neighbours behind. Rules with the same id in different files are all kept here.
      rules.push(...(isOfWorkspace ? read.map(asUserPack) : read))
      loadedFiles.push(filePath)
    } catch (error) {
      quarantined.push({ filePath, reason: messageOf(error) })
    }
  }
  return { rules, loadedFiles, quarantined }
}

function packFiles({ packsDir, workspaceCwd }: PackPlaces): readonly string[] {
  const names = packsDir ? namesIn(packsDir).filter((name) => name.endsWith('.json')) : []
  // Sorted by name, so the order doesn't depend on the file system; the workspace's pack comes
  // last.
  const files = names.sort().map((name) => path.join(packsDir ?? '', name))
  const ofWorkspace = packOfWorkspace({ workspaceCwd })
  // A project without a pack is normal and isn't reported as quarantined.
  return ofWorkspace && existsSync(ofWorkspace) ? [...files, ofWorkspace] : files
}

const packOfWorkspace = ({ workspaceCwd }: PackPlaces) =>
  workspaceCwd && path.join(workspaceCwd, '.vantrel', 'fastpath.json')

/** Rules that programs have added are kept for all projects. Those of a project aren't, whatever they call themselves. */
const asUserPack = (rule: FastPathRule): FastPathRule => ({ ...rule, source: 'user_pack' })

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder)
  } catch {
    // A folder that is missing or can't be read counts as empty.
    return []
  }
}

function readOfWorkspace(file: string, { workspaceCwd }: PackPlaces): string {
  const content = readFoundFileSync(file, { inside: workspaceCwd })
  // Caught by the loader, so the message ends up as the reason for the quarantine.
  if (!content) throw new Error('No regular file of the project.')
  return content.toString()
}

const decodePack = Schema.decodeUnknownSync(FastPathRulePack)
export const decodeFastPathRule = Schema.decodeUnknownSync(FastPathRule)

function readPack(text: string): readonly FastPathRule[] {
  const content: unknown = JSON.parse(text)
  // Accepts a pack or a single bare rule. The `rules` array tells them apart, so a pack where it
  // is missing is decoded as a rule and fails with the errors of one.
  const rules = Array.isArray(recordOf(content)?.rules) ? decodePack(content).rules : [decodeFastPathRule(content)]
  const { failures } = qualifyFastPathRules(rules)
  // Names three failures at most; with five, the last two go unmentioned.
  if (failures.length > 0) throw new Error(`anti_hijack_failed: ${failures.slice(0, 3).join('; ')}`)
  return rules
}

/** Keeps the rules that programs have added. */
export function writeProgrammaticFastPathPack(rules: readonly FastPathRule[], packsDir: string): void {
  // Holds just the rules passed in and replaces the earlier file, so the caller has to pass the
  // full set, not only the new ones.
  const pack: FastPathRulePack = {
    schema: 'vantrel.agent-tavik.fastpath.v1',
    version: 1,
    packId: 'programmatic.user',
    packVersion: '1.0.0',
    rules,
  }
  // The `.json` ending matters, as the loader skips other names in the folder.
  writeFileAtomicSync(path.join(packsDir, 'programmatic.json'), `${JSON.stringify(pack, null, 2)}\n`)
}
