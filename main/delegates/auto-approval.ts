import { homedir } from 'node:os'
import path from 'node:path'
import { snapshotProcessEnv } from '../base/processes/login-shell-env.ts'
import { effectsOfCommand } from '../exec/effects/effects-of-command.ts'
import type { CallEffect, JudgedEffect } from '../exec/effects/judged-effect.ts'
import { placesHere, secretVariablesIn } from '../exec/effects/places.ts'
import { isPlain } from '../exec/effects/plain-line.ts'
import { secretFolders } from '../exec/sandbox/host-shell-sandbox.ts'
import { isInside, realPathOf } from '../exec/workspace/paths.ts'

/** A tool call for which an outside agent asks permission. */
export interface DelegateToolCall {
  /** What the agent calls it: a tool's name or a title for people. */
  readonly toolOrTitle: string
  /** Empty when it runs none. */
  readonly commandText: string
  /** What it touches; relative ones count from the worktree. */
  readonly filePaths: readonly string[]
  /** The copy of the project that the agent is confined to. */
  readonly worktreeRoot: string
  /** The agent itself warns of it. */
  readonly hasSecurityWarning: boolean
  readonly readOnlyMode: boolean
}

/** What can be undone and stays in the copy. */
const isFree = ({ effect, isSweeping }: JudgedEffect, readOnlyMode: boolean) =>
  effect === 'looks' ||
  (!readOnlyMode && (effect === 'looksOutside' || effect === 'changes' || (effect === 'deletes' && !isSweeping)))

/** A title that is a command shows these. Of one that is a few words for people nothing else can be told. */
const critical: readonly CallEffect[] = ['changesOutside', 'loses', 'leaves', 'spends']

/** Whether an agent that works in a copy of the project may do something without a person's word. */
export async function isDelegateToolCallAutoApprovable(call: DelegateToolCall): Promise<boolean> {
  const { commandText, filePaths, hasSecurityWarning, readOnlyMode, toolOrTitle, worktreeRoot } = call
  // Of a call that names nothing, nobody can tell what it does.
  if (hasSecurityWarning || (!commandText.trim() && filePaths.length === 0)) return false
  // Nor can anybody tell there which shell the agent has: each reads a line in its own way.
  if (commandText.trim() && process.platform === 'win32') return false
  if (readOnlyMode && /edit|write|patch|delete/i.test(toolOrTitle)) return false
  const root = await realPathOf(worktreeRoot)
  // Outside agents inherit the keys of this program, too.
  const secretVariables = secretVariablesIn(snapshotProcessEnv())
  const places = { ...placesHere([root], secretFolders(homedir())), secretVariables }
  if (readOnlyMode && !isPlain(commandText, root, places)) return false
  if (!effectsOfCommand(commandText, root, places).every((judged) => isFree(judged, readOnlyMode))) return false
  // Some agents tell a command in the title alone: "Run git push".
  const told = effectsOfCommand(toolOrTitle.replace(/^run(?:ning)?\s+/i, ''), root, places)
  if (told.some(({ effect, isSweeping }) => isSweeping || critical.includes(effect))) return false
  const files = await Promise.all(filePaths.map((file) => realPathOf(path.resolve(root, file.trim()))))
  return files.every((file) => isInside(root, file))
}
