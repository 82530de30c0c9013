import path from 'node:path'
import type { ToolCallEvent } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { isInside, realPathOf } from '../../exec/workspace/paths.ts'
import type { Worktree } from '../session/worktrees.ts'

/** Which argument of a tool names a place. */
const placeArguments: Readonly<Record<string, string>> = {
  read: 'path',
  read_pdf: 'path',
  edit: 'path',
  write: 'path',
  glob: 'path',
  grep: 'path',
  shell: 'workdir',
}

/**
 * A worker with a worktree has been told of files by whoever works in the project itself. What it names there means the
 * same file in its worktree.
 */
export async function moveIntoWorktree(event: ToolCallEvent, { parentCwd, worktreeCwd }: Worktree): Promise<void> {
  const parents = [parentCwd, await realPathOf(parentCwd)]
  const translate = (named: string) => {
    const parent = parents.find((folder) => isInside(folder, named))
    const isMeant = path.isAbsolute(named) && parent !== undefined && !isInside(worktreeCwd, named)
    return isMeant ? path.join(worktreeCwd, path.relative(parent, named)) : named
  }

  const name = Object.hasOwn(placeArguments, event.tool) ? placeArguments[event.tool] : undefined
  const named = name && textOf(event.input[name])
  if (name && named) event.input[name] = translate(named.trim())
  const patch = event.tool === 'patch' ? textOf(event.input.patchText) : undefined
  if (patch === undefined) return
  event.input.patchText = patch.replace(
    /^(\*\*\* (?:(?:Add|Update|Delete) File|Move to): *)(.+?)(?=\s*$)/gm,
    (_, label: string, file: string) => label + translate(file),
  )
}
